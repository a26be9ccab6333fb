#pragma once

#include <list>
#include <mutex>
#include <string>

#include "platform/fork.h"
#include "qvx/clsc.h"
#include "qvx/clsd_component.h"

namespace qvx {

/// A caller's writer, kept for as long as the process: another thread may still trace while the last context
/// ends.
struct CallersWriter {
  clsctracefn write;
  void* argument;

  bool operator==(const CallersWriter&) const = default;
};

/// What all contexts of the process share: the trace output. The first context makes it and decides on the
/// writer, the last one ends it. While there is one, it lies in a slot of its own (qvx/clsg.h). Never
/// destroyed: other threads may trace while the last context ends.
///
/// A process that is forked while another thread has the lock begins with a new one.
struct MessageGlobal {
  std::mutex mutex;  ///< held while it traces, too
  const uint32_t process = fork_depth();
  uint32_t contexts = 0;
  uint32_t option = 0;  ///< of clsctrace; kept, never used
  bool has_started_diagnostics = false;
  bool traces_to_diagnostics = false;
  clsdcid* messages = nullptr;  ///< the layer's own component,
  clsdcid* network = nullptr;   ///< and that of the streams below
  std::string log_directory;
  std::list<CallersWriter> writers;
};

MessageGlobal& message_global();

/// Counts a context. Answers a status.
uint32_t open_message_global(clsctracefn trace, void* argument);

/// `process`: that of the object which counted the context.
void close_message_global(uint32_t process);

}  // namespace qvx

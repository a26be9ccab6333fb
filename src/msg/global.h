#pragma once

#include <mutex>
#include <string>

#include "qvx/clsc.h"
#include "qvx/clsd_component.h"

namespace qvx {

/// What all contexts of the process share: the trace output. The first context makes it and decides on the
/// writer, the last one ends it. While there is one, it lies in a slot of its own (qvx/clsg.h). Never
/// destroyed: other threads may trace while the last context ends.
struct MessageGlobal {
  std::mutex mutex;  ///< held while it traces, too
  uint32_t contexts = 0;
  uint32_t option = 0;  ///< of clsctrace; kept, never used
  bool has_started_diagnostics = false;
  bool traces_to_diagnostics = false;
  clsdcid* messages = nullptr;  ///< the layer's own component,
  clsdcid* network = nullptr;   ///< and that of the streams below
  std::string log_directory;
};

MessageGlobal& message_global();

/// Answers a status.
uint32_t open_message_global(clsctracefn trace, void* argument);
void close_message_global();

}  // namespace qvx

#pragma once

#include <memory>
#include <optional>

#include "platform/lasting_fd.h"
#include "platform/process.h"
#include "qvx/scls_pid.h"

namespace qvx {

/// What a process record holds until the process was joined and its output closed.
struct Spawned {
  std::optional<Process> process;
  LastingFd output;
  bool holds_return = false;  ///< a carriage return that may have its line feed in the next piece of output

  /// Null when there is nothing left.
  static Spawned* of(const scls_process* record) {
    return record->state == 1 ? static_cast<Spawned*>(record->inside) : nullptr;
  }

  static void drop_if_empty(scls_process* record) {
    if (of(record)->process || of(record)->output) return;
    delete of(record);
    record->inside = nullptr;
  }
};

}  // namespace qvx

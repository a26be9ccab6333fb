#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/process.h"

namespace qvx {

/// A start takes no time, unless the program lies where somebody can hold it up, on a file system of theirs.
/// Only tests change the limit.
inline constinit std::chrono::milliseconds longest_start = std::chrono::seconds(30);

/// What a process is made of. It gets a session of its own and no higher priority than the normal one, and of
/// the caller's descriptors only those that are named here.
struct Program {
  std::string path;  ///< never looked for in PATH
  std::vector<std::string> arguments = {};
  std::vector<std::string> environment = {};
  std::string directory = {};                ///< where it starts; the caller's when empty
  std::optional<uid_t> account = {};         ///< with its groups; only root can start others than its own
  int input = -1, output = -1, errors = -1;  ///< /dev/null when there is none
  bool is_service = false;  ///< with the system's umask, limits, priority and processors, not the caller's
  uint64_t family = 0;  ///< if there is one, the new process and all that it starts show it, see `family_of`
  int start_lock = -1;  ///< the new process has it until it is the program, also when the caller dies

  /// Starts it as a child of the caller.
  Process start() const { return start(false, {}); }

  /// Starts it as nobody's child. The program doesn't run before `prepare` has returned, and never when that
  /// throws or the caller dies in it.
  Process start_detached(const std::function<void(const Process&)>& prepare = {}) const {
    return start(true, prepare);
  }

 private:
  Process start(bool detached, const std::function<void(const Process&)>& prepare) const;
};

}  // namespace qvx

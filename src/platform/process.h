#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/clock.h"
#include "platform/lasting_fd.h"

namespace qvx {

/// A process, which is never taken for a later one that has the same id. What the kernel refuses throws
/// std::system_error. A forked process looks for it again each time: daemons close all descriptors on their
/// way into the background, and the next process that they start may get the old handle's number.
class Process {
 public:
  /// The process with that id; nothing when there is none, or only one that has ended.
  static std::optional<Process> find(pid_t id);

  /// The process that a mark names; nothing when it has ended.
  static std::optional<Process> find(const std::string& mark);

  pid_t id() const { return id_; }

  /// A text that names the process for good: later ones with its id have other marks, also after the machine
  /// was started anew.
  std::string mark() const;

  /// Also true for a child that nobody has waited for yet.
  bool has_ended() const { return ends_before(Deadline::after({})); }
  bool ends_before(Deadline deadline) const;

  /// When the kernel refuses it, errno tells why.
  bool send(int signal) const noexcept;

  /// Waits for the end of a child of the caller, which must be done once for each, and returns its exit code:
  /// 255 when a signal ended it.
  int wait();

 private:
  Process(pid_t id, UniqueFd handle);

  std::optional<Process> find_again() const;

  pid_t id_;
  uint64_t start_;  ///< in clock ticks since the start of the machine; 0 when this account may not see it
  LastingFd handle_;
  uint32_t depth_;  ///< of the process that opened the handle, see `fork_depth`
};

/// The first process that `fits` and whose command line ends with these words, if there are any.
std::optional<Process> find_process(const std::vector<std::string>& last_words,
                                    const std::function<bool(pid_t id)>& fits);

/// Whether a process belongs to the caller's account.
bool is_own(pid_t process);

}  // namespace qvx

#pragma once

#include <sys/types.h>

#include <cstdint>

#include "platform/clock.h"
#include "platform/file_mark.h"
#include "platform/fork.h"

namespace qvx {

/// A local socket that listens. The kernel tells its clients which account has called `listen`. A daemon that
/// gives up its account, mostly root, calls it once more: else its clients would look for somebody whom it
/// can't prove to be.
class Listening {
 public:
  /// Throws std::system_error.
  explicit Listening(int socket);
  Listening(const Listening&) = delete;
  ~Listening();

  /// How the last wait for clients has ended.
  enum class LastWait { in_time, with_events, interrupted };

  /// To be called before each wait for clients, which may last until the returned time at most. An account
  /// that the process can still go back to isn't given up.
  ///
  /// As long as events come, the account is looked at once in each tick of the coarse clock, not thousands of
  /// times. After an interruption one look isn't enough: the signal may have told of a new group, and the new
  /// account comes right behind it.
  static Deadline renew_all(LastWait last);

  /// A forked process serves its parent's socket from now on. Until then that keeps the parent's account.
  void take_over();

 private:
  static void renew_if_changed();
  void renew();

  const int socket_;
  const FileMark mark_;
  uid_t account_;
  uint32_t process_ = fork_depth();
  Listening *previous_ = nullptr, *next_ = nullptr;  ///< among all of the process
};

}  // namespace qvx

#pragma once

#include <cstdint>
#include <span>

#include "platform/clock.h"
#include "platform/unique_fd.h"

namespace qvx {

/// Waits for many descriptors at once. They are named by numbers of the caller's, so an event that comes late
/// finds nothing rather than somebody else. Any thread may change what is watched while one waits.
class Poller {
 public:
  struct Event {
    uint64_t number;
    bool readable, writable;  ///< a broken connection is both
  };

  Poller();

  /// Watches a descriptor, or changes what is asked of it.
  void watch(int fd, uint64_t number, bool readable, bool writable);

  /// A hang-up is reported as long as a descriptor is watched at all.
  void forget(int fd);

  /// Fills `events` and returns how many there are: none when the deadline passed, wake was called or a
  /// signal came.
  size_t wait(std::span<Event> events, Deadline deadline);

  /// Ends a wait, or else the next one.
  void wake();

  /// In a forked process, at once: closes its copies, while their numbers still stand for them. What the
  /// parent waits for is never touched.
  void leave_to_parent();

  /// After that the process needs one of its own, which watches nothing yet. Throws std::system_error.
  void begin_anew();

  /// No between the two.
  explicit operator bool() const { return bool(epoll_); }

 private:
  UniqueFd epoll_, waker_;
};

}  // namespace qvx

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

  /// A forked process shares its parent's. From now on it has its own, which watches the same descriptors, so
  /// neither takes the other's events or changes what it watches. What the parent has changed since the fork
  /// counts here, too, so whoever remembers what he asked for asks again. Throws std::system_error; then all
  /// is as it was.
  void take_over();

 private:
  UniqueFd epoll_, waker_;
  uint32_t process_;
};

}  // namespace qvx

#pragma once

#include <algorithm>

#include "css/daemon/failure.h"
#include "platform/clock.h"

namespace qvx::css {

/// While it exists, no request of the calling thread waits for the daemon beyond its end, whatever limits the
/// request has itself. So the time limit of an exported function holds for all that the function asks.
class TimeLimit {
 public:
  explicit TimeLimit(Deadline end) : before_(current()) { place() = std::min(before_, end); }
  TimeLimit(const TimeLimit&) = delete;
  ~TimeLimit() { place() = before_; }

  static Deadline current() { return place(); }

  /// Throws Failure when the time is up.
  static void check() {
    if (current().passed()) throw Failure(CLSSRET_NOMSG);
  }

 private:
  static Deadline& place() {
    static thread_local Deadline end = Deadline::never();
    return end;
  }

  const Deadline before_;
};

}  // namespace qvx::css

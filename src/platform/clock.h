#pragma once

#include <chrono>
#include <cstdint>
#include <ctime>
#include <string>

namespace qvx {

using Clock = std::chrono::steady_clock;

/// Milliseconds of the monotonic clock, cut to 32 bits: only the difference of two ticks means anything.
uint32_t tick_ms();

/// A point in time after which waiting ends, or never.
class Deadline {
 public:
  static Deadline never() { return Deadline(Clock::time_point::max()); }
  static Deadline after(std::chrono::milliseconds time) {
    const auto now = Clock::now();
    const auto longest = std::chrono::floor<std::chrono::milliseconds>(Clock::time_point::max() - now);
    return time < longest ? Deadline(now + time) : never();
  }

  bool is_never() const { return end_ == Clock::time_point::max(); }
  bool passed() const { return !is_never() && Clock::now() >= end_; }

  /// Time left in the form that poll and epoll_wait take: milliseconds rounded up, -1 for ever.
  int poll_timeout() const;

  /// For wait_until; std::condition_variable takes "never" as it stands.
  Clock::time_point time() const { return end_; }

  friend auto operator<=>(const Deadline&, const Deadline&) = default;

 private:
  explicit Deadline(Clock::time_point end) : end_(end) {}

  Clock::time_point end_;
};

/// The time `milliseconds` from now, for the waits of the C library that take a point of the monotonic clock.
timespec monotonic_after(uint32_t milliseconds);

/// Local date and time.
struct DateStamp {
  int year, month, day, hour, minute, second, millisecond;  // month and day count from 1
  int weekday;                                              // 0 is Sunday
};

DateStamp local_now();

/// localtime_r() that leaves no lock of the C library to processes forked meanwhile.
tm to_local(time_t time);

/// "Jan" for month 1; empty for a number that is no month.
std::string month_name(int month);

}  // namespace qvx

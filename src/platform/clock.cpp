#include "platform/clock.h"

#include <algorithm>
#include <climits>
#include <mutex>

#include "platform/fork.h"

namespace qvx {
namespace {

constinit std::mutex zone;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return zone; });

}  // namespace

tm to_local(time_t time) {
  const std::lock_guard guard(zone);
  tm local{};
  ::localtime_r(&time, &local);
  return local;
}

uint32_t tick_ms() {
  return uint32_t(
      std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count());
}

int Deadline::poll_timeout() const {
  if (is_never()) return -1;
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - Clock::now()).count();
  return int(std::clamp<int64_t>(left, 0, INT_MAX));
}

timespec monotonic_after(uint32_t milliseconds) {
  timespec time;
  ::clock_gettime(CLOCK_MONOTONIC, &time);
  const long nanoseconds = time.tv_nsec + long(milliseconds % 1000) * 1'000'000;
  return {time.tv_sec + time_t(milliseconds / 1000) + nanoseconds / 1'000'000'000,
          nanoseconds % 1'000'000'000};
}

DateStamp local_now() {
  timespec now;
  ::clock_gettime(CLOCK_REALTIME, &now);
  const tm local = to_local(now.tv_sec);
  return {local.tm_year + 1900,
          local.tm_mon + 1,
          local.tm_mday,
          local.tm_hour,
          local.tm_min,
          local.tm_sec,
          int(now.tv_nsec / 1'000'000),
          local.tm_wday};
}

std::string month_name(int month) {
  constexpr const char* kNames[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                    "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  return month >= 1 && month <= 12 ? kNames[month - 1] : "";
}

}  // namespace qvx

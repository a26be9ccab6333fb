#include "platform/local_time.h"

#include <ctime>

namespace qvx {

LocalTime::LocalTime() {
  constexpr time_t kWeek = 7 * 24 * 3600, kTenYears = 522 * kWeek;
  const time_t now = std::time(nullptr);
  offsets_[count_++] = {now, offset_at(now)};
  for (time_t week = now; week < now + kTenYears && count_ < offsets_.size(); week += kWeek) {
    const long offset = offset_at(week + kWeek);
    if (offset == offsets_[count_ - 1].seconds) continue;
    time_t before = week, after = week + kWeek;
    while (after - before > 1) {
      const time_t middle = before + (after - before) / 2;
      (offset_at(middle) == offset ? after : before) = middle;
    }
    offsets_[count_++] = {after, offset};
  }
}

DateStamp LocalTime::at(std::chrono::milliseconds since_1970) const noexcept {
  using namespace std::chrono;
  const time_t time = floor<seconds>(since_1970).count();
  size_t current = count_ - 1;
  while (current > 0 && time < offsets_[current].from) --current;
  const sys_time<milliseconds> local(since_1970 + seconds(offsets_[current].seconds));
  const auto midnight = floor<days>(local);
  const year_month_day date(midnight);
  const hh_mm_ss clock(local - midnight);
  return {int(date.year()),
          int(unsigned(date.month())),
          int(unsigned(date.day())),
          int(clock.hours().count()),
          int(clock.minutes().count()),
          int(clock.seconds().count()),
          int(clock.subseconds().count()),
          int(weekday(midnight).c_encoding())};
}

std::chrono::milliseconds LocalTime::since_1970() noexcept {
  timespec now{};
  ::clock_gettime(CLOCK_REALTIME, &now);
  return std::chrono::seconds(now.tv_sec) + std::chrono::milliseconds(now.tv_nsec / 1'000'000);
}

long LocalTime::offset_at(time_t time) { return to_local(time).tm_gmtoff; }

}  // namespace qvx

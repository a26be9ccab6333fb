#pragma once

#include <array>
#include <cstdint>

#include "platform/clock.h"

namespace qvx {

/// The local time for a process that can rely on nothing any more: what the C library would look up in
/// memory, under a lock, is found out beforehand, for the next ten years.
class LocalTime {
 public:
  LocalTime();

  DateStamp now() const noexcept { return at(since_1970()); }
  DateStamp at(std::chrono::milliseconds since_1970) const noexcept;

 private:
  struct Offset {
    time_t from;
    long seconds;  // ahead of UTC
  };
  static std::chrono::milliseconds since_1970() noexcept;
  static long offset_at(time_t time);

  std::array<Offset, 64> offsets_{};
  size_t count_ = 0;
};

}  // namespace qvx

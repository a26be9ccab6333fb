#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace qvx {

/// How to move a clock without a jump.
struct Slew {
  long tick;         // what the clock gains with each tick of 10 ms, in microseconds
  int64_t duration;  // for how long, in microseconds that the clock itself counts meanwhile
};

/// The tick that a clock has when nobody moves it, seen from the one it has now. No clock differs by more
/// than 1 % by itself: then a call that was killed has left it so.
inline long usual_tick(long tick) {
  constexpr long kNominal = 10'000, kMostDeviation = 100;
  return std::abs(tick - kNominal) > kMostDeviation ? kNominal : tick;
}

/// For an amount in microseconds and the clock's usual tick. The kernel takes ticks that differ by 10 % from
/// 10 ms; the rest of that is for clocks whose usual tick differs a little itself.
constexpr Slew plan_slew(int64_t amount, long usual) {
  constexpr int64_t kMostChange = 900;
  const long change = long(std::clamp(amount, -kMostChange, kMostChange));
  if (change == 0) return {usual, 0};
  const long tick = usual + change;
  return {tick, amount * tick / change};
}

/// The most to ask for at once, in microseconds.
constexpr uint32_t slew_limit(long tick) { return std::max(uint32_t(2 * tick), 131071u); }

}  // namespace qvx

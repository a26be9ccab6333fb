#include "platform/look_up.h"

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

#include "platform/fork.h"

namespace qvx {
namespace {

/// Some 50 ms. Looks are counted, not time: on a busy machine the others get their turns between them.
constexpr int kMostLooks = 500;
constexpr auto kPause = std::chrono::microseconds(50);

/// Taken by who begins, and by a fork from before its wait to its end.
constinit std::mutex door;

/// The number of forks in the upper half, and of calls that have begun since the last one in the lower.
constinit std::atomic<uint64_t> state = 0;

uint32_t forks_in(uint64_t state) { return uint32_t(state >> 32); }
uint32_t calls_in(uint64_t state) { return uint32_t(state); }

void wait_for_calls() {
  door.lock();
  for (int i = 0; i < kMostLooks && calls_in(state) > 0; ++i) std::this_thread::sleep_for(kPause);
  state = uint64_t(forks_in(state) + 1) << 32;
}

void open_door() { door.unlock(); }

constinit ForkHandler at_fork{wait_for_calls, open_door, open_door};
const bool are_over_at_forks = add_fork_handler(at_fork, ForkOrder::calls);

uint32_t begin() {
  const std::lock_guard passage(door);
  return forks_in(++state);
}

}  // namespace

LookUp::LookUp() : forks_(begin()) {}

LookUp::~LookUp() {
  uint64_t now = state;
  while (forks_in(now) == forks_ && !state.compare_exchange_weak(now, now - 1)) continue;
}

}  // namespace qvx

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

/// A fork is there: nobody begins before its end. The mutex is what they wait at: it's the fork's meanwhile.
constinit std::atomic<bool> is_closed = false;
constinit std::mutex door;

/// The number of forks in the upper half, and of calls that have begun since the last one in the lower.
constinit std::atomic<uint64_t> state = 0;

uint32_t forks_in(uint64_t state) { return uint32_t(state >> 32); }
uint32_t calls_in(uint64_t state) { return uint32_t(state); }

void forget_calls() { state = uint64_t(forks_in(state) + 1) << 32; }

void wait_for_calls() {
  door.lock();
  is_closed = true;
  for (int i = 0; i < kMostLooks && calls_in(state) > 0; ++i) std::this_thread::sleep_for(kPause);
  forget_calls();
}

void open_door() {
  is_closed = false;
  door.unlock();
}

void open_door_in_child() {
  forget_calls();  // a thread of the parent may have been about to begin
  open_door();
}

constinit ForkHandler at_fork{wait_for_calls, open_door, open_door_in_child};
const bool are_over_at_forks = add_fork_handler(at_fork, ForkOrder::calls);

void end(uint32_t forks) {
  uint64_t now = state;
  while (forks_in(now) == forks && !state.compare_exchange_weak(now, now - 1)) continue;
}

uint32_t begin() {
  for (;;) {
    const uint32_t forks = forks_in(++state);  // first: a fork does both the other way round
    if (!is_closed) return forks;
    end(forks);
    const std::lock_guard wait(door);
  }
}

}  // namespace

LookUp::LookUp() : forks_(begin()) {}
LookUp::~LookUp() { end(forks_); }

}  // namespace qvx

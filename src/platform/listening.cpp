#include "platform/listening.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <utility>

#include "platform/error.h"

namespace qvx {
namespace {

constinit std::mutex mutex;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return mutex; });

// Written with the lock held.
constinit std::atomic<Listening*> first = nullptr;
constinit std::atomic<int64_t> looked = 0;                ///< in this tick of the coarse clock
constinit std::atomic<uid_t> common_account = uid_t(-1);  ///< all sockets listen with it; -1: not known

/// The real, the saved and the effective one: those that the process can use.
std::array<uid_t, 3> accounts() {
  std::array<uid_t, 3> all;
  ::getresuid(&all[0], &all[2], &all[1]);
  return all;
}

}  // namespace

Listening::Listening(int socket) : socket_(socket), mark_(socket), account_(::geteuid()) {
  if (::listen(socket, SOMAXCONN) != 0) throw_system_error("listen");
  const std::lock_guard lock(mutex);
  next_ = first.exchange(this);
  if (next_) next_->previous_ = this;
  common_account = uid_t(-1);
}

Listening::~Listening() {
  const std::lock_guard lock(mutex);
  if (next_) next_->previous_ = previous_;
  if (previous_) {
    previous_->next_ = next_;
  } else {
    first = next_;
  }
}

Deadline Listening::renew_all(LastWait last) {
  if (!first.load(std::memory_order_relaxed)) return Deadline::never();
  constexpr auto kLongestTick = std::chrono::milliseconds(10);
  timespec now;
  ::clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  const int64_t tick = now.tv_sec * 1'000'000'000 + now.tv_nsec;
  const bool was_looked_at = looked.exchange(tick, std::memory_order_relaxed) == tick;
  if (was_looked_at && last == LastWait::with_events) return Deadline::after(kLongestTick);
  renew_if_changed();
  return last == LastWait::interrupted ? Deadline::after(kLongestTick) : Deadline::never();
}

void Listening::renew_if_changed() {
  const uid_t own = ::geteuid();
  if (own == common_account.load(std::memory_order_relaxed)) return;
  const std::lock_guard lock(mutex);
  bool is_common = true;
  for (Listening* each = first; each; each = each->next_) {
    if (each->process_ != fork_depth()) continue;
    each->renew();
    is_common &= each->account_ == own;
  }
  common_account = is_common ? own : uid_t(-1);
}

void Listening::take_over() {
  if (process_ == fork_depth()) return;
  const std::lock_guard lock(mutex);
  process_ = fork_depth();
  renew();
  common_account = uid_t(-1);
}

void Listening::renew() {
  const auto own = accounts();
  const bool is_given_up = std::ranges::find(own, account_) == own.end();
  if (is_given_up && mark_.is_on(socket_) && ::listen(socket_, SOMAXCONN) == 0) account_ = ::geteuid();
}

}  // namespace qvx

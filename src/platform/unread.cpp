#include "platform/unread.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <new>

#include "platform/fork.h"
#include "platform/immortal.h"

namespace qvx {
namespace {

constexpr size_t kStep = 64 << 10;               ///< threads would share a line of memory for each message
constexpr size_t kShared = (400 << 20) / kStep;  ///< by all strangers

/// Names in the log. One user may have thousands of accounts, and a network has hosts without end.
constexpr size_t kMostTold = 1000;

}  // namespace

struct Unread::Count {
  size_t connections = 0, steps = 0;
  bool is_told = false;
};

struct Unread::Senders {
  static Senders& all() {
    static Immortal<Senders> senders;
    return *senders;
  }

  std::mutex mutex;
  std::map<Stranger, Count> known;
  size_t steps = 0, told = 0;
};

const bool Unread::is_held_over_forks = hold_over_forks([]() -> auto& { return Senders::all().mutex; });

void Unread::count_for(const Stranger& sender) {
  if (!sender) return;
  Senders& senders = Senders::all();
  const std::lock_guard lock(senders.mutex);
  sender_ = &*senders.known.try_emplace(sender).first;
  ++sender_->second.connections;
}

Unread::~Unread() {
  if (!sender_) return;
  bytes_ = 0;
  report();
  Senders& senders = Senders::all();
  const std::lock_guard lock(senders.mutex);
  const bool is_last = --sender_->second.connections == 0;
  if (is_last && !sender_->second.is_told) senders.known.erase(sender_->first);
}

void Unread::add(size_t bytes) noexcept {
  bytes_.fetch_add(bytes, std::memory_order_relaxed);
  report();
}

void Unread::remove(size_t bytes) noexcept {
  bytes_.fetch_sub(bytes, std::memory_order_relaxed);
  report();
}

/// What each connection may have doesn't count: many clients of one account would else leave no room for one
/// that is waited for.
size_t Unread::steps() const { return std::max(bytes(), kLittle) / kStep - kLittle / kStep; }

void Unread::report() noexcept {
  if (!sender_ || steps() == steps_.load(std::memory_order_relaxed)) return;
  Senders& senders = Senders::all();
  const std::lock_guard lock(senders.mutex);
  const size_t steps = this->steps(), change = steps - steps_;  // may be less than nothing
  sender_->second.steps += change;
  senders.steps += change;
  steps_ = steps;
}

bool Unread::is_too_much(bool is_awaited) const noexcept {
  if (!sender_ || bytes() <= kLittle) return false;
  Senders& senders = Senders::all();
  const std::lock_guard lock(senders.mutex);
  return senders.steps + sender_->second.steps / (is_awaited ? 3 : 1) > kShared;
}

std::string Unread::take_news() noexcept try {
  if (!sender_) return {};
  Senders& senders = Senders::all();
  const std::lock_guard lock(senders.mutex);
  if (sender_->second.is_told || senders.told == kMostTold) return {};
  const std::string text = sender_->first.text();
  sender_->second.is_told = true;
  ++senders.told;
  return text;
} catch (const std::bad_alloc&) {
  return {};
}

}  // namespace qvx

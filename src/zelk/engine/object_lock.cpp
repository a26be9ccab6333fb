#include "zelk/engine/object_lock.h"

#include <algorithm>
#include <array>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"

namespace qvx::zelk {
namespace {

constexpr auto kReportEvery = std::chrono::seconds(5);
constexpr auto kReportPause = std::chrono::milliseconds(1);

std::atomic<bool> reports{false};
thread_local uint32_t locks_held = 0;

constinit std::atomic<const void*> forking = nullptr;  ///< the thread that keeps the others out
constinit std::atomic<bool> stops_all = false;

/// Threads in a `LongWait`. Forks wait for one that finds no place.
constinit std::array<std::atomic<const void*>, 256> waiting{};

void wait_for_fork() {
  if (const void* const other = forking; other && other != &locks_held) forking.wait(other);
}

}  // namespace

const void* ObjectLock::me() { return &locks_held; }
bool ObjectLock::holds_any() { return locks_held > 0; }
void ObjectLock::set_reports(bool on) { reports = on; }

void ObjectLock::keep_others_out() {
  const void* other = nullptr;
  while (!forking.compare_exchange_strong(other, me())) forking.wait(std::exchange(other, nullptr));
}

void ObjectLock::stop_others() { stops_all = true; }

void ObjectLock::let_others_in() {
  if (forking != me()) return;
  stops_all = false;
  forking = nullptr;
  forking.notify_all();
}

void ObjectLock::leave_others_to_parent() {
  for (auto& place : waiting) place = nullptr;
  let_others_in();
}

bool ObjectLock::is_at_rest() const {
  const void* const owner = owner_;
  return !owner || std::ranges::any_of(waiting, [&](const auto& place) { return place == owner; });
}

LongWait::LongWait() {
  for (auto& place : waiting) {
    const void* free = nullptr;
    if (!place.compare_exchange_strong(free, &locks_held)) continue;
    place_ = &place;
    return;
  }
}

LongWait::~LongWait() {
  if (!place_) return;
  *place_ = nullptr;  // before the look at `forking`: that thread does both the other way round
  wait_for_fork();
}

/// With the mutex held; false when that had to be given back.
bool ObjectLock::enter() {
  owner_ = me();  // before the look at `forking`: that thread does both the other way round
  const void* const other = forking;
  if (!other || other == me() || (locks_held > 0 && !stops_all)) [[likely]]
    return true;
  owner_ = nullptr;
  mutex_.unlock();
  if (locks_held == 0) {
    wait_for_fork();
  } else {
    const LongWait wait;
  }
  return false;
}

void ObjectLock::lock(const Work& work, const Site& site) {
  if (is_mine()) {
    ++depth_;
    return;
  }
  do {
    if (reports.load(std::memory_order_relaxed)) {
      lock_with_reports(work, site);
    } else {
      mutex_.lock();
    }
  } while (!enter());
  own(site);
}

bool ObjectLock::try_lock(const Site& site) {
  if (is_mine()) {
    ++depth_;
    return true;
  }
  do {
    if (!mutex_.try_lock()) return false;
  } while (!enter());
  own(site);
  return true;
}

void ObjectLock::own(const Site& site) {
  depth_ = 1;
  function_.store(site.func, std::memory_order_relaxed);
  file_.store(site.file, std::memory_order_relaxed);
  line_.store(site.line, std::memory_order_relaxed);
  ++locks_held;
}

void ObjectLock::unlock() {
  if (--depth_ > 0) return;
  --locks_held;
  owner_.store(nullptr, std::memory_order_relaxed);
  mutex_.unlock();
}

void ObjectLock::lock_with_reports(const Work& work, const Site& site) {
  for (auto next = Clock::now() + kReportEvery; !mutex_.try_lock();
       std::this_thread::sleep_for(kReportPause)) {
    if (Clock::now() < next) continue;
    next += kReportEvery;
    ZELK_TRACE(work, kFieldLibrary, 2, "Timeout waiting at [%s : %s : %u] for lock %s", site.func, site.file,
               site.line, text().c_str());
  }
}

std::string ObjectLock::text() const {
  return format(
      "%p { zelkLock :  held [ %s : %s : %u ], created [ %s : %s : %u ], parent %p, flags 0x%x, time %u }",
      static_cast<const void*>(this), shown(function_), shown(file_), line_.load(), shown(made_at_.func),
      shown(made_at_.file), made_at_.line, static_cast<const void*>(this), 0u, 0u);
}

}  // namespace qvx::zelk

#include "zelk/engine/object_lock.h"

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
constinit thread_local ObjectLock* held = nullptr;  ///< by this thread, the newest first

constinit std::atomic<const void*> forking = nullptr;  ///< the thread that keeps the others out
constinit std::atomic<bool> stops_all = false;

}  // namespace

const void* ObjectLock::me() { return &held; }
bool ObjectLock::holds_any() { return held; }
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

/// Says of all that this thread holds whether it stays as it is.
void ObjectLock::rest(bool rests) {
  for (ObjectLock* lock = held; lock; lock = lock->next_held_) lock->rests_ = rests;
}

void ObjectLock::wait_for_fork() {
  for (const void* other = forking; other && other != me(); other = forking) {
    rest(true);
    forking.wait(other);
    rest(false);  // before the look at `forking`: that thread does both the other way round
  }
}

LongWait::~LongWait() {
  ObjectLock::rest(false);
  ObjectLock::wait_for_fork();
}

/// With the mutex held; false when that had to be given back.
bool ObjectLock::enter() {
  owner_ = me();  // before the look at `forking`: that thread does both the other way round
  const void* const other = forking;
  if (!other || other == me() || (held && !stops_all)) [[likely]]
    return true;
  owner_ = nullptr;
  mutex_.unlock();
  wait_for_fork();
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
  next_held_ = std::exchange(held, this);
}

void ObjectLock::unlock() {
  if (--depth_ > 0) return;
  ObjectLock** place = &held;
  while (*place != this) place = &(*place)->next_held_;
  *place = next_held_;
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

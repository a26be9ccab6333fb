#include "zelk/engine/object_lock.h"

#include <thread>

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

}  // namespace

const void* ObjectLock::me() { return &locks_held; }
bool ObjectLock::holds_any() { return locks_held > 0; }
void ObjectLock::set_reports(bool on) { reports = on; }

void ObjectLock::lock(const Work& work, const Site& site) {
  if (is_mine()) {
    ++depth_;
    return;
  }
  if (reports.load(std::memory_order_relaxed)) {
    lock_with_reports(work, site);
  } else {
    mutex_.lock();
  }
  own(site);
}

bool ObjectLock::try_lock(const Site& site) {
  if (is_mine()) {
    ++depth_;
    return true;
  }
  if (!mutex_.try_lock()) return false;
  own(site);
  return true;
}

void ObjectLock::own(const Site& site) {
  owner_.store(me(), std::memory_order_relaxed);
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

#include <algorithm>
#include <chrono>
#include <string>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/daemon/time_limit.h"
#include "platform/text.h"
#include "qvx/clssls.h"

using namespace qvx;
using namespace qvx::css;

namespace {

int always = 1;  // traces are written

/// The client of one sync point, with the names of its locks. Members hold the member lock shared; the two of
/// the monitor keep a second monitor away.
class SyncPoint {
 public:
  /// Connects until then.
  SyncPoint(const char* name, Deadline end) : name_(name) {
    const TimeLimit limit(end);
    const clsssfunctions functions{clsuslztrace, clsuslztrace, {}};
    const clsssinitrec record = own_record(&functions, &always);
    slosError error{};
    const uint16_t version[] = {2, 1};
    const uint32_t code = clsssinit(&error, &context_, version, &record, 0);
    if (code != CLSSRET_SUCCESS)
      clsuslztrace(&always, "Sync point %s failed to initialize CSS, rc %d\n", name, int(code));
  }
  SyncPoint(const SyncPoint&) = delete;
  ~SyncPoint() {
    slosError error{};
    clsssterm(&error, context_);
  }

  bool is_ready() const { return context_; }
  std::string lock_name(const char* which) const { return format("CLSUSYNC_%s_%s", name_, which); }

  /// Waits for it until then.
  bool lock(const std::string& lock, Deadline end) const {
    const TimeLimit limit(end);
    if (clsslsmutexlock(nullptr, context_, lock.c_str()) == CLSSRET_SUCCESS) return true;
    clsuslztrace(&always, "Sync %s failed to get mon lock %s\n", name_, lock.c_str());
    return false;
  }
  bool lock_shared(const std::string& lock) const {
    return clsslsshrlock(nullptr, context_, lock.c_str()) == CLSSRET_SUCCESS;
  }
  uint32_t try_lock(const std::string& lock) const {
    return clsslstrylock(nullptr, context_, lock.c_str(), CLSSLS_EXCLUSIVE);
  }
  void unlock(const std::string& lock) const { clsslsunlock(nullptr, context_, lock.c_str()); }

 private:
  const char* const name_;
  clsssctx* context_ = nullptr;
};

/// Tries the members' lock again and again, and gives it back each time, until the time is up.
class Watch {
 public:
  /// `start`: a tick. The rest are seconds.
  Watch(const SyncPoint& point, std::string lock, uint32_t start, uint32_t timeout, uint32_t interval)
      : point_(point),
        lock_(std::move(lock)),
        start_(start),
        limit_(uint64_t(timeout) * 1000),
        pause_(uint64_t(interval) * 1000) {}

  /// Says whether the answer came in time.
  bool wait_for(uint32_t answer) const {
    for (;;) {
      const uint32_t code = point_.try_lock(lock_);
      if (code == CLSSRET_SUCCESS) point_.unlock(lock_);
      if (code == answer || is_over()) return code == answer;
      pause();
    }
  }

 private:
  uint64_t passed() const { return surroundings.tick() - start_; }
  bool is_over() const { return passed() >= limit_; }
  void pause() const {
    const uint64_t left = limit_ - std::min(passed(), limit_);
    surroundings.sleep(uint32_t(std::min({pause_, left, uint64_t(UINT32_MAX)})));
  }

  const SyncPoint& point_;
  const std::string lock_;
  const uint32_t start_;
  const uint64_t limit_, pause_;  ///< milliseconds
};

bool monitor(const char* name, uint32_t timeout, uint32_t interval) {
  constexpr uint32_t kHeld = CLSSRET_FAILURE;  // other failures say nothing about members
  // What the daemon needs to answer when the limit is 0, and for the last look.
  constexpr std::chrono::seconds kForAnswers(1);
  const std::chrono::seconds limit(timeout);
  const TimeLimit until_end(Deadline::after(limit + kForAnswers));
  const uint32_t start = surroundings.tick();
  const Deadline turn = Deadline::after(std::max(limit, kForAnswers));
  const SyncPoint point(name, turn);
  const std::string first = point.lock_name("MON_LCK1"), second = point.lock_name("MON_LCK2");
  const std::string members = point.lock_name("MBR_LCK");
  if (!point.is_ready() || !point.lock(first, turn) || !point.lock(second, turn)) return false;

  const Watch watch(point, members, start, timeout, interval);
  const bool have_come = watch.wait_for(kHeld);
  point.unlock(first);
  if (!have_come) {
    clsuslztrace(&always, "Sync %s no members found\n", name);
    return false;
  }
  const bool have_left = watch.wait_for(CLSSRET_SUCCESS);
  if (!have_left) {
    clsuslztrace(&always, "Sync %s monitor failed to get mbr lock %s\n", name, members.c_str());
  }
  return have_left;
}

}  // namespace

int clsusync_monitor(const char* name, uint32_t timeout, uint32_t interval) {
  constexpr uint32_t kUsualInterval = 20;
  bool are_done = false;
  code_of([&] { are_done = monitor(name, timeout, interval ? interval : kUsualInterval); });
  return are_done;
}

int clsusync_member(const char* name, uint32_t) {
  code_of([&] {
    const SyncPoint point(name, Deadline::never());
    if (!point.is_ready()) return;
    const std::string lock = point.lock_name("MBR_LCK");
    if (point.lock_shared(lock)) return;  // given back with the context
    clsuslztrace(&always, "Sync point %s member failed to get mbr lock %s\n", name, lock.c_str());
  });
  return 0;
}

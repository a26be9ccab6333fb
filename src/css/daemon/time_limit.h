#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "css/daemon/connection.h"
#include "css/daemon/failure.h"
#include "css/daemon/link.h"
#include "platform/clock.h"

namespace qvx::css {

/// For who only tries: while it exists, the calling thread waits `surroundings.patience` at most for a silent
/// daemon. One that answers may be asked again and again.
class Patience {
 public:
  explicit Patience(bool is_limited) : before_(end()) {
    if (is_limited) end() = deadline_after(surroundings.patience);
  }
  Patience(const Patience&) = delete;
  ~Patience() { end() = before_; }

  /// The daemon has answered.
  static void begin_anew() {
    if (!end().is_never()) end() = deadline_after(surroundings.patience);
  }

 private:
  friend class TimeLimit;

  static Deadline& end() {
    static thread_local Deadline end = Deadline::never();
    return end;
  }

  const Deadline before_;
};

/// While it exists, no request of the calling thread waits for the daemon beyond its end, whatever limits the
/// request has itself. So the time limit of an exported function holds for all that the function asks.
class TimeLimit {
 public:
  explicit TimeLimit(Deadline end) : before_(place()) { place() = std::min(before_, end); }
  TimeLimit(const TimeLimit&) = delete;
  ~TimeLimit() { place() = before_; }

  static Deadline current() { return std::min(place(), Patience::end()); }

  /// Throws Failure when the time is up.
  static void check() {
    if (current().passed()) throw Failure(CLSSRET_NOMSG);
  }

 private:
  static Deadline& place() {
    static thread_local Deadline end = Deadline::never();
    return end;
  }

  const Deadline before_;
};

/// For what is done with the daemon by one thread at a time: the others wait no longer than their time limits
/// allow. Locking throws Failure then.
class PatientMutex {
 public:
  void lock() {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_until(lock, TimeLimit::current().time(), [&] { return !is_locked_; }))
      throw Failure(CLSSRET_NOMSG);
    is_locked_ = true;
  }
  void unlock() {
    {
      const std::lock_guard lock(mutex_);
      is_locked_ = false;
    }
    changed_.notify_one();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool is_locked_ = false;
};

}  // namespace qvx::css

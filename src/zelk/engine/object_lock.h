#pragma once

#include <atomic>
#include <cstring>
#include <mutex>
#include <string>

#include "zelk/core/work.h"

namespace qvx::zelk {

/// The lock of an object. Its owner may take it again. It knows where it was taken, so that a trace can say
/// who holds it up.
class ObjectLock {
 public:
  explicit ObjectLock(const Site& made_at) : made_at_(made_at) {}

  void lock(const Work& work, const Site& site);
  bool try_lock(const Site& site);

  /// By the owner only.
  void unlock();

  bool is_mine() const { return owner_.load(std::memory_order_relaxed) == me(); }

  /// How often its owner has taken it; asked by the owner.
  uint32_t depth() const { return depth_; }

  /// Whether this thread holds any object's lock.
  static bool holds_any();

  /// For a thread that is about to fork: from now on, threads that hold no object's lock wait before they
  /// take one. Those that hold some go on, or else nobody would give his back.
  static void keep_others_out();

  /// Has those wait, too, before they take another one.
  static void stop_others();
  static void let_others_in();

  /// Whether nobody holds it. Certain when the others are kept out.
  bool is_free() const { return !owner_; }

  /// Whether it is free, or its owner waits: then what it guards stays as it is until the fork is over.
  bool is_at_rest() const { return !owner_ || rests_; }

  /// For a forked process: whether no thread of its parent had it or was about to take it.
  bool is_untouched() const {
    static constinit std::mutex untouched;
    return std::memcmp(static_cast<const void*>(&mutex_), &untouched, sizeof mutex_) == 0;
  }

  /// Has threads that wait for a lock report every 5 seconds who holds it.
  static void set_reports(bool on);

 private:
  friend class LongWait;
  static const void* me();
  static void rest(bool rests);
  static void wait_for_fork();
  bool enter();
  void own(const Site& site);
  void lock_with_reports(const Work& work, const Site& site);
  std::string text() const;

  std::mutex mutex_;
  std::atomic<const void*> owner_{nullptr};
  uint32_t depth_ = 0;
  ObjectLock* next_held_ = nullptr;  ///< that its owner has, too
  std::atomic<bool> rests_{false};   ///< its owner waits
  const Site made_at_;
  // Read by other threads for their reports.
  std::atomic<const char*> function_{nullptr}, file_{nullptr};
  std::atomic<uint32_t> line_{0};
};

/// Stands around a wait that may take long, as for a name server. A fork doesn't wait for the locks that this
/// thread holds, and the thread doesn't go on before the fork is over.
class LongWait {
 public:
  LongWait() { ObjectLock::rest(true); }
  LongWait(const LongWait&) = delete;
  ~LongWait();
};

}  // namespace qvx::zelk

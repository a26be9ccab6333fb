#pragma once

#include <pthread.h>

#include <condition_variable>
#include <mutex>
#include <span>

#include "platform/listening.h"
#include "platform/poller.h"

namespace qvx {

using Lock = std::unique_lock<std::mutex>;

/// Gives the lock back for a while, also when something throws.
class Unlocked {
 public:
  explicit Unlocked(Lock& lock) : lock_(lock) { lock_.unlock(); }
  Unlocked(const Unlocked&) = delete;
  ~Unlocked() { lock_.lock(); }

 private:
  Lock& lock_;
};

/// How threads wait for each other and for the kernel: one lock, and one way to wait.
///
/// One of the threads that wait sits in the kernel and works for everybody; the others sleep until what they
/// wait for holds, or until the place in the kernel is free. What there is to do is up to who derives from
/// this.
///
/// A fork waits until the lock is free. In the child nobody waits but the thread that forked.
class WaitingRoom {
 public:
  Lock lock() {
    Lock lock(mutex_);
    if (is_inherited_) [[unlikely]]
      take_over();
    return lock;
  }
  Poller& poller() { return poller_; }

  /// Waits until `ready` holds (true) or the deadline has passed (false); a deadline that has passed still
  /// allows one look at the kernel. `ready` is asked with the lock held, by other threads too: it only looks.
  /// `own` goes to `serve` when this thread is the one in the kernel.
  template <class Ready>
  bool wait(Lock& lock, Deadline deadline, const Ready& ready, void* own = nullptr) {
    const auto ask = [](const void* closure) { return bool((*static_cast<const Ready*>(closure))()); };
    return wait(lock, deadline, Waiter{&ready, ask, own});
  }

  /// After a change that somebody may wait for. Called with the lock held.
  void changed();

  /// Counts one more of the posts that each end one wait. Who is to hear of them may be at work, or have only
  /// just been started, so as many are kept as the process has threads. There are no more: somebody may post
  /// at each occasion and only wait now and then.
  static void add_post(uint32_t& posts);

  /// Has `expire` called at that time, if somebody waits then. Called with the lock held.
  void remind(Deadline deadline);

 protected:
  WaitingRoom();
  ~WaitingRoom();

  // Called with the lock held, which they may give back for a while.

  /// After each visit to the kernel: what it reported, perhaps nothing.
  virtual void serve(Lock& lock, std::span<const Poller::Event> events, void* own) = 0;

  /// A time that `remind` was told has come. Called again a little later when it runs out of memory.
  virtual void expire(Lock&) {}

  /// The place in the kernel is free and nobody sleeps who would take it. Must not give the lock back.
  virtual void vacant() {}

  // In a forked process, called with the lock held, which they must not give back.

  /// Forgets the parent's threads, while the process has no other one than this. Changes memory, no files:
  /// the parent has the same ones.
  virtual void forget_threads() noexcept {}

  /// Somebody uses the room here, for the first time. Makes a poller, which watches nothing yet; after that
  /// it can have threads again. Tried again later when it throws.
  virtual void begin_anew() { poller_.begin_anew(); }

  bool is_in_kernel() const { return in_kernel_; }  ///< one of the threads
  bool has_sleepers() const { return first_sleeper_; }

 private:
  struct Waiter {
    bool ready() const { return ask(closure); }

    const void* closure;
    bool (*ask)(const void*);
    void* own;
    const pthread_t thread = ::pthread_self();
  };
  class Sleeper;
  class Place;
  struct Rooms;

  bool wait(Lock& lock, Deadline deadline, const Waiter& self);
  void sleep(Lock& lock, Deadline deadline, const Waiter& self);
  void visit_kernel(Lock& lock, Deadline deadline, const Waiter& self);
  void leave();
  void wake_ready();
  void leave_waiters_to_parent() noexcept;
  void take_over();

  std::mutex mutex_;
  Poller poller_;
  Sleeper *first_sleeper_ = nullptr, *last_sleeper_ = nullptr;
  const Waiter* in_kernel_ = nullptr;
  bool is_polling_ = false;  ///< that thread waits for events; else it is at work and looks by itself
  Listening::LastWait last_wait_ = Listening::LastWait::interrupted;
  Deadline due_ = Deadline::never();

  // Among all rooms of the process.
  WaitingRoom *previous_ = nullptr, *next_ = nullptr;
  bool is_held_by_fork_ = false;
  bool is_inherited_ = false;  ///< from the parent, and not used here yet
};

}  // namespace qvx

#pragma once

#include <condition_variable>
#include <list>
#include <mutex>
#include <span>

#include "platform/clock.h"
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

/// Threads that wait for each other and for the network, with one lock. One of them sits in the kernel and
/// works for all; the others sleep until what they wait for holds, or until the place in the kernel is free.
class WaitingRoom {
 public:
  WaitingRoom() = default;
  WaitingRoom(const WaitingRoom&) = delete;
  virtual ~WaitingRoom() = default;

  Lock lock() { return Lock(mutex_); }
  Poller& poller() { return poller_; }

  /// Waits until `ready` holds (true) or the deadline has passed (false); a deadline that has passed still
  /// allows one look at the network. `ready` is asked with the lock held, by other threads too: it only
  /// looks. `own` goes to `serve`.
  template <class Ready>
  bool wait(Lock& lock, Deadline deadline, const Ready& ready, void* own = nullptr) {
    Waiter self;
    self.closure = &ready;
    self.ask = [](const void* closure) { return bool((*static_cast<const Ready*>(closure))()); };
    self.own = own;
    return wait(lock, deadline, self);
  }

  /// After a change that somebody may wait for, with the lock held.
  void changed();

  /// Has `expire` called then.
  void remind(Deadline deadline);

 protected:
  // With the lock held, which they may give back for a while.

  virtual void serve(Lock& lock, std::span<const Poller::Event> events, void* own) = 0;
  virtual void expire(Lock&) {}

  /// The place in the kernel is free and nobody sleeps.
  virtual void vacant() {}

 private:
  struct Waiter {
    bool ready() const { return ask(closure); }

    const void* closure;
    bool (*ask)(const void*);
    void* own = nullptr;
    std::condition_variable wake;
  };

  bool wait(Lock& lock, Deadline deadline, Waiter& self);
  void sleep(Lock& lock, Deadline deadline, Waiter& self);
  void work(Lock& lock, Deadline deadline, void* own);
  void wake_ready();

  std::mutex mutex_;
  Poller poller_;
  std::list<Waiter*> sleeping_;
  Waiter* in_kernel_ = nullptr;
  bool is_polling_ = false;  ///< that thread waits for events; else it is at work and looks by itself
  Deadline due_ = Deadline::never();
};

}  // namespace qvx

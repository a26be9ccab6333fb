#include "platform/waiting_room.h"

#include <algorithm>
#include <exception>
#include <new>
#include <utility>

#include "platform/fork.h"
#include "platform/thread_id.h"

namespace qvx {
namespace {

constexpr auto kMemoryPause = std::chrono::milliseconds(100);

}  // namespace

/// The place in the kernel, given back also when something throws.
class WaitingRoom::Place {
 public:
  Place(WaitingRoom& room, const Waiter& self) : room_(room) { room_.in_kernel_ = &self; }
  Place(const Place&) = delete;
  ~Place() {
    room_.in_kernel_ = nullptr;
    room_.is_polling_ = false;
  }

 private:
  WaitingRoom& room_;
};

/// A thread that sleeps, in the line of all who do. It lies on the thread's stack.
class WaitingRoom::Sleeper {
 public:
  Sleeper(WaitingRoom& room, const Waiter& waiter)
      : waiter(waiter), room_(room), previous_(room.last_sleeper_) {
    (previous_ ? previous_->next : room_.first_sleeper_) = this;
    room_.last_sleeper_ = this;
  }
  Sleeper(const Sleeper&) = delete;
  ~Sleeper() {
    (previous_ ? previous_->next : room_.first_sleeper_) = next;
    (next ? next->previous_ : room_.last_sleeper_) = previous_;
  }

  const Waiter& waiter;
  std::condition_variable wake;
  Sleeper* next = nullptr;

 private:
  WaitingRoom& room_;
  Sleeper* previous_;
};

/// All rooms of the process.
struct WaitingRoom::Rooms {
  /// Somebody may hold one for long, as a caller's function that writes traces. Then its child is the worse
  /// off.
  static void hold() {
    mutex.lock();
    const timespec until = end_of_patience();
    for (WaitingRoom* room = first; room; room = room->next_)
      room->is_held_by_fork_ = ::pthread_mutex_timedlock(room->mutex_.native_handle(), &until) == 0;
  }

  static void release() {
    for (WaitingRoom* room = first; room; room = room->next_) {
      if (std::exchange(room->is_held_by_fork_, false)) room->mutex_.unlock();
    }
    mutex.unlock();
  }

  static void release_in_child() {
    for (WaitingRoom* room = first; room; room = room->next_) {
      if (room->is_held_by_fork_) room->leave_waiters_to_parent();
    }
    release();
  }

  static inline constinit std::mutex mutex;
  static inline constinit WaitingRoom* first = nullptr;
  static inline constinit ForkHandler at_fork{hold, release, release_in_child};
  static inline const bool learn_of_forks = add_fork_handler(at_fork, ForkOrder::rooms);
};

WaitingRoom::WaitingRoom() {
  const std::lock_guard guard(Rooms::mutex);
  next_ = std::exchange(Rooms::first, this);
  if (next_) next_->previous_ = this;
}

WaitingRoom::~WaitingRoom() {
  const std::lock_guard guard(Rooms::mutex);
  (previous_ ? previous_->next_ : Rooms::first) = next_;
  if (next_) next_->previous_ = previous_;
}

/// Their records lie on stacks that the child may use for other threads.
void WaitingRoom::leave_waiters_to_parent() noexcept {
  first_sleeper_ = last_sleeper_ = nullptr;
  if (in_kernel_ && !::pthread_equal(in_kernel_->thread, ::pthread_self())) in_kernel_ = nullptr;
  is_polling_ = false;
  is_inherited_ = true;
  poller_.leave_to_parent();
  forget_threads();
}

void WaitingRoom::take_over() try {
  begin_anew();
  is_inherited_ = false;
} catch (const std::exception&) {
  // No memory, descriptors or threads now. Who waits works for all, and who comes next tries again.
}

void WaitingRoom::add_post(uint32_t& posts) {
  if (posts == 0 || posts < count_threads()) ++posts;
}

void WaitingRoom::remind(Deadline deadline) {
  if (deadline >= due_) return;
  due_ = deadline;
  if (is_polling_) poller_.wake();
}

bool WaitingRoom::wait(Lock& lock, Deadline deadline, const Waiter& self) {
  for (bool is_last = false; !self.ready() && !is_last; is_last = deadline.passed()) {
    if (in_kernel_) {
      sleep(lock, deadline, self);
    } else {
      visit_kernel(lock, deadline, self);
    }
  }
  if (!in_kernel_) leave();
  return self.ready();
}

void WaitingRoom::sleep(Lock& lock, Deadline deadline, const Waiter& self) {
  Sleeper sleeper(*this, self);
  // Who is in the kernel may wait for nothing but somebody who takes the place.
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
  if (deadline.is_never()) {
    sleeper.wake.wait(lock);
  } else {
    sleeper.wake.wait_until(lock, deadline.time());
  }
}

void WaitingRoom::visit_kernel(Lock& lock, Deadline deadline, const Waiter& self) {
  if (is_inherited_) [[unlikely]] {  // who forked while he served others comes back here
    take_over();
    if (!poller_) throw std::bad_alloc();  // there is no descriptor for one
  }
  const Place place(*this, self);
  Poller::Event events[64];
  size_t count;
  const Deadline until = std::min({deadline, due_, Listening::renew_all(last_wait_)});
  {
    is_polling_ = true;
    const Unlocked unlocked(lock);
    count = poller_.wait(events, until);
  }
  is_polling_ = false;
  using LastWait = Listening::LastWait;
  last_wait_ = count > 0 ? LastWait::with_events : until.passed() ? LastWait::in_time : LastWait::interrupted;
  serve(lock, std::span(events).first(count), self.own);
  // Not before: what came in time may have waited for this thread.
  if (due_.passed()) {
    due_ = Deadline::never();
    try {
      expire(lock);
    } catch (const std::bad_alloc&) {
      due_ = Deadline::after(kMemoryPause);
    }
  }
  wake_ready();
}

/// The place in the kernel is free: somebody else has to take it, else nothing would be read any more.
void WaitingRoom::leave() {
  if (first_sleeper_) {
    first_sleeper_->wake.notify_one();
  } else {
    vacant();
  }
}

void WaitingRoom::wake_ready() {
  for (Sleeper* sleeper = first_sleeper_; sleeper; sleeper = sleeper->next) {
    if (sleeper->waiter.ready()) sleeper->wake.notify_one();
  }
}

void WaitingRoom::changed() {
  wake_ready();
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
}

}  // namespace qvx

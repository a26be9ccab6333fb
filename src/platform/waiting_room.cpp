#include "platform/waiting_room.h"

#include <algorithm>
#include <new>
#include <thread>

namespace qvx {
namespace {

constexpr auto kSleepWithoutMemory = std::chrono::milliseconds(1);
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
  auto place = sleeping_.end();
  try {
    place = sleeping_.emplace(sleeping_.end(), self);
  } catch (const std::bad_alloc&) {  // nobody can wake this thread, so it looks again by itself
    const Unlocked unlocked(lock);
    std::this_thread::sleep_for(kSleepWithoutMemory);
    return;
  }
  // Who is in the kernel may wait for nothing but somebody who takes the place.
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
  if (deadline.is_never()) {
    place->wake.wait(lock);
  } else {
    place->wake.wait_until(lock, deadline.time());
  }
  sleeping_.erase(place);
}

void WaitingRoom::visit_kernel(Lock& lock, Deadline deadline, const Waiter& self) {
  const Place place(*this, self);
  Poller::Event events[64];
  size_t count;
  {
    const Deadline until = std::min(deadline, due_);
    is_polling_ = true;
    const Unlocked unlocked(lock);
    count = poller_.wait(events, until);
  }
  is_polling_ = false;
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
  if (sleeping_.empty()) {
    vacant();
  } else {
    sleeping_.front().wake.notify_one();
  }
}

void WaitingRoom::wake_ready() {
  for (Sleeper& sleeper : sleeping_) {
    if (sleeper.waiter.ready()) sleeper.wake.notify_one();
  }
}

void WaitingRoom::changed() {
  wake_ready();
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
}

}  // namespace qvx

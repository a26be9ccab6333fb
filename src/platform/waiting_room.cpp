#include "platform/waiting_room.h"

#include <algorithm>
#include <new>

namespace qvx {
namespace {

constexpr auto kMemoryPause = std::chrono::milliseconds(1);

}  // namespace

void WaitingRoom::remind(Deadline deadline) {
  if (deadline >= due_) return;
  due_ = deadline;
  if (is_polling_) poller_.wake();
}

bool WaitingRoom::wait(Lock& lock, Deadline deadline, Waiter& self) {
  for (bool is_last = false; !self.ready() && !is_last; is_last = deadline.passed()) {
    if (in_kernel_) {
      sleep(lock, deadline, self);
      continue;
    }
    // The place is given back also when something throws.
    struct Place {
      explicit Place(Waiter*& place, Waiter& self) : place(place) { place = &self; }
      ~Place() { place = nullptr; }
      Waiter*& place;
    } const place(in_kernel_, self);
    work(lock, deadline, self.own);
  }
  if (!in_kernel_) {
    // Somebody else has to take the place, else nothing would be read any more.
    if (sleeping_.empty()) {
      vacant();
    } else {
      sleeping_.front()->wake.notify_one();
    }
  }
  return self.ready();
}

void WaitingRoom::sleep(Lock& lock, Deadline deadline, Waiter& self) {
  auto place = sleeping_.end();
  try {
    place = sleeping_.insert(sleeping_.end(), &self);
  } catch (const std::bad_alloc&) {  // nobody can wake this thread, so it looks again by itself
    self.wake.wait_for(lock, kMemoryPause);
    return;
  }
  // Who holds the place for others makes room for callers.
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
  if (deadline.is_never()) {
    self.wake.wait(lock);
  } else {
    self.wake.wait_until(lock, deadline.time());
  }
  sleeping_.erase(place);
}

void WaitingRoom::wake_ready() {
  for (Waiter* const waiter : sleeping_) {
    if (waiter->ready()) waiter->wake.notify_one();
  }
}

void WaitingRoom::changed() {
  wake_ready();
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
}

void WaitingRoom::work(Lock& lock, Deadline deadline, void* own) {
  Poller::Event events[64];
  size_t count;
  {
    const Deadline until = std::min(deadline, due_);
    is_polling_ = true;
    const Unlocked unlocked(lock);
    count = poller_.wait(events, until);
  }
  is_polling_ = false;
  if (due_.passed()) {
    due_ = Deadline::never();
    expire(lock);
  }
  if (count > 0) serve(lock, {events, count}, own);
  wake_ready();
}

}  // namespace qvx

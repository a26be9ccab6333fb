#include "msg/block.h"

#include <algorithm>

#include "msg/connection.h"

namespace qvx {
namespace {

constexpr auto kMonitorPause = std::chrono::milliseconds(1);
constexpr auto kMemoryPause = std::chrono::milliseconds(100);

}  // namespace

HandleTable<clscugblm, Block>& blocks() { return HandleTable<clscugblm, Block>::only(); }

Block::~Block() { stop(); }

void Block::start() {
  if (is_threaded_) monitor_ = std::thread([this] { monitor(); });
}

void Block::stop() {
  {
    const Lock guard = lock();
    is_stopping_ = true;
    monitor_rests_ = false;
    monitor_wake_.notify_all();
    changed();
  }
  if (monitor_.joinable()) monitor_.join();
}

uint64_t Block::add(Connection& connection) {
  connections_.emplace(++last_number_, &connection);
  return last_number_;
}

void Block::remove(const Connection& connection) { connections_.erase(connection.number); }

std::vector<std::shared_ptr<Connection>> Block::connections() const {
  std::vector<std::shared_ptr<Connection>> all;
  for (const auto& [number, connection] : connections_) all.push_back(connection->shared_from_this());
  return all;
}

std::shared_ptr<Connection> Block::any_connection() const {
  return connections_.empty() ? nullptr : connections_.begin()->second->shared_from_this();
}

void Block::remind(Deadline deadline) {
  if (deadline >= due_) return;
  due_ = deadline;
  if (is_polling_) poller_.wake();
}

bool Block::wait(Lock& lock, Deadline deadline, Waiter& self) {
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
    serve(lock, deadline, self.landing);
    last_caller_ = Clock::now();
  }
  if (!in_kernel_) leave();
  return self.ready();
}

void Block::sleep(Lock& lock, Deadline deadline, Waiter& self) {
  auto place = sleeping_.end();
  try {
    place = sleeping_.insert(sleeping_.end(), &self);
  } catch (const std::bad_alloc&) {  // nobody can wake this thread, so it looks again by itself
    self.wake.wait_for(lock, kMonitorPause);
    return;
  }
  // The monitor thread makes room for callers.
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
  if (deadline.is_never()) {
    self.wake.wait(lock);
  } else {
    self.wake.wait_until(lock, deadline.time());
  }
  sleeping_.erase(place);
}

/// The place in the kernel is free: somebody else has to take it, else nothing would be read any more.
void Block::leave() {
  if (!sleeping_.empty()) {
    sleeping_.front()->wake.notify_one();
  } else if (monitor_rests_) {
    monitor_rests_ = false;
    monitor_wake_.notify_one();
  }
}

void Block::wake_ready() {
  for (Waiter* const waiter : sleeping_) {
    if (waiter->ready()) waiter->wake.notify_one();
  }
}

void Block::changed() {
  wake_ready();
  if (is_polling_ && in_kernel_->ready()) poller_.wake();
}

void Block::serve(Lock& lock, Deadline deadline, Landing* landing) {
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
    try {
      for (const auto& connection : connections()) connection->expire(lock);
    } catch (const std::bad_alloc&) {
      due_ = Deadline::after(kMemoryPause);
    }
  }
  for (size_t i = 0; i < count; ++i) {
    const auto found = connections_.find(events[i].number);
    if (found == connections_.end()) continue;
    const auto connection = found->second->shared_from_this();
    connection->serve(lock, events[i], buffer_, landing);
  }
  wake_ready();
}

/// Works while no caller waits. While callers come and go it stands aside: each change of the thread in the
/// kernel would cost more than the message.
void Block::monitor() {
  Lock guard = lock();
  while (!is_stopping_) {
    if (in_kernel_) {
      monitor_rests_ = true;
      monitor_wake_.wait(guard, [this] { return !monitor_rests_; });
    } else if (Clock::now() - last_caller_ < kMonitorPause) {
      monitor_wake_.wait_for(guard, kMonitorPause);
    } else {
      wait(guard, Deadline::never(), [this] { return is_stopping_ || !sleeping_.empty(); });
      last_caller_ = Clock::now();  // the one that it made room for
    }
  }
}

}  // namespace qvx

/*
 * Keeps the connections of a block by number and passes network events on to them from whichever
 * thread is in the kernel. The monitor thread fills that place when callers leave it empty:
 * last_visit_ tells it how recently somebody was there, and monitor_rests_ that it sleeps until
 * vacant() or stop() wakes it.
 */
#include "msg/block.h"

#include <utility>

#include "msg/connection.h"

namespace qvx {
namespace {

constexpr auto kMonitorPause = std::chrono::milliseconds(1);

}  // namespace

HandleTable<clscugblm, Block>& blocks() { return HandleTable<clscugblm, Block>::only(); }

Block::~Block() { stop(); }

void Block::start() {
  if (is_threaded_) monitor_.start([this] { monitor(); });
}

void Block::stop() {
  {
    const Lock guard = lock();
    is_stopping_ = true;
    // The monitor's sleep ends only when this is false; with the notification alone it would sleep
    // on and the join would not return.
    monitor_rests_ = false;
    monitor_wake_.notify_all();
    changed();
  }
  monitor_.join();
}

uint64_t Block::add(Connection& connection) {
  // Numbers only count up, so a late event for a removed connection finds nothing in serve() and
  // cannot reach a newer one.
  connections_.emplace(++last_number_, &connection);
  return last_number_;
}

void Block::remove(const Connection& connection) { connections_.erase(connection.number); }

std::vector<std::shared_ptr<Connection>> Block::connections() const {
  std::vector<std::shared_ptr<Connection>> all;
  // The copies share ownership, so expire() can walk them even if connections are removed
  // meanwhile.
  for (const auto& [number, connection] : connections_) all.push_back(connection->shared_from_this());
  return all;
}

std::shared_ptr<Connection> Block::any_connection() const {
  return connections_.empty() ? nullptr : connections_.begin()->second->shared_from_this();
}

void Block::use() {
  if (used_in_ == fork_depth()) return;
  for (const auto& [number, connection] : connections_) connection->use();
  used_in_ = fork_depth();
}

void Block::serve(Lock& lock, std::span<const Poller::Event> events, void* landing) {
  for (const Poller::Event& event : events) {
    const auto found = connections_.find(event.number);
    if (found == connections_.end()) continue;
    const auto connection = found->second->shared_from_this();
    connection->serve(lock, event, buffer_, static_cast<Landing*>(landing));
  }
  last_visit_ = Clock::now();
}

void Block::expire(Lock& lock) {
  for (const auto& connection : connections()) {
    if (connection->is_in_use()) connection->expire(lock);
  }
}

void Block::vacant() {
  if (!std::exchange(monitor_rests_, false)) return;
  monitor_wake_.notify_one();
}

void Block::forget_threads() noexcept {
  // The forked copy may still count waiters that do not exist in this process. It is built anew in
  // place without being destroyed, since destroying it could wait for them.
  new (&monitor_wake_) std::condition_variable;
  monitor_rests_ = false;
}

void Block::begin_anew() {
  for (const auto& [number, connection] : connections_) {
    if (!connection->is_in_use()) connection->begin_anew();
  }
  WaitingRoom::begin_anew();
  last_visit_ = Clock::now();  // who only gives the block up is quicker than the monitor
  if (!is_stopping_ && !monitor_.is_running()) start();
}

/// Works while no caller waits. While callers come and go it stands aside: each change of the thread in the
/// kernel would cost more than the message.
void Block::monitor() {
  Lock guard = lock();
  while (!is_stopping_) {
    if (is_in_kernel()) {
      monitor_rests_ = true;
      monitor_wake_.wait(guard, [this] { return !monitor_rests_; });
    } else if (Clock::now() - last_visit_ < kMonitorPause) {
      // If the last visit was 0.4 ms ago, the monitor dozes for up to 1 ms and then judges again.
      monitor_wake_.wait_for(guard, kMonitorPause);
    } else {
      wait(guard, Deadline::never(), [this] { return is_stopping_ || has_sleepers(); });
      last_visit_ = Clock::now();  // by the one that it made room for
    }
  }
}

}  // namespace qvx

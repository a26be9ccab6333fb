#include "diag/line_writer.h"

#include <pthread.h>

#include <utility>

#include "diag/patient_lock.h"
#include "diag/thread_role.h"
#include "platform/thread.h"

namespace qvx {
namespace {

using std::chrono::milliseconds;

}  // namespace

void LineWriter::start(uint32_t limit, std::function<void()> begin) {
  const std::lock_guard lock(mutex_);
  limit_ = limit;
  thread_ = start_thread([this, begin = std::move(begin)] {
    begin();
    run();
  });
  ::pthread_setname_np(thread_.native_handle(), "clsd-writer");
  state_ = State::on;
}

bool LineWriter::accepts(std::unique_lock<std::mutex>& lock) {
  if (state_ == State::stopping && std::this_thread::get_id() != writer_) {
    progress_.wait(lock, [this] { return state_ != State::stopping; });
  }
  return state_ == State::on;
}

bool LineWriter::push(std::string_view line) {
  if (state_ == State::off) return false;
  auto lock = patient_lock(mutex_);
  if (!accepts(lock)) return false;
  if (log_.waiting.count() >= limit_) {
    ++log_.refused;  // the thread tells it: there are lines that it has still to write
    return true;
  }
  log_.waiting.add(line);
  ++taken_;
  if (log_.waiting.count() == 1) wake_.notify_one();
  return true;
}

bool LineWriter::push_alert(const Messages& alert) {
  constexpr size_t kMostAlerts = 4096;
  std::unique_lock lock(mutex_);
  if (!accepts(lock)) return false;
  if (alerts_.waiting.count() >= kMostAlerts) {
    lock.unlock();
    alerts_.sink.give_up(alert);
    return true;
  }
  alerts_.waiting.add(alert.text());
  ++taken_;
  wake_.notify_one();
  return true;
}

bool LineWriter::flush(milliseconds limit) {
  std::unique_lock lock(mutex_);
  const uint64_t goal = taken_;
  return progress_.wait_for(lock, limit, [&] { return done_ >= goal || state_ == State::off; });
}

bool LineWriter::stop(milliseconds limit) {
  std::unique_lock lock(mutex_);
  const auto ended = [this] { return state_ == State::off; };
  if (state_ == State::stopping) return progress_.wait_for(lock, limit, ended);  // by another thread
  if (ended()) return true;
  state_ = State::stopping;
  wake_.notify_one();
  uint64_t writes = 0;
  do {
    writes = writes_;
  } while (!progress_.wait_for(lock, limit, ended) && writes != writes_);

  std::thread thread = std::move(thread_);
  if (!ended()) {
    state_ = State::off;
    progress_.notify_all();
    thread.detach();
    return false;
  }
  lock.unlock();
  thread.join();
  return true;
}

void LineWriter::run() {
  const ThreadRoleScope scope(ThreadRole::worker);
  const auto has_work = [this] { return log_.waiting.count() > 0 || alerts_.waiting.count() > 0; };
  std::unique_lock lock(mutex_);
  writer_ = std::this_thread::get_id();
  while (true) {
    wake_.wait(lock, [&] { return has_work() || state_ != State::on; });
    if (!has_work()) break;
    for (Queue* const queue : {&alerts_, &log_}) queue->waiting.swap(queue->in_work);
    const uint64_t taken = taken_;
    const uint32_t refused = std::exchange(log_.refused, 0);
    lock.unlock();
    write(alerts_, 0);
    write(log_, refused);
    lock.lock();
    done_ = taken;
    progress_.notify_all();
  }
  state_ = State::off;
  progress_.notify_all();
}

/// What a sink doesn't take is offered again for about three seconds. While the thread is being stopped there
/// is time for that only once.
void LineWriter::write(Queue& queue, uint32_t refused) {
  constexpr size_t kLargestWrite = 57342;
  constexpr milliseconds kRetryTime(100);
  constexpr int kMostTries = 30;
  for (Messages rest = queue.in_work.all(); !rest.empty();) {
    Messages batch = rest.first_within(kLargestWrite);
    rest = rest.without_first(batch.count());
    const bool is_patient = !gave_up_ || state_ == State::on;
    for (int tries = 1;; ++tries) {
      const size_t taken = queue.sink.write(batch);
      if (taken > 0) ++writes_;
      batch = batch.without_first(taken);
      gave_up_ = !batch.empty();
      if (batch.empty() || !is_patient || tries == kMostTries) break;
      std::this_thread::sleep_for(kRetryTime);
    }
    if (!batch.empty()) queue.sink.give_up(batch);
  }
  queue.in_work.clear();
  queue.sink.end_round(refused);
}

}  // namespace qvx

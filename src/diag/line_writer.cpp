/*
 * Moves log lines and alerts from the threads that log to one thread that writes them. Callers
 * append under the mutex and raise taken_; run() swaps the waiting lists for empty ones, writes
 * them without the mutex and then sets done_ to the count it had taken over, which is how waiting
 * callers know that their part is finished. The state goes from off to on to stopping and back to
 * off. Messages from functions that the thread itself calls take a separate queue without a lock.
 */
#include "diag/line_writer.h"

#include <pthread.h>

#include <utility>

#include "diag/patient_lock.h"
#include "diag/standard_streams.h"
#include "diag/thread_role.h"
#include "platform/thread.h"

namespace qvx {
namespace {

using std::chrono::milliseconds;

}  // namespace

void LineWriter::start(uint32_t limit, std::function<void()> begin) {
  // Held until the state is on. The new thread needs the mutex in run() and would otherwise find
  // the state off, with no work, and end at once.
  const std::lock_guard lock(mutex_);
  limit_ = limit;
  thread_ = start_thread([this, begin = std::move(begin)] {
    begin();
    run();
  });
  ::pthread_setname_np(thread_.native_handle(), "clsd-writer");
  state_ = State::on;
}

bool LineWriter::push_from_inside(Sink& sink, std::string_view message) {
  if (serving_outputs == 0 || writer_ == std::thread::id()) return false;
  if (!runs()) {
    write_standard_error(message);
    return true;
  }
  // Only the writing thread gets past this line, so inner_ needs no lock.
  if (std::this_thread::get_id() != writer_) return false;
  inner_.push_back({sink, std::string(message)});
  return true;
}

bool LineWriter::accepts(std::unique_lock<std::mutex>& lock) {
  // The thread itself must not wait here, since only its own progress can end the stopping; it is
  // refused at once.
  if (state_ == State::stopping && std::this_thread::get_id() != writer_) {
    progress_.wait(lock, [this] { return state_ != State::stopping; });
  }
  return state_ == State::on;
}

bool LineWriter::push(std::string_view line, uint32_t level) {
  if (state_ == State::off) return false;
  auto lock = patient_lock(mutex_);
  if (!accepts(lock)) return false;
  // Counted apart, so that a flood of details can't take the room of notices.
  uint32_t& waiting = level == 0 ? notices_ : details_;
  if (waiting >= limit_) {
    ++refused_;  // the thread tells it: there are lines that it has still to write
    return true;
  }
  log_.waiting.add(line);
  ++waiting;
  ++taken_;
  // The first line is enough to wake the thread, which takes all waiting lines in one swap.
  if (log_.waiting.count() == 1) wake_.notify_one();
  return true;
}

bool LineWriter::push_alert(const Messages& alert) {
  constexpr size_t kMostAlerts = 4096;
  std::unique_lock lock(mutex_);
  if (!accepts(lock)) return false;
  if (alerts_.waiting.count() >= kMostAlerts) {
    // The sink's code runs in the calling thread here, and without the mutex it can't hold up
    // others.
    lock.unlock();
    alerts_.sink.give_up(alert);
    return true;
  }
  alerts_.waiting.add(alert.text());
  ++taken_;
  wake_.notify_one();
  return true;
}

bool LineWriter::ask_for(uint32_t tasks) {
  auto lock = patient_lock(mutex_);
  if (!accepts(lock)) return false;
  // Tasks are bits: the same one asked for twice before a round is done once.
  tasks_ |= tasks;
  ++taken_;
  wake_.notify_one();
  return true;
}

LineWriter::Outcome LineWriter::wait_for(uint32_t tasks, const Deadline& deadline) {
  if (state_ == State::off) return Outcome::no_thread;
  if (std::this_thread::get_id() == writer_) return Outcome::too_late;  // it would wait for itself
  uint64_t goal = 0;
  {
    const auto lock = lock_until(mutex_, deadline);
    if (!lock) return Outcome::too_late;
    // accepts() won't do here, as its wait knows no deadline. A thread that is being stopped still
    // does the task, because run() leaves only when no work is left.
    if (state_ == State::off) return Outcome::no_thread;
    tasks_ |= tasks;
    // If this makes taken_ 42 and the next round begins at 45, done_ becomes 45 at its end and the
    // wait is over.
    goal = ++taken_;
    wake_.notify_one();
  }
  // Not with the condition variable: a signal may have interrupted this thread while it waited there.
  while (done_ < goal && state_ != State::off) {
    if (deadline.passed()) return Outcome::too_late;
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  return Outcome::done;
}

template <class Condition>
bool LineWriter::wait_while_it_writes(std::unique_lock<std::mutex>& lock, milliseconds limit,
                                      Condition is_met) {
  while (true) {
    // The limit is for standing still, not for the whole wait: as long as a write succeeded during
    // the last period, another full one begins.
    const uint64_t writes = writes_;
    if (progress_.wait_for(lock, limit, is_met)) return true;
    if (writes == writes_) return false;
  }
}

bool LineWriter::write_rest(milliseconds limit) {
  if (std::this_thread::get_id() == writer_) return true;  // it would wait for itself
  std::unique_lock lock(mutex_);
  is_exiting_ = true;
  // Fixed now, so lines that others add later don't prolong the exit.
  const uint64_t goal = taken_;
  return wait_while_it_writes(lock, limit, [&] { return done_ >= goal || state_ == State::off; });
}

bool LineWriter::stop(milliseconds limit) {
  if (std::this_thread::get_id() == writer_) {  // in a function of the caller, which may not return
    // The round that would write these may never go on, so they go to standard error now. With no
    // time to wait, the thread is detached below instead of joining itself.
    for (const InnerMessage& one : inner_) write_standard_error(one.text);
    limit = milliseconds(0);
  }
  std::unique_lock lock(mutex_);
  const auto ended = [this] { return state_ == State::off; };
  // Joining or detaching is left to the thread that began the stop.
  if (state_ == State::stopping) return progress_.wait_for(lock, limit, ended);  // by another thread
  if (ended()) return true;
  state_ = State::stopping;
  wake_.notify_one();
  const bool has_ended = wait_while_it_writes(lock, limit, ended);

  // Moved out under the mutex, so that the member is empty for a later start(): assigning to a
  // joinable std::thread ends the process.
  std::thread thread = std::move(thread_);
  if (!has_ended) {
    // Releases those who wait in accepts(), though the thread may still be writing.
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
  const auto has_work = [this] {
    return log_.waiting.count() > 0 || alerts_.waiting.count() > 0 || tasks_ != 0;
  };
  std::unique_lock lock(mutex_);
  writer_ = std::this_thread::get_id();
  while (true) {
    wake_.wait(lock, [&] { return has_work() || state_ != State::on; });
    // Work is asked for first, not the state, so everything taken before the stop is still
    // written.
    if (!has_work()) break;
    for (Queue* const queue : {&alerts_, &log_}) queue->waiting.swap(queue->in_work);
    // Read under the same lock as the swap, so it counts exactly what this round and earlier ones
    // took over.
    const uint64_t taken = taken_;
    const uint32_t refused = std::exchange(refused_, 0), tasks = std::exchange(tasks_, 0);
    details_ = notices_ = 0;
    lock.unlock();
    owner_.begin_round(tasks);
    write(alerts_);
    write(log_);
    owner_.end_round(tasks, refused);
    // For what was said during end_round(); write() sees to its own.
    write_inner_messages();
    lock.lock();
    done_ = taken;
    progress_.notify_all();
  }
  state_ = State::off;
  progress_.notify_all();
}

/// What a sink doesn't take is offered again for about three seconds. While the thread is being stopped, and
/// from the beginning of exit() on, there is time for that only once.
void LineWriter::write(Queue& queue) {
  constexpr size_t kLargestWrite = 57342;
  constexpr milliseconds kRetryTime(100);
  constexpr int kMostTries = 30;
  for (Messages rest = queue.in_work.all(); !rest.empty();) {
    Messages batch = rest.first_within(kLargestWrite);
    rest = rest.without_first(batch.count());
    // After the stop or exit begins, one batch may still use up its tries; once it has failed,
    // each later one gets a single try until a batch is taken whole.
    const bool is_patient = !gave_up_ || (state_ == State::on && !is_exiting_);
    for (int tries = 1;; ++tries) {
      const auto taken = queue.sink.write(batch);
      write_inner_messages();  // they may make room for the next try
      // An empty result compares as less than any number, so it doesn't count as a write.
      if (taken > 0u) ++writes_;
      batch = batch.without_first(taken.value_or(0));
      gave_up_ = !batch.empty();
      // Thirty tries have 29 pauses of 100 ms between them, 2.9 seconds in all.
      if (batch.empty() || !taken || !is_patient || tries == kMostTries) break;
      std::this_thread::sleep_for(kRetryTime);
    }
    if (!batch.empty()) queue.sink.give_up(batch);
  }
  queue.in_work.clear();
}

void LineWriter::write_inner_messages() {
  while (!inner_.empty()) {
    InnerMessage one = std::move(inner_.front());
    // Removed before it is written, because the sink may call functions that add further messages;
    // the loop goes on to those too.
    inner_.pop_front();
    const Meanwhile serving(serving_outputs, one.serving), refusing(refusing_outputs, one.refusing);
    const Message message(one.text);
    // One try only: what isn't taken is given up at once.
    if (one.sink.write(message) == 1u) {
      ++writes_;
    } else {
      one.sink.give_up(message);
    }
  }
}

}  // namespace qvx

#include "diag/line_writer.h"

#include <pthread.h>
#include <signal.h>

#include <algorithm>
#include <utility>

#include "diag/patient_lock.h"
#include "diag/thread_role.h"

namespace qvx {
namespace {

using std::chrono::milliseconds;

constexpr size_t kLargestWrite = 57342;
constexpr milliseconds kRetryTime(100);
constexpr int kMostTries = 30;

/// A thread that is started meanwhile gets none of the process's signals.
class NoSignals {
 public:
  NoSignals() {
    sigset_t all;
    ::sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~NoSignals() { ::pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

}  // namespace

void LineWriter::start(uint32_t limit) {
  const std::lock_guard lock(mutex_);
  const NoSignals no_signals;
  limit_ = limit;
  thread_ = std::thread(&LineWriter::run, this);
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
  if (line_count_ >= limit_) {
    ++refused_;  // the thread reports it: there are lines that it has still to write
    return true;
  }
  lines_.append(line);
  ++taken_;
  if (line_count_++ == 0) wake_.notify_one();
  return true;
}

bool LineWriter::push_alert(std::string_view alert) {
  std::unique_lock lock(mutex_);
  if (!accepts(lock)) return false;
  alerts_.emplace_back(alert);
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
  target_.begin_thread();
  std::unique_lock lock(mutex_);
  writer_ = std::this_thread::get_id();
  while (true) {
    wake_.wait(lock, [this] { return line_count_ > 0 || !alerts_.empty() || state_ != State::on; });
    if (line_count_ == 0 && alerts_.empty()) break;
    lines_in_work_.swap(lines_);
    alerts_in_work_.swap(alerts_);
    line_count_ = 0;
    const uint64_t taken = taken_;
    const uint32_t refused = std::exchange(refused_, 0);
    lock.unlock();

    write_alerts(alerts_in_work_);
    write_lines(lines_in_work_);
    target_.report_lost_lines(refused);
    alerts_in_work_.clear();
    lines_in_work_.clear();

    lock.lock();
    done_ = taken;
    progress_.notify_all();
  }
  state_ = State::off;
  progress_.notify_all();
}

void LineWriter::write_alerts(std::vector<std::string>& alerts) {
  for (std::string& alert : alerts) {
    bool written = target_.write_alert(alert);
    for (int tries = 1; !written && tries < most_tries(); ++tries) {
      std::this_thread::sleep_for(kRetryTime);
      written = target_.write_alert(alert);
    }
    gave_up_ = !written;
    if (written) {
      ++writes_;
    } else {
      target_.give_up_alert(alert);
    }
  }
}

/// While the thread is being stopped there is time for patience only once.
int LineWriter::most_tries() const { return gave_up_ && state_ != State::on ? 1 : kMostTries; }

void LineWriter::write_lines(std::span<char> lines) {
  while (!lines.empty()) {
    size_t length = lines.size();
    if (length > kLargestWrite) length = std::string_view(lines.data(), kLargestWrite).rfind('\n') + 1;
    const size_t written = write_patiently(lines.first(length));
    if (written < length) {
      // While the thread is being stopped there is no time to try the rest.
      const size_t end = state_ != State::on ? lines.size() : length;
      target_.lose_lines(uint32_t(std::count(lines.begin() + written, lines.begin() + end, '\n')));
      length = end;
    }
    lines = lines.subspan(length);
  }
}

/// Tries for about three seconds.
size_t LineWriter::write_patiently(std::span<char> lines) {
  size_t written = 0;
  for (int tries = 0; tries < most_tries(); ++tries) {
    if (tries > 0) std::this_thread::sleep_for(kRetryTime);
    const size_t taken = target_.write_lines(lines.subspan(written));
    if (taken > 0) ++writes_;
    written += taken;
    if (written == lines.size()) break;
  }
  gave_up_ = written < lines.size();
  return written;
}

}  // namespace qvx

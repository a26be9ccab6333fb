/*
 * Works off a list of handshakes on one thread. add() queues a job and wakes the thread, run()
 * looks for a job that is due, work() takes it one step further without the lock, and finish()
 * records the outcome in the connection and erases the job. The block's lock guards the list;
 * stop() takes it by itself, while add() expects it to be held.
 */
#include "msg/authenticator.h"

#include <algorithm>
#include <new>
#include <utility>

#include "msg/receive.h"
#include "msg/trace.h"

namespace qvx {

void Authenticator::start() {
  // The captured shared pointer keeps this object alive while run() works.
  thread_.start([self = shared_from_this()] { self->run(); });
}

void Authenticator::stop() {
  {
    const Lock lock = block_->lock();
    is_stopping_ = true;
    block_->changed();
  }
  // A thread cannot join itself. Detached, it gets back to run(), sees is_stopping_ and gives the
  // jobs up there.
  if (thread_.is_current()) return thread_.detach();
  thread_.join();
  const Lock lock = block_->lock();
  give_up_jobs();  // a forked process that never used its listener had no thread
}

void Authenticator::begin_anew() {
  if (at_work_) {
    // The job gets a new proof that has already failed, so that finish() has a status and a
    // verdict to read.
    auto failed = std::make_unique<Proof>(at_work_->handle, nullptr, 0);
    failed->end(clsaretFAIL);
    at_work_->proof.swap(failed);
    static_cast<void>(failed.release());  // nobody knows what state it is in
    finish(*std::exchange(at_work_, nullptr));
  }
}

void Authenticator::resume() {
  if (thread_.is_running()) return;
  for (const Job& job : jobs_) {
    job.handle->connection->use();
    job.proof->begin_anew();
  }
  start();
}

void Authenticator::add(std::shared_ptr<Handle> handle, const Authentication& wanted) {
  auto proof = std::make_unique<Proof>(handle, wanted.authorise, wanted.user_size);
  proof->look_up_peer();
  jobs_.push_back({std::move(handle), wanted.repository, wanted.deadline, std::move(proof)});
  block_->changed();
}

bool Authenticator::Job::is_due() const {
  const Connection& connection = *handle->connection;
  // An unstarted job waits for its proof to be ready, a started one for the peer's next message. A
  // broken connection or a passed deadline makes either due, so that work() can end it.
  const bool may_go_on = is_started ? !handle->messages.empty() : proof->is_ready();
  return may_go_on || !connection.is_usable() || deadline.passed();
}

void Authenticator::run() {
  Lock lock = block_->lock();
  const auto is_due = [](const Job& job) { return job.is_due(); };
  while (!is_stopping_) {
    const auto job = std::find_if(jobs_.begin(), jobs_.end(), is_due);
    if (job != jobs_.end()) {
      work(lock, *job);
      // The lock was free during the step and the job may be erased, so the search starts again
      // from the front.
      continue;
    }
    Deadline nearest = Deadline::never();
    // With deadlines in 3 and 8 seconds the wait ends after 3 at the latest, and the late job is
    // then found due.
    for (const Job& waiting : jobs_) nearest = std::min(nearest, waiting.deadline);
    block_->wait(lock, nearest,
                 [&] { return is_stopping_ || std::any_of(jobs_.begin(), jobs_.end(), is_due); });
  }
  give_up_jobs();
}

void Authenticator::give_up_jobs() {
  while (!jobs_.empty()) {
    // finish() erases the job, so the connection is held here for the calls that follow.
    const auto connection = jobs_.front().handle->connection;
    jobs_.front().proof->end(clsaretFAIL);
    finish(jobs_.front());
    connection->fail(CLSC_FAILED);
    if (connection->process == fork_depth()) connection->stream.shut_down();  // the peer waits for the rest
  }
}

void Authenticator::work(Lock& lock, Job& job) {
  bool goes_on = false;
  char message[1024];
  // The message is copied out under the lock, because the proof reads it after the lock is given
  // back.
  const bool takes_message =
      job.is_started && take_message(*job.handle, message, sizeof message) == CLSC_DONE;
  const bool is_late = job.deadline.passed();
  // If the process forks during the step, begin_anew() learns from this which proof was in use.
  at_work_ = &job;
  try {
    const Unlocked unlocked(lock);
    if (!job.is_started && job.proof->is_ready()) {
      goes_on = job.proof->start(job.repository.c_str(), job.deadline);
    } else if (takes_message && !is_late) {
      goes_on = job.proof->take({message, reinterpret_cast<clscmsghdr*>(message)->length});
    } else {
      job.proof->end(is_late ? clsaretTIMEOUT : clsaretNETFAIL);
    }
  } catch (const std::exception&) {  // no memory, or the accounts cannot be read
    job.proof->end(clsaretFAIL);
  }
  at_work_ = nullptr;
  job.is_started = true;
  if (!goes_on) finish(job);
}

void Authenticator::finish(Job& job) {
  Connection& connection = *job.handle->connection;
  Authenticated& outcome = connection.authentication.emplace();
  outcome.status = job.proof->status();
  outcome.verdict = job.proof->verdict();
  const auto& left = job.handle->messages;
  const auto count = std::count_if(left.begin(), left.end(),
                                   [](const Frame& frame) { return frame.header().flags & kHandshake; });
  // Handshake messages that the proof did not take turn a success into a failure.
  if (count > 0 && outcome.status == CLSC_DONE) {
    connection.complain("clsc_authent_thrd: (%p) con (%p) has %d msgs at compl", static_cast<void*>(this),
                        static_cast<void*>(job.handle->number), int(count));
    outcome.status = CLSC_FAILED;
  }
  try {
    outcome.user = job.proof->user();
  } catch (const std::bad_alloc&) {
    outcome.status = CLSC_MEMORY;
    connection.fail(CLSC_MEMORY);
  }
  if (!job.handle->is_closing) notice(*job.handle);
  // The job is found by its address and destroyed here, so callers must not touch it afterwards.
  jobs_.remove_if([&](const Job& other) { return &other == &job; });
}

}  // namespace qvx

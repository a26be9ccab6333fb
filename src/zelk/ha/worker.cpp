#include "zelk/ha/worker.h"

#include "platform/random.h"
#include "qvx/zelk_codes.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {
namespace {

constexpr Millis kFarewell = 1000;
constexpr Millis kLongestWait = 60000;

Millis now() {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count();
}

}  // namespace

Worker::Worker(const Work& work, Identity identity, bool is_bootstrap, const Timers& timers,
               Gathering gathering, WorkerOwner& owner)
    : owner_(owner),
      sockets_(std::move(gathering)),
      core_(Home{work, std::move(identity.host), std::move(identity.name), std::move(identity.cluster),
                 is_bootstrap, timers, *this, random_number<uint32_t>}),
      thread_([this] { run(); }) {}

bool Worker::post(Job job) {
  {
    const std::lock_guard lock(mutex_);
    if (has_ended_) return false;
    jobs_.push_back(std::move(job));
  }
  sockets_.wake();
  return true;
}

void Worker::stop(uint32_t code) {
  post([code](HaCore& core, Millis) { core.stop(code); });
  {
    const std::lock_guard lock(mutex_);
    is_stopping_ = true;
  }
  sockets_.wake();
  if (thread_.joinable()) thread_.join();
}

void Worker::run() noexcept {
  const Work& work = core_.home().work;
  try {
    live();
  } catch (const std::exception& error) {
    ZELK_TRACE(work, kFieldHaWorker, 0, "terminating worker thread due to exception: %s", error.what());
  }
  {
    const std::lock_guard lock(mutex_);
    has_ended_ = true;
    jobs_.clear();
  }
  owner_.worker_ended();
}

void Worker::live() {
  for (Millis end = kNever; now() < end;) {
    const bool is_stopping = take_jobs();
    core_.tick(now());
    tell();
    if (is_stopping) {
      end = std::min(end, now() + kFarewell);
      if (core_.is_quiet()) return;
    }
    const Millis wait = std::min({core_.due(), end, now() + kLongestWait}) - now();
    sockets_.receive(Deadline::after(std::chrono::milliseconds(std::max<Millis>(wait, 0))),
                     [&](std::string_view datagram, LocalId local, const Address& from) {
                       core_.received(datagram, local, from, now());
                     });
  }
}

/// Says whether the thread should end.
bool Worker::take_jobs() {
  std::unique_lock lock(mutex_);
  const std::vector<Job> jobs = std::exchange(jobs_, {});
  const bool is_stopping = is_stopping_;
  lock.unlock();
  for (const Job& job : jobs) job(core_, now());
  return is_stopping;
}

void Worker::tell() {
  for (Event& event : core_.take_events()) owner_.take(std::move(event));
  for (Errand& errand : core_.take_errands()) owner_.carry_out(std::move(errand));
}

}  // namespace qvx::zelk::ha

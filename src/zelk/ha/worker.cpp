/*
 * Runs the thread that owns the core. `post` and `end` leave jobs and the end code under `mutex_`
 * and wake the sockets. `live` then goes in rounds: it does the jobs, ticks the core, flushes,
 * tells the owner and sleeps in `receive`, which also brings the datagrams. `run` cleans up
 * however `live` ends, and `stop` waits for that.
 */
#include "zelk/ha/worker.h"

#include "platform/random.h"
#include "platform/thread.h"
#include "qvx/zelk_codes.h"
#include "zelk/core/own_thread.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"

namespace qvx::zelk::ha {
namespace {

constexpr Millis kLongestWait = 60000;
constexpr Millis kRest = 10;  ///< until there may be memory again
constexpr Millis kLongestShortage = 1000;

Millis now() {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count();
}

}  // namespace

// `sockets_` is made before the core, which gets `*this` as its way to them.
Worker::Worker(const Work& work, Identity identity, bool is_bootstrap, const Timers& timers,
               Gathering gathering, WorkerOwner& owner)
    : owner_(owner),
      sockets_(std::move(gathering)),
      core_(Home{work, std::move(identity.host), std::move(identity.name), std::move(identity.cluster),
                 is_bootstrap, timers, *this, random_number<uint32_t>}),
      thread_(start_thread([this] { run(); })) {}

bool Worker::post(Job job) {
  {
    const std::lock_guard lock(mutex_);
    if (end_code_) return false;
    jobs_.push_back(std::move(job));
    if (jobs_.size() > 1) return true;  // who brought the first one wakes the thread
  }
  sockets_.wake();
  return true;
}

// `has_failed` lives in the job. If `owner_.take` finds no memory either, the job is done again,
// and then only reports the failure instead of submitting twice. A request that may not fail
// throws, and is submitted again in a later round.
bool Worker::submit(Request request) {
  return post([this, request = std::move(request), has_failed = false](HaCore& core, Millis now) mutable {
    try {
      if (!has_failed) return core.submit(std::move(request), now);
    } catch (const std::bad_alloc&) {
      if (!request.may_fail()) throw;
      has_failed = true;
    }
    if (request.id != 0) owner_.take({Event::kDone, request.endpoint, zelkretOutOfMemory, request.id});
  });
}

void Worker::end(uint32_t code) noexcept {
  {
    const std::lock_guard lock(mutex_);
    // The first code stays, so the call at the end of `run` doesn't replace the one a caller gave.
    if (!end_code_) end_code_ = code;
  }
  sockets_.wake();
}

void Worker::stop(uint32_t code) {
  end(code);
  // A second call, such as the destructor's after a `stop`, finds nothing left to join. `state_`
  // may be read after the join only, as the thread writes it without a lock.
  if (!thread_.joinable()) return;
  thread_.join();
  ZELK_TRACE(core_.home().work, kFieldHa, 0, "worker thread ready to terminate with state %s", state_);
}

void Worker::run() noexcept {
  const OwnThread mark;
  ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "starting worker thread hctx %s", text().c_str());
  try {
    live();
    ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "worker thread exiting by request hctx %s",
               text().c_str());
  } catch (const std::exception& error) {
    state_ = "zelkhaThreadStateFailed";
    ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "terminating worker thread due to exception: %s",
               error.what());
    attempt([&] {
      core_.stop(zelkretConnectionLost);
      tell();
    });
  }
  // After a failure no code may be set yet. From here on `post` refuses jobs that nobody would do.
  end(zelkretConnectionLost);
  sockets_.end();  // the layer may stay for long
  ZELK_TRACE(core_.home().work, kFieldHaWorker, 3, "cleaning worker thread hctx %s", text().c_str());
  owner_.worker_ended();
  ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "worker thread exiting state %s", state_);
}

void Worker::live() {
  bool is_stopped = false;
  Millis lacking_since = kNever;
  std::optional<Millis> end_began;
  for (Millis end = kNever; now() < end;) {
    // Read before the jobs are taken: once a code is set, `post` adds none, so `core_.stop` comes
    // after every job that was accepted.
    const std::optional<uint32_t> end_code = this->end_code();
    if (end_code && !end_began) end_began = now();
    Millis due;
    try {
      begun_jobs_.work_off([this] { return take_jobs(); }, [this](const Job& job) { job(core_, now()); });
      if (end_code && !is_stopped) {
        core_.stop(*end_code);
        is_stopped = true;
      }
      core_.tick(now());
      sockets_.flush();
      tell();
      // Comes after `tell`, so that the last events reach the owner before the thread ends.
      if (is_stopped && core_.is_quiet()) return;
      due = core_.due();
      lacking_since = kNever;
    } catch (const std::bad_alloc&) {
      ZELK_TRACE(core_.home().work, kFieldHaWorker, 2, "no memory, waiting for it");
      // Keeps the time of the first failure: with 5000, failures up to 6000 are waited out and a
      // later one throws. A round that succeeds sets it back to `kNever`.
      lacking_since = std::min(lacking_since, now());
      if (now() - lacking_since > kLongestShortage) throw;  // or callers would wait for ever
      due = now() + kRest;
    }
    if (end_began) end = core_.farewell_ends(*end_began);
    // The third bound keeps `kNever` out of the result. What is overdue gives a negative wait,
    // which becomes 0.
    const Millis wait = std::min({due, end, now() + kLongestWait}) - now();
    sockets_.receive(Deadline::after(std::chrono::milliseconds(std::max<Millis>(wait, 0))),
                     [&](std::string_view datagram, LocalId local, const Address& from) {
                       core_.received(datagram, local, from, now());
                     });
  }
}

std::optional<uint32_t> Worker::end_code() {
  const std::lock_guard lock(mutex_);
  return end_code_;
}

std::vector<Worker::Job> Worker::take_jobs() {
  // Takes the whole list, so jobs run without the lock and may themselves post.
  const std::lock_guard lock(mutex_);
  return std::exchange(jobs_, {});
}

void Worker::tell() {
  const HaCore::Counts counts = core_.counts();
  counts_.peers = uint32_t(counts.peers);
  counts_.interfaces = uint32_t(counts.interfaces);
  counts_.endpoints = uint32_t(counts.endpoints);
  // An event that finds no memory leaves by an exception, so the errands wait until all events
  // before them are told.
  events_.work_off([this] { return core_.take_events(); },
                   [this](const Event& event) { owner_.take(event); });
  errands_.work_off([this] { return core_.take_errands(); },
                    [this](const Errand& errand) { owner_.carry_out(errand); });
}

}  // namespace qvx::zelk::ha

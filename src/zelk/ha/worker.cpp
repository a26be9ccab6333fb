#include "zelk/ha/worker.h"

#include "platform/random.h"
#include "qvx/zelk_codes.h"
#include "zelk/core/own_thread.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"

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
    if (end_code_) return false;
    jobs_.push_back(std::move(job));
  }
  sockets_.wake();
  return true;
}

void Worker::end(uint32_t code) noexcept {
  {
    const std::lock_guard lock(mutex_);
    if (!end_code_) end_code_ = code;
  }
  sockets_.wake();
}

void Worker::stop(uint32_t code) {
  end(code);
  if (thread_.joinable()) thread_.join();
}

void Worker::run() noexcept {
  const OwnThread mark;
  const char* state = "zelkhaThreadStateDead";
  ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "starting worker thread hctx %s", text().c_str());
  try {
    live();
    ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "worker thread exiting by request hctx %s",
               text().c_str());
  } catch (const std::exception& error) {
    state = "zelkhaThreadStateFailed";
    ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "terminating worker thread due to exception: %s",
               error.what());
    attempt([&] {
      core_.stop(zelkretConnectionLost);
      tell();
    });
  }
  end(zelkretConnectionLost);
  ZELK_TRACE(core_.home().work, kFieldHaWorker, 3, "cleaning worker thread hctx %s", text().c_str());
  owner_.worker_ended();
  ZELK_TRACE(core_.home().work, kFieldHaWorker, 0, "worker thread exiting state %s", state);
}

void Worker::live() {
  for (Millis end = kNever; now() < end;) {
    const std::optional<uint32_t> end_code = take_jobs();
    if (end_code && end == kNever) {
      core_.stop(*end_code);
      end = now() + kFarewell;
    }
    core_.tick(now());
    tell();
    if (end_code && core_.is_quiet()) return;
    const Millis wait = std::min({core_.due(), end, now() + kLongestWait}) - now();
    sockets_.receive(Deadline::after(std::chrono::milliseconds(std::max<Millis>(wait, 0))),
                     [&](std::string_view datagram, LocalId local, const Address& from) {
                       core_.received(datagram, local, from, now());
                     });
  }
}

/// Answers the code with which the thread should end.
std::optional<uint32_t> Worker::take_jobs() {
  std::unique_lock lock(mutex_);
  const std::vector<Job> jobs = std::exchange(jobs_, {});
  const std::optional<uint32_t> end_code = end_code_;
  lock.unlock();
  for (const Job& job : jobs) job(core_, now());
  return end_code;
}

void Worker::tell() {
  const HaCore::Counts counts = core_.counts();
  counts_.peers = uint32_t(counts.peers);
  counts_.interfaces = uint32_t(counts.interfaces);
  counts_.endpoints = uint32_t(counts.endpoints);
  for (Event& event : core_.take_events()) owner_.take(std::move(event));
  for (Errand& errand : core_.take_errands()) owner_.carry_out(std::move(errand));
}

}  // namespace qvx::zelk::ha

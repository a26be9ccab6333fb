#pragma once

#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "qvx/zelk_codes.h"
#include "zelk/ha/core.h"
#include "zelk/ha/sockets.h"

namespace qvx::zelk::ha {

/// Whom the worker tells. All calls come from its thread, with no lock held.
class WorkerOwner {
 public:
  virtual ~WorkerOwner() = default;

  virtual void take(Event event) = 0;
  virtual void carry_out(Errand errand) = 0;

  /// See `Outside::accept`.
  virtual EndpointId accept(EndpointId listener) = 0;

  /// The last call. What has not ended by now never will.
  virtual void worker_ended() = 0;
};

/// The thread of a process that lives the core's life: brings it datagrams, requests and the time, and
/// carries away what comes of them.
class Worker final : private Outside {
 public:
  struct Identity {
    std::string host, name, cluster;
  };

  Worker(const Work& work, Identity identity, bool is_bootstrap, const Timers& timers, Gathering gathering,
         WorkerOwner& owner);
  ~Worker() { stop(zelkretConnectionLost); }

  /// Has the thread do something with the core, in the order of the calls. False when it has ended.
  using Job = std::function<void(HaCore& core, Millis now)>;
  bool post(Job job);

  bool submit(Request request) {
    return post([request = std::move(request)](HaCore& core, Millis now) mutable {
      core.submit(std::move(request), now);
    });
  }

  /// Ends all connections with a code and waits for the thread. The peers have a second to learn of it, or
  /// they would believe in their connections for minutes. Not for the worker's own thread.
  void stop(uint32_t code);

 private:
  std::optional<Sockets> open(LocalId local, const Interface& what) override {
    return sockets_.open(core_.home().work, local, what);
  }
  void close(LocalId local) override { sockets_.close(local); }
  bool send(LocalId local, const Address& to, std::string_view header, std::string_view body) override {
    return sockets_.send(local, to, header, body);
  }
  EndpointId accept(EndpointId listener) override { return owner_.accept(listener); }

  void run() noexcept;
  void live();
  bool take_jobs();
  void tell();

  WorkerOwner& owner_;
  InterfaceSockets sockets_;
  HaCore core_;

  std::mutex mutex_;
  std::vector<Job> jobs_;
  bool is_stopping_ = false, has_ended_ = false;

  std::thread thread_;  ///< the last member: it uses all others
};

}  // namespace qvx::zelk::ha

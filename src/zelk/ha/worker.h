#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <new>
#include <optional>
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

  // Whoever finds no memory for it (std::bad_alloc) is told again after a while.
  virtual void take(const Event& event) = 0;
  virtual void carry_out(const Errand& errand) = 0;

  /// See `Outside::accept`.
  virtual EndpointId accept(EndpointId listener) = 0;

  /// The last call. What has not ended by now never will.
  virtual void worker_ended() = 0;

  virtual std::string text() const { return {}; }  ///< how traces call it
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

  /// Has the thread do something with the core, in the order of the calls. False when it ends. A job that
  /// finds no memory is done again after a while, and all others behind it.
  using Job = std::function<void(HaCore& core, Millis now)>;
  bool post(Job job);

  bool submit(Request request);

  /// Only for its own thread: to look at what an event is about.
  const HaCore& core() const { return core_; }

  uint64_t own_id() const { return own_id_; }  ///< what all identifiers that peers get begin with

  /// For texts: as of a moment ago, peers, interfaces of this host and endpoints.
  struct Counts {
    std::atomic<uint32_t> peers = 0, interfaces = 0, endpoints = 0;
  };
  const Counts& counts() const { return counts_; }

  /// Has the thread end all connections with a code, and then itself, when the peers have taken what was sent
  /// to them (see `HaCore::farewell_ends`). Otherwise they would believe in their connections for minutes.
  void end(uint32_t code) noexcept;

  /// The same, and waits for it. Not for the worker's own thread.
  void stop(uint32_t code);

  bool is_ending() { return end_code().has_value(); }  ///< or has ended

  /// For a forked process, which has copies of them, with the layer's lock held. Nothing else of its parent's
  /// worker may be used there.
  void close_sockets() { sockets_.close_all(); }

 private:
  std::optional<Sockets> open(LocalId local, const Interface& what) override {
    return sockets_.open(core_.home().work, local, what);
  }
  void close(LocalId local) override { sockets_.close(local); }
  bool send(LocalId local, const Address& to, std::string_view header, std::string_view body) override {
    return sockets_.send(local, to, header, body);
  }
  EndpointId accept(EndpointId listener) override { return owner_.accept(listener); }
  std::string text() const override { return owner_.text(); }

  /// What is to be done one after the other. A step that finds no memory is the first one of the next time.
  template <class What>
  class Row {
   public:
    template <class Take, class Do>
    void work_off(const Take& take, const Do& act) {
      finish(act);
      steps_ = take();
      finish(act);
    }

   private:
    template <class Do>
    void finish(const Do& act) {
      while (next_ < steps_.size()) {
        const size_t step = next_++;
        try {
          act(steps_[step]);
        } catch (const std::bad_alloc&) {
          next_ = step;
          throw;
        }
      }
      steps_.clear();
      next_ = 0;
    }

    std::vector<What> steps_;
    size_t next_ = 0;
  };

  void run() noexcept;
  void live();
  std::optional<uint32_t> end_code();
  std::vector<Job> take_jobs();
  void tell();

  WorkerOwner& owner_;
  InterfaceSockets sockets_;
  HaCore core_;
  const uint64_t own_id_ = uint64_t(core_.home().instance) << 32;
  Counts counts_;

  std::mutex mutex_;
  std::vector<Job> jobs_;
  std::optional<uint32_t> end_code_;  ///< set when the thread is to end, or has

  Row<Job> begun_jobs_;
  Row<Event> events_;
  Row<Errand> errands_;

  const char* state_ = "zelkhaThreadStateDead";  ///< that the thread ends in
  std::thread thread_;                           ///< the last member: it uses all others
};

}  // namespace qvx::zelk::ha

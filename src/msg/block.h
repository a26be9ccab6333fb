#pragma once

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "msg/inbound.h"
#include "platform/handle_table.h"
#include "platform/poller.h"

namespace qvx {

class Connection;

using Lock = std::unique_lock<std::mutex>;

/// Gives the lock back for a while, also when something throws.
class Unlocked {
 public:
  explicit Unlocked(Lock& lock) : lock_(lock) { lock_.unlock(); }
  Unlocked(const Unlocked&) = delete;
  ~Unlocked() { lock_.lock(); }

 private:
  Lock& lock_;
};

/// A set of connections with one lock for all of them and one way to wait.
///
/// One of the threads that wait sits in the kernel and reads and writes for everybody; the others sleep until
/// what they wait for holds, or until the place in the kernel is free. In a threaded block a monitor thread
/// takes the place while no caller wants it.
class Block : public std::enable_shared_from_this<Block> {
 public:
  /// `is_threaded`: with a monitor thread. A block of a threaded context may do without.
  Block(bool is_in_threaded_context, bool is_threaded)
      : is_in_threaded_context_(is_in_threaded_context), is_threaded_(is_threaded) {}
  ~Block();

  /// Starts the monitor thread of a threaded block. Throws std::system_error.
  void start();

  /// Makes every wait end and the monitor thread go. Connections are given up before.
  void stop();

  Lock lock() { return Lock(mutex_); }
  bool is_threaded() const { return is_threaded_; }
  bool is_in_threaded_context() const { return is_in_threaded_context_; }
  bool is_ending() const { return is_ending_; }
  void set_ending() { is_ending_ = true; }

  /// Waits until `ready` holds (true) or the deadline has passed (false); a deadline that has passed still
  /// allows one look at the network. `ready` is asked with the lock held, by other threads too: it only
  /// looks.
  template <class Ready>
  bool wait(Lock& lock, Deadline deadline, const Ready& ready, Landing* landing = nullptr) {
    Waiter self;
    self.closure = &ready;
    self.ask = [](const void* closure) { return bool((*static_cast<const Ready*>(closure))()); };
    self.landing = landing;
    return wait(lock, deadline, self);
  }

  /// After a change that somebody may wait for. Called with the lock held.
  void changed();

  /// Called with the lock held: what the thread in the kernel works on.
  uint64_t add(Connection& connection);
  void remove(const Connection& connection);
  std::vector<std::shared_ptr<Connection>> connections() const;
  std::shared_ptr<Connection> any_connection() const;  ///< null when there is none
  bool has_connections() const { return !connections_.empty(); }
  Poller& poller() { return poller_; }

  /// Has `Connection::expire` called on every connection at that time.
  void remind(Deadline deadline);

  /// Set by clscpost for the next select.
  bool posted = false;

  /// Handles that may have an event for select, in the order in which that came about.
  std::list<Handle*> eventful;

 private:
  struct Waiter {
    bool ready() const { return ask(closure); }

    const void* closure;
    bool (*ask)(const void*);
    Landing* landing = nullptr;
    std::condition_variable wake;
  };

  bool wait(Lock& lock, Deadline deadline, Waiter& self);
  void sleep(Lock& lock, Deadline deadline, Waiter& self);
  void serve(Lock& lock, Deadline deadline, Landing* landing);
  void leave();
  void wake_ready();
  void monitor();

  const bool is_in_threaded_context_, is_threaded_;
  std::mutex mutex_;
  Poller poller_;
  std::vector<char> buffer_ = std::vector<char>(65536);  ///< of the thread in the kernel

  std::list<Waiter*> sleeping_;
  Waiter* in_kernel_ = nullptr;
  bool is_polling_ = false;  ///< that thread waits for events; else it is at work and looks by itself
  bool is_ending_ = false, is_stopping_ = false;

  std::thread monitor_;
  std::condition_variable monitor_wake_;
  bool monitor_rests_ = false;
  Clock::time_point last_caller_;

  std::unordered_map<uint64_t, Connection*> connections_;
  uint64_t last_number_ = 0;
  Deadline due_ = Deadline::never();
};

/// What callers hold of blocks.
HandleTable<clscugblm, Block>& blocks();

}  // namespace qvx

#pragma once

#include <list>
#include <memory>
#include <unordered_map>
#include <vector>

#include "platform/handle_table.h"
#include "platform/thread.h"
#include "platform/waiting_room.h"
#include "qvx/clsc.h"

namespace qvx {

class Connection;
struct Handle;

/// A set of connections with one lock for all of them. Who waits in the kernel reads and writes for everybody
/// and may lend a buffer for that, a `Landing`. In a threaded block a monitor thread takes the place in the
/// kernel while no caller wants it.
class Block : public std::enable_shared_from_this<Block>, public WaitingRoom {
 public:
  /// `is_threaded`: with a monitor thread. A block of a threaded context may do without.
  Block(bool is_in_threaded_context, bool is_threaded)
      : is_in_threaded_context_(is_in_threaded_context), is_threaded_(is_threaded) {}
  ~Block();

  /// Starts the monitor thread of a threaded block. Throws std::system_error.
  void start();

  /// Makes every wait end and the monitor thread go. Connections are given up before.
  void stop();

  bool is_threaded() const { return is_threaded_; }
  bool is_in_threaded_context() const { return is_in_threaded_context_; }
  bool is_ending() const { return is_ending_; }
  void set_ending() { is_ending_ = true; }

  /// Called with the lock held: what the thread in the kernel works on.
  uint64_t add(Connection& connection);
  void remove(const Connection& connection);
  std::vector<std::shared_ptr<Connection>> connections() const;
  std::shared_ptr<Connection> any_connection() const;  ///< null when there is none
  bool has_connections() const { return !connections_.empty(); }

  /// For whoever waits for any of its connections: uses them all (`Connection::use`).
  void use();

  /// One look at the network. In a block without a thread nobody else takes it.
  void look(Lock& lock) {
    wait(lock, Deadline::after(std::chrono::milliseconds(0)), [] { return false; });
  }

  uint32_t posts = 0;        ///< by clscpost; each ends one wait
  bool is_post_due = false;  ///< a select has told events in its place

  /// Handles that may have an event for select, in the order in which that came about.
  std::list<Handle*> eventful;

 private:
  void serve(Lock& lock, std::span<const Poller::Event> events, void* landing) override;
  void expire(Lock& lock) override;
  void vacant() override;
  void forget_threads() noexcept override;
  void begin_anew() override;
  void monitor();

  const bool is_in_threaded_context_, is_threaded_;
  bool is_ending_ = false, is_stopping_ = false;
  std::vector<char> buffer_ = std::vector<char>(65536);  ///< of the thread in the kernel

  OwnedThread monitor_;
  std::condition_variable monitor_wake_;
  bool monitor_rests_ = false;
  Clock::time_point last_visit_;  ///< to the kernel

  std::unordered_map<uint64_t, Connection*> connections_;
  uint64_t last_number_ = 0;
  uint32_t used_in_ = fork_depth();  ///< the process that used all of them last
};

/// What callers hold of blocks.
HandleTable<clscugblm, Block>& blocks();

}  // namespace qvx

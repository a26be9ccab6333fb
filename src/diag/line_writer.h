#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string_view>
#include <thread>

#include "diag/messages.h"

namespace qvx {

/// Writes log lines and alerts in a thread of its own. Whoever logs only appends to a text in memory.
class LineWriter {
 public:
  /// Where the thread writes to: the log, or the alert log.
  class Sink {
   public:
    virtual ~Sink() = default;
    /// Takes messages in their order, as many as it can now, and says how many.
    virtual size_t write(const Messages& messages) = 0;
    /// Gets the messages that it did not take for too long.
    virtual void give_up(const Messages& messages) = 0;
    /// Called when all that waited was written or given up; `refused` more had found no room behind that.
    virtual void end_round(uint32_t refused) = 0;
  };
  LineWriter(Sink& log, Sink& alerts) : log_{log}, alerts_{alerts} {}
  LineWriter(const LineWriter&) = delete;

  /// Starts the thread, which calls `begin` first; at most `limit` lines wait for it. Throws
  /// std::system_error when there can be no thread.
  void start(uint32_t limit, std::function<void()> begin);

  bool runs() const { return state_ != State::off; }

  /// Takes a line with its line end, or refuses it when too many wait. False when there is no thread; while
  /// it is being stopped, this waits until it has written everything.
  bool push(std::string_view line);
  /// The same for an alert, which the sink has to give up at once when too many wait.
  bool push_alert(const Messages& alert);

  /// Waits until everything that was taken before is written, at most for the given time. Says whether it is.
  bool flush(std::chrono::milliseconds limit);

  /// Lets the thread write what was taken, and ends it. False when it wrote nothing for the given time: it is
  /// on its own then, and this object must stay.
  bool stop(std::chrono::milliseconds limit);

 private:
  enum class State { off, on, stopping };

  struct Queue {
    Sink& sink;
    MessageList waiting{};
    uint32_t refused = 0;   // that found no room behind those that wait
    MessageList in_work{};  // belongs to the thread
  };

  bool accepts(std::unique_lock<std::mutex>& lock);
  void run();
  void write(Queue& queue, uint32_t refused);

  std::mutex mutex_;
  std::condition_variable wake_;          // for the thread: there is something to do
  std::condition_variable progress_;      // for those who wait for the thread
  std::atomic<State> state_{State::off};  // changed under the mutex
  Queue log_, alerts_;
  uint32_t limit_ = 0;
  uint64_t taken_ = 0;  // lines and alerts, of all time
  uint64_t done_ = 0;
  std::atomic<uint64_t> writes_{0};  // that succeeded
  bool gave_up_ = false;             // what it tried last; belongs to the thread
  std::thread thread_;
  std::thread::id writer_;
};

}  // namespace qvx

#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "diag/messages.h"
#include "diag/thread_role.h"
#include "platform/clock.h"

namespace qvx {

/// Writes log lines and alerts in a thread of its own. Whoever logs only appends to a text in memory.
class LineWriter {
 public:
  /// Where the thread writes to: the log, or the alert log.
  class Sink {
   public:
    virtual ~Sink() = default;
    /// Takes messages in their order, as many as it can now, and says how many; nothing when it can take none
    /// later either.
    virtual std::optional<size_t> write(const Messages& messages) = 0;
    /// Gets the messages that it did not take for too long.
    virtual void give_up(const Messages& messages) = 0;
  };

  /// Hears of each round, in which the thread writes all that waits. `tasks` are bits of the owner's own, for
  /// what he wants done in this thread.
  class Owner {
   public:
    virtual ~Owner() = default;
    virtual void begin_round(uint32_t tasks) = 0;
    /// All was written or given up; `refused` more lines had found no room behind that.
    virtual void end_round(uint32_t tasks, uint32_t refused) = 0;
  };
  LineWriter(Sink& log, Sink& alerts, Owner& owner) : log_{log}, alerts_{alerts}, owner_(owner) {}
  LineWriter(const LineWriter&) = delete;

  /// A new run of the service begins, which has no thread yet.
  void begin_run() { writer_ = std::thread::id(); }

  /// Starts the thread, which calls `begin` first; at most `limit` details wait for it, and as many lines of
  /// level 0. Throws std::system_error when there can be no thread.
  void start(uint32_t limit, std::function<void()> begin);

  bool runs() const { return state_ != State::off; }

  /// Takes a line with its line end, or refuses it when too many wait. False when there is no thread; while
  /// it is being stopped, this waits until it has written everything.
  bool push(std::string_view line, uint32_t level);
  /// The same for an alert, which the sink has to give up at once when too many wait.
  bool push_alert(const Messages& alert);

  /// Keeps what a function of the caller says for another one, if the thread has called it; else false. The
  /// other one is called when the first has returned, which may hold a lock that both need. Among the lines
  /// that wait it would be forgotten who said it, and functions could answer each other without end. Once the
  /// thread has ended, what is said goes to standard error.
  bool push_from_inside(Sink& sink, std::string_view message);

  /// Has the thread do these tasks in its next round. False when there is no thread.
  bool ask_for(uint32_t tasks);

  enum class Outcome { done, too_late, no_thread };

  /// The same, and waits for the end of that round, in which everything is written that was taken before.
  /// Whatever the calling thread is and holds, that takes no longer than until the deadline.
  Outcome wait_for(uint32_t tasks, const Deadline& deadline);

  /// For exit(): lets the thread write what was taken. False when it wrote nothing for the given time.
  bool write_rest(std::chrono::milliseconds limit);

  /// Lets the thread write what was taken, and ends it. False when it wrote nothing for the given time: it is
  /// on its own then, and this object must stay.
  bool stop(std::chrono::milliseconds limit);

 private:
  enum class State { off, on, stopping };

  struct Queue {
    Sink& sink;
    MessageList waiting{};
    MessageList in_work{};  // belongs to the thread
  };

  /// What a function of the caller has said, and the state of its thread then.
  struct InnerMessage {
    Sink& sink;
    std::string text;
    uint32_t serving = serving_outputs, refusing = refusing_outputs;
  };

  bool accepts(std::unique_lock<std::mutex>& lock);
  template <class Condition>
  bool wait_while_it_writes(std::unique_lock<std::mutex>& lock, std::chrono::milliseconds limit,
                            Condition is_met);
  void run();
  void write(Queue& queue);
  void write_inner_messages();

  std::mutex mutex_;
  std::condition_variable wake_;          // for the thread: there is something to do
  std::condition_variable progress_;      // for those who wait for the thread
  std::atomic<State> state_{State::off};  // changed under the mutex
  Queue log_, alerts_;
  Owner& owner_;
  uint32_t limit_ = 0;
  uint32_t details_ = 0, notices_ = 0;  // lines that wait: those of level 0 are notices
  uint32_t refused_ = 0;                // lines that found no room
  uint32_t tasks_ = 0;
  uint64_t taken_ = 0;  // lines, alerts and tasks, of all time
  std::atomic<uint64_t> done_{0};
  std::atomic<uint64_t> writes_{0};      // that succeeded
  std::atomic<bool> is_exiting_{false};  // refused lines get no more time
  bool gave_up_ = false;                 // what it tried last; belongs to the thread
  std::deque<InnerMessage> inner_;       // belongs to the thread
  std::thread thread_;
  std::atomic<std::thread::id> writer_;  // of this run, also when it has ended
};

}  // namespace qvx

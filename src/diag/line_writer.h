#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace qvx {

/// Writes log lines and alerts in a thread of its own. Whoever logs only appends to a text in memory.
class LineWriter {
 public:
  /// Where the thread writes to.
  class Target {
   public:
    virtual ~Target() = default;
    /// Called first in the thread.
    virtual void begin_thread() = 0;
    /// Takes whole lines, as many as it can, and says how many bytes that were. The bytes may be changed
    /// meanwhile.
    virtual size_t write_lines(std::span<char> lines) = 0;
    /// Takes an alert; when that fails, only what is left of it is tried again.
    virtual bool write_alert(std::string& alert) = 0;
    /// An alert that write_alert didn't take for seconds.
    virtual void give_up_alert(const std::string& alert) = 0;
    /// Counts lines that write_lines didn't take for seconds.
    virtual void lose_lines(uint32_t count) = 0;
    /// Writes how many lines were lost: `count` that found no room, and those that were counted before.
    virtual void report_lost_lines(uint32_t count) = 0;
  };
  explicit LineWriter(Target& target) : target_(target) {}
  LineWriter(const LineWriter&) = delete;

  /// Starts the thread; at most `limit` lines wait for it. Throws std::system_error when there can be no
  /// thread.
  void start(uint32_t limit);

  bool runs() const { return state_ != State::off; }

  /// Takes a line with its line end, or counts it as lost when too many wait. False when there is no thread;
  /// while it is being stopped, this waits until it has written everything.
  bool push(std::string_view line);
  bool push_alert(std::string_view alert);

  /// Waits until everything that was taken before is written, at most for the given time. Says whether it is.
  bool flush(std::chrono::milliseconds limit);

  /// Lets the thread write what was taken, and ends it. False when it wrote nothing for the given time: it is
  /// on its own then, and this object must stay.
  bool stop(std::chrono::milliseconds limit);

 private:
  enum class State { off, on, stopping };

  bool accepts(std::unique_lock<std::mutex>& lock);
  void run();
  void write_alerts(std::vector<std::string>& alerts);
  void write_lines(std::span<char> lines);
  size_t write_patiently(std::span<char> lines);
  int most_tries() const;

  Target& target_;
  std::mutex mutex_;
  std::condition_variable wake_;          // for the thread: there is something to do
  std::condition_variable progress_;      // for those who wait for the thread
  std::atomic<State> state_{State::off};  // changed under the mutex
  std::string lines_;
  uint32_t line_count_ = 0;
  uint32_t limit_ = 0;
  uint32_t refused_ = 0;  // lines that found no room behind those that wait
  std::vector<std::string> alerts_;
  std::string lines_in_work_;  // these three belong to the thread
  std::vector<std::string> alerts_in_work_;
  bool gave_up_ = false;  // what it tried last
  uint64_t taken_ = 0;    // lines and alerts, of all time
  uint64_t done_ = 0;
  std::atomic<uint64_t> writes_{0};  // that succeeded
  std::thread thread_;
  std::thread::id writer_;
};

}  // namespace qvx

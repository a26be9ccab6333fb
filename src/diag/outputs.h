#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "diag/callbacks.h"
#include "diag/line_writer.h"
#include "diag/log_file.h"
#include "diag/own_errors.h"

namespace qvx {

class Service;

/// Where log lines, trace texts and alerts go: functions of the caller or files, for log lines and alerts by
/// way of a thread if there is one. Nothing here is ever destroyed: a late log call finds it closed.
class Outputs {
 public:
  explicit Outputs(Service& service) : service_(service) {}

  // Settings of a run.
  void begin(const clsdusrcbk* callbacks, uint32_t flags);
  void hide_threads() { shows_threads_ = false; }
  /// Without a thread lines are written directly; `missing` says so.
  void start_writer(uint32_t limit);

  /// Writes what was taken and ends the thread. False when it hangs: then these outputs must be left alone.
  bool stop_writer(std::chrono::milliseconds limit) { return writer_.stop(limit); }
  bool has_writer() const { return writer_.runs(); }
  /// Has the thread write what was taken. False when it hangs.
  bool write_rest(std::chrono::milliseconds limit) { return writer_.write_rest(limit); }

  /// Before the service or the process ends: writes what is unfinished. What cannot be written, and the count
  /// of lines that were lost, go to standard error.
  void settle();
  void close();

  bool shows_threads() const { return shows_threads_.load(std::memory_order_relaxed); }

  /// Whether an output (CLSD_OUTPUT_...) has a place or a function of the caller.
  bool has(uint32_t output) const;
  bool has_any() const;

  /// Whether the caller asked for an output that there isn't.
  bool lack(uint32_t output) const { return callbacks->callback_mode & output && !has(output); }

  /// CLSD_STATUS_... of what the caller asked for and there isn't: outputs, the thread.
  uint32_t missing() const;

  // These open an output if need be and say in which state it is; it counts as open when a function of the
  // caller serves it, or when the thread is opening it and takes long. While the caller's file functions
  // cannot be used it stays closed.
  LogFile::State open_log();
  LogFile::State open_trace();
  LogFile::State open_alerts();

  // These take one message for an open output. False when it was closed meanwhile, or for the trace file when
  // it cannot be written. Log lines that are lost are counted, and alerts go to standard error then.

  /// The byte behind the line may be changed. A line that is not `kept` is only for a service that writes
  /// directly.
  bool write_log(char* line, size_t length, uint32_t level, bool kept);
  bool write_trace(std::string text);
  void write_alert(std::string_view text);

  /// An error line of the service itself: to the open log, else to standard error.
  void write_own_line(std::string_view text);

  /// Gives a file its rights, also when it is open already.
  void set_mode(FileKind kind, uint32_t mode);

  /// As clsdfflush_to.
  void flush(uint32_t which, std::chrono::milliseconds limit);

  /// Lets the thread write what it has, before the process ends. Without one everything is written.
  void write_last_lines(const Deadline& deadline);

  Callbacks callbacks;
  LogFile log, trace, alert;
  OwnErrors errors;

 private:
  /// What the thread does besides: for each file a bit to open it, one to give it its rights, and one to
  /// flush it.
  class Tasks final : public LineWriter::Owner {
   public:
    explicit Tasks(Outputs& outputs) : outputs_(outputs) {}
    void begin_round(uint32_t tasks) override;
    void end_round(uint32_t tasks, uint32_t refused) override;

   private:
    Outputs& outputs_;
  };

  /// Counts the lines that the log lost, until it can say so itself.
  class LogSink final : public LineWriter::Sink {
   public:
    explicit LogSink(Outputs& outputs) : outputs_(outputs) {}
    /// As LogFile::write, also for a function of the caller.
    std::optional<size_t> write(const Messages& lines) override;
    void give_up(const Messages& lines) override { lose(uint32_t(lines.count())); }

    void lose(uint32_t lines) { lost_ += lines; }
    void report_lost();
    uint32_t take_lost() { return lost_.exchange(0); }

   private:
    Outputs& outputs_;
    std::atomic<uint32_t> lost_{0};
  };

  class AlertSink final : public LineWriter::Sink {
   public:
    explicit AlertSink(Outputs& outputs) : outputs_(outputs) {}
    std::optional<size_t> write(const Messages& alerts) override;
    void give_up(const Messages& alerts) override;

   private:
    Outputs& outputs_;
  };

  LogFile::State open(LogFile& file);
  LogFile::State open_in_thread(FileKind kind);
  LogFile& file_of(FileKind kind);
  void update_modes(uint32_t tasks);
  void flush_files(uint32_t tasks, const Deadline& deadline);
  void tell(const Troubles& troubles);

  Service& service_;
  std::atomic<bool> shows_threads_{true};
  std::atomic<bool> lacks_writer_{false};  // it could not be started
  std::atomic<bool> opens_slowly_{false};  // the thread: nobody waits for it any more
  LogSink log_sink_{*this};
  AlertSink alert_sink_{*this};
  Tasks tasks_{*this};
  LineWriter writer_{log_sink_, alert_sink_, tasks_};
};

}  // namespace qvx

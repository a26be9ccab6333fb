#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <string_view>

#include "diag/line_writer.h"
#include "diag/log_file.h"
#include "diag/own_errors.h"
#include "qvx/clsd_service.h"

namespace qvx {

class Service;

/// Where log lines, trace texts and alerts go: functions of the caller or files, for log lines and alerts by
/// way of a thread if there is one. Nothing here is ever destroyed: a late log call finds it closed.
class Outputs final : LineWriter::Target {
 public:
  explicit Outputs(Service& service);

  // Settings of a run.
  void begin(const clsdusrcbk* callbacks, uint32_t flags);
  void add_callbacks(const clsdusrcbk& callbacks);
  void hide_threads() { shows_threads_ = false; }
  void start_caller_files();
  /// Without a thread lines are written directly; `missing` says so.
  void start_writer(uint32_t limit);

  /// Writes what was taken and ends the thread. False when it hangs: then these outputs must be left alone.
  bool stop_writer(std::chrono::milliseconds limit) { return writer_.stop(limit); }
  bool has_writer() const { return writer_.runs(); }
  void close();

  bool shows_threads() const { return shows_threads_.load(std::memory_order_relaxed); }
  const clsdusrcbk& callbacks() const { return *callbacks_.load(std::memory_order_acquire); }
  void* caller_files_context() const { return caller_files_; }

  /// Whether the caller's functions must serve an output (CLSD_OUTPUT_...) and there is none for it.
  bool lacks_callback(uint32_t output) const;

  /// CLSD_STATUS_... of what the caller asked for and there isn't: places of outputs, the thread.
  uint32_t missing() const;

  /// Opens the log if need be: 0, or the result of a log call that has nowhere to write to.
  int32_t open_log();

  /// Takes one line; the byte behind it may be changed. A line that is not `kept` is only for a service that
  /// writes directly. Returns 0, or -4 when the log is closed.
  int32_t write_log(char* line, size_t length, bool kept);

  /// An error line of the service itself: to the open log, else to standard error.
  void write_own_line(std::string_view text);

  // The trace file, for binary trace records that are written as text.
  bool open_trace();
  /// Takes whole lines, the last one with its line end too. Says whether it could.
  bool write_trace(std::string text);

  /// As alerts_have_place and write_alert in diag/alerts.h, for a running service.
  int32_t alerts_have_place();
  void take_alert(std::string_view alert);

  /// As clsdfflush_to.
  void flush(uint32_t which, std::chrono::milliseconds limit);

  LogFile log, trace, alert;
  OwnErrors errors;

 private:
  void begin_thread() override;
  ssize_t write_now(std::span<char> lines);
  size_t write_lines(std::span<char> lines) override {
    return size_t(std::max<ssize_t>(write_now(lines), 0));
  }
  bool write_alert(std::string& alert) override;
  void give_up_alert(const std::string& alert) override;
  void lose_lines(uint32_t count) override { lost_lines_ += count; }
  void report_lost_lines(uint32_t count) override;

  void set_callbacks(const clsdusrcbk& callbacks);
  bool files_are_ready() const;
  CallerFunctions caller_functions() const;
  void tell(const Troubles& troubles);

  Service& service_;
  std::atomic<bool> shows_threads_{true};
  std::atomic<const clsdusrcbk*> callbacks_;  // never null
  std::deque<clsdusrcbk> kept_callbacks_;     // of all runs: a late log call may still look at its own
  std::atomic<void*> caller_files_{nullptr};
  std::atomic<bool> caller_files_started_{false};
  std::atomic<bool> lacks_writer_{false};  // it could not be started
  std::atomic<uint32_t> lost_lines_{0};    // by failed writes, and not yet reported in the log
  LineWriter writer_{*this};
};

}  // namespace qvx

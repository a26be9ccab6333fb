#include "diag/outputs.h"

#include <cstdio>
#include <system_error>

#include "diag/alerts.h"
#include "diag/service.h"
#include "diag/standard_streams.h"

namespace qvx {
namespace {

/// Needs no memory: that may be why lines were lost.
std::span<char> put_warning(char (&out)[64], uint32_t lost) {
  const int length = std::snprintf(out, sizeof out, "WARNING: %u log messages dropped\n", lost);
  return {out, size_t(length)};
}

}  // namespace

void Outputs::begin(const clsdusrcbk* given, uint32_t flags) {
  shows_threads_ = !(flags & CLSD_INIT_NO_THREAD_ID);
  callbacks.begin_run(given);
  lacks_writer_ = false;
  log_sink_.take_lost();
  errors.clear();
}

void Outputs::start_writer(uint32_t limit) {
  try {
    writer_.start(limit, [this] { service_.adopt_thread(); });
    lacks_writer_ = false;
  } catch (const std::exception&) {
    lacks_writer_ = true;
  }
}

void Outputs::settle() {
  log_sink_.end_round(log.give_up().empty() ? 0 : 1);
  if (const uint32_t lost = log_sink_.take_lost()) {
    char warning[64];
    const std::span<char> text = put_warning(warning, lost);
    write_standard_error({text.data(), text.size()});
  }
  if (const std::string cut_off = alert.give_up(); !cut_off.empty()) write_standard_error(cut_off);
}

void Outputs::close() {
  settle();
  log.close();
  trace.close();
  alert.close();
  callbacks.end_files();
}

bool Outputs::has(uint32_t output) const {
  const LogFile& file = output == CLSD_OUTPUT_LOG ? log : output == CLSD_OUTPUT_ALERT ? alert : trace;
  return callbacks.serve(output) || file.state() != LogFile::State::none;
}

bool Outputs::has_any() const {
  return has(CLSD_OUTPUT_ALERT) || has(CLSD_OUTPUT_LOG) || has(CLSD_OUTPUT_TRACE) || callbacks->trace_line;
}

uint32_t Outputs::missing() const {
  uint32_t result = lacks_writer_ ? CLSD_STATUS_NO_THREAD : 0;
  if (lack(CLSD_OUTPUT_ALERT)) result |= CLSD_STATUS_NO_ALERT;
  if (lack(CLSD_OUTPUT_LOG)) result |= CLSD_STATUS_NO_LOG;
  if (lack(CLSD_OUTPUT_TRACE)) result |= CLSD_STATUS_NO_TRACE;
  return result;
}

LogFile::State Outputs::open(LogFile& file, clsdlinefn function) {
  LogFile::State state = file.state();
  if (function) return LogFile::State::open;
  if (state != LogFile::State::closed || !callbacks.files_are_ready()) return state;
  Troubles troubles;
  state = file.open(callbacks.files(), troubles);
  if (&file == &alert) {
    tell_on_standard_error(troubles);
  } else {
    tell(troubles);
  }
  return state == LogFile::State::none ? LogFile::State::closed : state;  // the service was stopped meanwhile
}

/// Log and trace file end together.
void Outputs::tell(const Troubles& troubles) {
  if (troubles.empty()) return;
  qvx::tell(troubles);
  errors.clear();
  const auto ended = [](const LogFile& file) {
    return file.state() == LogFile::State::ended || file.state() == LogFile::State::failed;
  };
  if (!ended(log) && !ended(trace)) return;
  log.end();
  trace.end();
}

bool Outputs::write_log(char* line, size_t length, bool kept) {
  if (!kept && writer_.runs()) return true;
  line[length] = '\n';
  const Message message({line, length + 1});
  if (writer_.push({line, length + 1})) return true;
  const auto taken = log_sink_.offer(message);
  if (taken == 0u) log_sink_.give_up(message);
  if (taken == 1u) log_sink_.report_lost();
  return taken.has_value();
}

std::optional<size_t> Outputs::LogSink::offer(const Messages& lines) try {
  if (const clsdlinefn function = outputs_.callbacks->log_line) {
    return give_each(function, lines, CLSD_OUTPUT_LOG | CLSD_OUTPUT_ALERT);
  }
  Troubles troubles;
  const auto taken = outputs_.log.write(lines, troubles);
  if (taken == 0u) outputs_.errors.add(OwnErrors::write_failed, "clsdfwrite1");
  outputs_.tell(troubles);
  return taken;
} catch (const std::bad_alloc&) {
  return 0;
}

void Outputs::LogSink::end_round(uint32_t refused) {
  lost_ += refused;
  report_lost();
}

void Outputs::LogSink::report_lost() {
  if (lost_ == 0) return;
  const uint32_t lost = take_lost();
  char warning[64];
  if (offer(Message(put_warning(warning, lost))) != 1u) lost_ += lost;
}

void Outputs::write_own_line(std::string_view text) try {
  Troubles troubles;
  std::string line = std::string(text) + "\n";
  const bool is_open = log.state() == LogFile::State::open;
  if (!is_open || log.write(Message(line), troubles).value_or(0) == 0) write_standard_error(line);
  tell(troubles);
} catch (const std::bad_alloc&) {
  write_standard_error(text);
}

bool Outputs::write_trace(std::string text) {
  const Message message(text);
  if (const clsdlinefn function = callbacks->trace_line) {
    return give_each(function, message, CLSD_OUTPUT_TRACE) == 1;
  }
  Troubles troubles;
  const auto taken = trace.write(message, troubles);
  tell(troubles);
  return taken == 1u;
}

void Outputs::write_alert(std::string_view text) {
  std::string line = std::string(text) + "\n";
  const Message message(line);
  if (writer_.push_alert(message)) return;
  if (alert_sink_.write(message) == 0) alert_sink_.give_up(message);
}

size_t Outputs::AlertSink::write(const Messages& alerts) try {
  if (const clsdlinefn function = outputs_.callbacks->alert_line) {
    return give_each(function, alerts, CLSD_OUTPUT_ALERT);
  }
  Troubles none;  // this file is never rotated
  return outputs_.alert.write(alerts, none).value_or(0);
} catch (const std::bad_alloc&) {
  return 0;
}

void Outputs::AlertSink::give_up(const Messages& alerts) { write_standard_error(alerts.text()); }

void Outputs::flush(uint32_t which, std::chrono::milliseconds limit) {
  constexpr uint32_t kLogOnly = 1, kTraceOnly = 2, kAlertOnly = 3, kAll = 4;
  if (which != kTraceOnly && !writer_.flush(limit)) return;
  if (which == kAll || which == kLogOnly) log.flush();
  if (which == kAll || which == kTraceOnly) trace.flush();
  if (which == kAll || which == kAlertOnly) alert.flush();
}

}  // namespace qvx

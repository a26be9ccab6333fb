#include "diag/outputs.h"

#include <cstdio>
#include <system_error>

#include "diag/alerts.h"
#include "diag/service.h"
#include "diag/standard_streams.h"
#include "diag/thread_role.h"

namespace qvx {
namespace {

/// Needs no memory: that may be why lines were lost.
std::span<char> put_warning(char (&out)[64], uint32_t lost) {
  const int length = std::snprintf(out, sizeof out, "WARNING: %u log messages dropped\n", lost);
  return {out, size_t(length)};
}

/// How long a caller waits for what the thread does for him with a file: he may give up the right to it next.
/// The disk may hang.
constexpr std::chrono::milliseconds kMoment(200);

constexpr FileKind kKinds[] = {FileKind::log, FileKind::trace, FileKind::alert};

constexpr uint32_t open_of(FileKind kind) { return 1u << int(kind); }
constexpr uint32_t mode_of(FileKind kind) { return 0x10u << int(kind); }
constexpr uint32_t flush_of(FileKind kind) { return 0x100u << int(kind); }

}  // namespace

void Outputs::begin(const clsdusrcbk* given, uint32_t flags) {
  shows_threads_ = !(flags & CLSD_INIT_NO_THREAD_ID);
  callbacks.begin_run(given);
  writer_.begin_run();
  lacks_writer_ = false;
  opens_slowly_ = false;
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
  if (!log.give_up().empty()) log_sink_.lose(1);
  log_sink_.report_lost();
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

LogFile::State Outputs::open_log() {
  return callbacks->log_line ? LogFile::State::open : open_in_thread(FileKind::log);
}
LogFile::State Outputs::open_trace() { return callbacks->trace_line ? LogFile::State::open : open(trace); }
LogFile::State Outputs::open_alerts() {
  return callbacks->alert_line ? LogFile::State::open : open_in_thread(FileKind::alert);
}

/// The thread opens its files itself, and the first one who logs waits a moment for that.
LogFile::State Outputs::open_in_thread(FileKind kind) {
  LogFile& file = file_of(kind);
  if (file.state() != LogFile::State::closed || thread_role != ThreadRole::user) return open(file);
  if (opens_slowly_) return LogFile::State::open;
  switch (writer_.wait_for(open_of(kind), Deadline::after(kMoment))) {
    case LineWriter::Outcome::no_thread:
      return open(file);
    case LineWriter::Outcome::done:
      if (kind == FileKind::log && file.state() == LogFile::State::closed) throw std::bad_alloc();
      return file.state();
    default:
      opens_slowly_ = true;
      return LogFile::State::open;
  }
}

LogFile::State Outputs::open(LogFile& file) {
  LogFile::State state = file.state();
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

bool Outputs::write_log(char* line, size_t length, uint32_t level, bool kept) {
  if (!kept && writer_.runs()) return true;
  line[length] = '\n';
  const Message message({line, length + 1});
  if (callbacks->log_line && writer_.push_from_inside(log_sink_, {line, length + 1})) return true;
  if (writer_.push({line, length + 1}, level)) return true;
  const auto taken = log_sink_.write(message);
  if (taken == 0u) log_sink_.give_up(message);
  if (taken == 1u) log_sink_.report_lost();
  return taken.has_value();
}

std::optional<size_t> Outputs::LogSink::write(const Messages& lines) try {
  if (const clsdlinefn function = outputs_.callbacks->log_line) {
    return give_each(function, lines, CLSD_OUTPUT_LOG);
  }
  outputs_.open(outputs_.log);
  Troubles troubles;
  const auto taken = outputs_.log.write(lines, troubles);
  if (taken == 0u) outputs_.errors.add(OwnErrors::write_failed, "clsdfwrite1");
  outputs_.tell(troubles);
  return taken;
} catch (const std::bad_alloc&) {
  return 0;
}

void Outputs::LogSink::report_lost() {
  if (lost_ == 0) return;
  const uint32_t lost = take_lost();
  char warning[64];
  if (write(Message(put_warning(warning, lost))) != 1u) lose(lost);
}

void Outputs::write_own_line(std::string_view text) try {
  std::string line = std::string(text) + "\n";
  const bool is_open = log.state() == LogFile::State::open;
  if ((is_open || log.state() == LogFile::State::closed) && writer_.push(line, 0)) return;
  Troubles troubles;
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
  if (callbacks->alert_line && writer_.push_from_inside(alert_sink_, line)) return;
  if (writer_.push_alert(message)) return;
  if (alert_sink_.write(message) != 1u) alert_sink_.give_up(message);
}

std::optional<size_t> Outputs::AlertSink::write(const Messages& alerts) try {
  if (const clsdlinefn function = outputs_.callbacks->alert_line) {
    return give_each(function, alerts, CLSD_OUTPUT_ALERT);
  }
  outputs_.open(outputs_.alert);
  Troubles none;  // this file is never rotated
  return outputs_.alert.write(alerts, none);
} catch (const std::bad_alloc&) {
  return 0;
}

void Outputs::AlertSink::give_up(const Messages& alerts) { write_standard_error(alerts.text()); }

LogFile& Outputs::file_of(FileKind kind) {
  return kind == FileKind::log ? log : kind == FileKind::alert ? alert : trace;
}

void Outputs::set_mode(FileKind kind, uint32_t mode) {
  file_of(kind).set_mode(mode);
  const uint32_t task = mode_of(kind);
  const LineWriter::Outcome outcome = writer_.wait_for(task, Deadline::after(kMoment));
  if (outcome == LineWriter::Outcome::done) return;
  if (!writer_.ask_for(task)) update_modes(task);
}

void Outputs::update_modes(uint32_t tasks) {
  for (const FileKind kind : kKinds) {
    const int error = tasks & mode_of(kind) ? file_of(kind).update_mode() : 0;
    if (error != 0 && kind == FileKind::log) tell_refused_rights(error);
  }
}

void Outputs::Tasks::begin_round(uint32_t tasks) try {
  for (const FileKind kind : kKinds) {
    if (tasks & open_of(kind)) outputs_.open(outputs_.file_of(kind));
  }
  outputs_.opens_slowly_ = false;
  outputs_.update_modes(tasks);
} catch (const std::bad_alloc&) {  // lines for a file that isn't open have it opened again
}

void Outputs::Tasks::end_round(uint32_t tasks, uint32_t refused) try {
  outputs_.log_sink_.lose(refused);
  outputs_.log_sink_.report_lost();
  outputs_.flush_files(tasks, Deadline::never());
} catch (const std::bad_alloc&) {  // what is unfinished is written later
}

void Outputs::flush_files(uint32_t tasks, const Deadline& deadline) {
  for (const FileKind kind : kKinds) {
    if (tasks & flush_of(kind)) file_of(kind).flush(deadline);
  }
}

void Outputs::flush(uint32_t which, std::chrono::milliseconds limit) {
  constexpr uint32_t kAll = std::size(kKinds) + 1;
  if (which == 0 || which > kAll) return;
  uint32_t tasks = 0;
  for (const FileKind kind : kKinds) tasks |= flush_of(kind);
  if (which != kAll) tasks = flush_of(kKinds[which - 1]);
  const Deadline deadline = Deadline::after(limit);
  if (writer_.wait_for(tasks, deadline) == LineWriter::Outcome::no_thread) flush_files(tasks, deadline);
}

void Outputs::write_last_lines(const Deadline& deadline) {
  writer_.wait_for(flush_of(FileKind::alert) | flush_of(FileKind::log), deadline);
}

}  // namespace qvx

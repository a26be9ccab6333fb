#include "diag/outputs.h"

#include <algorithm>
#include <cstring>
#include <system_error>

#include "diag/alerts.h"
#include "diag/service.h"
#include "diag/standard_streams.h"
#include "platform/text.h"

namespace qvx {
namespace {

static_assert(offsetof(clsdusrcbk, files) == 56 && offsetof(clsdusrcbk, callback_mode) == 160);

bool same(const clsdusrcbk& a, const clsdusrcbk& b) {
  return std::memcmp(&a, &b, offsetof(clsdusrcbk, callback_mode) + sizeof a.callback_mode) == 0;
}

bool usable(const clsdfilefns& files) { return files.open && files.close && files.write; }

/// Gives whole lines to a function of the caller, which ends the last one itself.
bool call(clsdlinefn callback, std::span<char> lines) {
  lines.back() = '\0';
  const int32_t result = callback("%s\n", lines.data());
  lines.back() = '\n';
  return result >= 0;
}

}  // namespace

Outputs::Outputs(Service& service) : service_(service) { set_callbacks({}); }

void Outputs::begin_thread() { service_.adopt_thread(); }

void Outputs::begin(const clsdusrcbk* callbacks, uint32_t flags) {
  shows_threads_ = !(flags & CLSD_INIT_NO_THREAD_ID);
  set_callbacks(callbacks ? *callbacks : clsdusrcbk{});
  caller_files_ = nullptr;
  caller_files_started_ = false;
  lacks_writer_ = false;
  lost_lines_ = 0;
  errors.clear();
}

void Outputs::set_callbacks(const clsdusrcbk& callbacks) {
  auto kept = std::find_if(kept_callbacks_.begin(), kept_callbacks_.end(),
                           [&](const clsdusrcbk& old) { return same(old, callbacks); });
  if (kept == kept_callbacks_.end()) kept = kept_callbacks_.insert(kept, callbacks);
  callbacks_.store(&*kept, std::memory_order_release);
}

void Outputs::add_callbacks(const clsdusrcbk& more) {
  clsdusrcbk merged = callbacks();
  const auto add = [](auto& present, auto added) {
    if (!present) present = added;
  };
  add(merged.caller_values[0], more.caller_values[0]);
  add(merged.caller_values[1], more.caller_values[1]);
  add(merged.alert_line, more.alert_line);
  add(merged.log_line, more.log_line);
  add(merged.binary_trace, more.binary_trace);
  add(merged.flush, more.flush);
  add(merged.trace_line, more.trace_line);
  if (!usable(merged.files)) merged.files = more.files;
  merged.callback_mode = more.callback_mode;
  set_callbacks(merged);
}

void Outputs::start_caller_files() {
  const clsdfilefns& files = callbacks().files;
  if (usable(files) && files.init) caller_files_ = files.init(files.init_argument);
  caller_files_started_ = true;
}

/// The caller's file functions can be used only after the settings are made.
bool Outputs::files_are_ready() const { return !usable(callbacks().files) || caller_files_started_; }

CallerFunctions Outputs::caller_functions() const {
  const clsdfilefns& files = callbacks().files;
  return usable(files) ? CallerFunctions{&files, caller_files_} : CallerFunctions{};
}

void Outputs::start_writer(uint32_t limit) {
  try {
    writer_.start(limit);
    lacks_writer_ = false;
  } catch (const std::exception&) {
    lacks_writer_ = true;
  }
}

void Outputs::close() {
  report_lost_lines(0);
  log.close();
  trace.close();
  alert.close();
  const clsdfilefns& files = callbacks().files;
  if (usable(files) && files.term) files.term(caller_files_);
}

bool Outputs::lacks_callback(uint32_t output) const {
  const clsdusrcbk& callbacks = this->callbacks();
  if (!(callbacks.callback_mode & output)) return false;
  if (output == CLSD_OUTPUT_LOG) return !callbacks.log_line;
  return output == CLSD_OUTPUT_ALERT ? !callbacks.alert_line : !callbacks.binary_trace;
}

uint32_t Outputs::missing() const {
  uint32_t result = lacks_writer_ ? CLSD_STATUS_NO_THREAD : 0;
  const auto look = [&](uint32_t output, const LogFile& file, uint32_t status) {
    if (lacks_callback(output) && file.state() == LogFile::State::none) result |= status;
  };
  look(CLSD_OUTPUT_ALERT, alert, CLSD_STATUS_NO_ALERT);
  look(CLSD_OUTPUT_LOG, log, CLSD_STATUS_NO_LOG);
  look(CLSD_OUTPUT_TRACE, trace, CLSD_STATUS_NO_TRACE);
  return result;
}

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

int32_t Outputs::open_log() {
  LogFile::State state = log.state();
  if (callbacks().log_line || state == LogFile::State::open) return 0;
  if (state == LogFile::State::none) return -2;
  if (!files_are_ready()) return -4;
  Troubles troubles;
  state = log.open(caller_functions(), troubles);
  tell(troubles);
  if (state == LogFile::State::none) return -4;
  return state == LogFile::State::failed ? -8 : 0;
}

int32_t Outputs::write_log(char* line, size_t length, bool kept) {
  if (!kept && writer_.runs()) return 0;
  line[length] = '\n';
  const std::span<char> whole(line, length + 1);
  if (writer_.push({whole.data(), whole.size()})) return 0;
  const ssize_t written = write_now(whole);
  if (written < 0) return -4;
  if (written == 0) {
    ++lost_lines_;
  } else {
    report_lost_lines(0);
  }
  return 0;
}

/// Returns how many bytes were taken, or -1 when the log is not open.
ssize_t Outputs::write_now(std::span<char> lines) try {
  if (const clsdlinefn callback = callbacks().log_line)
    return call(callback, lines) ? ssize_t(lines.size()) : 0;
  Troubles troubles;
  const ssize_t taken = log.write({lines.data(), lines.size()}, troubles);
  if (taken == 0) errors.add(OwnErrors::write_failed, "clsdfwrite1");
  tell(troubles);
  return taken;
} catch (const std::bad_alloc&) {
  return 0;
}

void Outputs::report_lost_lines(uint32_t count) {
  if (lost_lines_ != 0) count += lost_lines_.exchange(0);
  if (count == 0) return;
  char warning[64];
  const int length = std::snprintf(warning, sizeof warning, "WARNING: %u log messages dropped\n", count);
  const ssize_t written = write_now({warning, size_t(length)});
  if (written == 0) lost_lines_ += count;
  if (written < 0) write_standard_error({warning, size_t(length)});  // the log was closed meanwhile
}

void Outputs::write_own_line(std::string_view text) try {
  Troubles troubles;
  const std::string line = std::string(text) + "\n";
  if (log.state() != LogFile::State::open || log.write(line, troubles) <= 0) write_standard_error(line);
  tell(troubles);
} catch (const std::bad_alloc&) {
  write_standard_error(text);
}

bool Outputs::open_trace() {
  if (callbacks().trace_line) return true;
  if (!files_are_ready()) return false;
  Troubles troubles;
  const LogFile::State state = trace.open(caller_functions(), troubles);
  tell(troubles);
  return state == LogFile::State::open;
}

bool Outputs::write_trace(std::string text) {
  if (const clsdlinefn callback = callbacks().trace_line) return call(callback, text);
  Troubles troubles;
  const ssize_t taken = trace.write(text, troubles);
  tell(troubles);
  return taken == ssize_t(text.size());
}

int32_t Outputs::alerts_have_place() {
  if (lacks_callback(CLSD_OUTPUT_ALERT)) return -4;
  if (callbacks().alert_line || alert.state() == LogFile::State::open) return 1;
  if (alert.state() == LogFile::State::none || !files_are_ready()) return 0;
  Troubles troubles;
  const LogFile::State state = alert.open(caller_functions(), troubles);
  tell_on_standard_error(troubles);
  return state == LogFile::State::open ? 1 : 0;
}

void Outputs::take_alert(std::string_view alert) {
  std::string text(alert);
  text += '\n';
  if (!writer_.push_alert(text) && !write_alert(text)) give_up_alert(text);
}

bool Outputs::write_alert(std::string& alert) try {
  if (const clsdlinefn callback = callbacks().alert_line) return call(callback, alert);
  Troubles troubles;
  alert.erase(0, size_t(std::max<ssize_t>(this->alert.write(alert, troubles), 0)));
  return alert.empty();
} catch (const std::bad_alloc&) {
  return false;
}

void Outputs::give_up_alert(const std::string& alert) { write_standard_error(alert); }

void Outputs::flush(uint32_t which, std::chrono::milliseconds limit) {
  constexpr uint32_t kLogOnly = 1, kTraceOnly = 2, kAlertOnly = 3, kAll = 4;
  if (which != kTraceOnly && !writer_.flush(limit)) return;
  if (which == kAll || which == kLogOnly) log.flush();
  if (which == kAll || which == kTraceOnly) trace.flush();
  if (which == kAll || which == kAlertOnly) alert.flush();
}

}  // namespace qvx

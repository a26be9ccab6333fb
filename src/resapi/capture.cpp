#include "resapi/capture.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <system_error>

#include "platform/environment.h"
#include "platform/thread.h"
#include "resapi/context.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorelcap";

/// The context's settings, changed for good by the letters of its format.
CaptureSettings& settings_of(const clsvorel_ctx* context) {
  CaptureSettings& settings = find(context)->capture;
  for (const char letter : settings.format) {
    if (letter == 's') settings.strip = true;
    if (letter == 'q') settings.suppress = true;
    if (letter == 'v') settings.suppress = false;
  }
  return settings;
}

/// A folder that the daemon finds too, wherever it runs.
std::string folder() {
  const auto chosen = env("TMPDIR");
  return chosen && chosen->starts_with('/') ? *chosen : "/tmp";
}

/// Waits for a second, or until the stop. Says whether it has come.
bool pause(const std::stop_token& stop) {
  std::mutex mutex;
  std::condition_variable_any stopped;
  std::unique_lock lock(mutex);
  stopped.wait_for(lock, stop, std::chrono::seconds(1), [] { return false; });
  return stop.stop_requested();
}

/// Where a line goes on after its second ':'; its end when it has none.
size_t after_second_colon(const std::string& line) {
  const size_t first = line.find(':');
  const size_t second = first == line.npos ? line.npos : line.find(':', first + 1);
  return second == line.npos ? line.size() : second + 1;
}

}  // namespace

clsvorel_channel::clsvorel_channel(clsvorel_ctx* context, const Display& display, Disposition to)
    : context_(context), display_(display), to_(to) {
  const CaptureSettings& settings = settings_of(context);
  is_suppressed_ = settings.suppress;
  strips_ = settings.strip;
}

uint32_t clsvorel_channel::clsvorelcapStart(std::string_view prefix, std::string_view suffix, bool threaded) {
  VOREL_TRACE(context_, 3, "Entering clsvorelcapStart");
  if (is_suppressed_) return CLSVOREL_OK;
  file_name_ = folder().append("/").append(prefix).append("XXXXXX.").append(suffix);
  file_.reset(::mkostemps(file_name_.data(), int(suffix.size() + 1), O_CLOEXEC));
  if (!file_) {
    VOREL_TRACE(context_, 1, "clsvorelcapStart invalid fileno");
    return CLSVOREL_FAILED;
  }
  ::fchmod(file_.get(), 0640);
  is_followed_ = threaded;
  if (!threaded) return CLSVOREL_OK;
  try {
    const NoSignals no_signals;
    reader_ = std::jthread([this](const std::stop_token& stop) { clsvorelcapRun(stop); });
  } catch (const std::system_error&) {
    VOREL_TRACE(context_, 1, "clsvorelcapStart thread creation failed");
    return CLSVOREL_FAILED;
  }
  return CLSVOREL_OK;
}

void clsvorel_channel::clsvorelcapStop() {
  VOREL_TRACE(context_, 3, "Entering clsvorelcapStop");
  if (!file_) return;
  if (reader_.joinable()) {
    clsvorelDebugMsg(context_, "joining with thread for %s\n", file_name_.c_str());
    reader_.request_stop();
    reader_.join();
  }
  if (is_followed_) ::unlink(file_name_.c_str());
  file_.reset();
}

void clsvorel_channel::clsvorelcapRun(const std::stop_token& stop) {
  VOREL_TRACE(context_, 3, "Entering clsvorelcapRun");
  try {
    for (bool is_last = false; !is_last;) {
      is_last = pause(stop);
      read_new_lines();
    }
    if (!line_.empty()) hand_over_line();
  } catch (const std::bad_alloc&) {
    VOREL_TRACE(context_, 1, "clsvorelcapRun no memory for a line of %s", file_name_.c_str());
  }
  VOREL_TRACE(context_, 3, "clsvorelcapRun Thread exiting for %s", file_name_.c_str());
}

void clsvorel_channel::read_new_lines() {
  char bytes[8192];
  for (;;) {
    const ssize_t count = ::read(file_.get(), bytes, sizeof bytes);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return;
    std::string_view rest(bytes, size_t(count));
    for (size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
      line_.append(rest.substr(0, end));
      hand_over_line();
    }
    line_.append(rest);
  }
}

void clsvorel_channel::hand_over_line() {
  const size_t start = strips_ ? after_second_colon(line_) : 0;
  const char* const text = line_.c_str() + start;
  if (to_ == Disposition::context_callback) clsvorelMsgPrintf(context_, "%s\n", text);
  if (to_ == Disposition::display && display_.text) {
    display_.text(display_.argument, text, line_.size() - start);
  }
  line_.clear();
}

}  // namespace qvx::resapi

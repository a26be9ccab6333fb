/*
 * Serves a context between its start and its end: it hands out memory through the caller's
 * callbacks, measures waits, and writes traces and alerts. Formatted lines go through vtrace to
 * the caller's tracef, while long texts are handed on in pieces. An alert is first traced at level
 * 0 and then goes either to stderr or to raise_alert. The stop sign that stop() gives is what
 * wait() listens for.
 */
#include "profile/core/context.h"

#include <cstdarg>
#include <cstring>

#include "base/message_format.h"
#include "base/message_table.h"
#include "diag/alerts.h"
#include "diag/tracer.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clsd.h"
#include "qvx/clskiveo_profile.h"
#include "qvx/clsu_debug.h"
#include "xml/pieces.h"

namespace qvx::profile {

Time time_source{tick_ms, [](uint32_t milliseconds) { return milliseconds; }};

// The sign comes first, so that a thread sleeping in wait() is woken before the watcher is joined;
// a join ahead of it could last as long as that wait.
void Context::stop() {
  stop_.give();
  calls.end();
  registry_watcher_.join();
}

bool Context::wait(uint32_t milliseconds) const {
  const std::chrono::milliseconds length(time_source.length(milliseconds));
  return !stop_.await(Deadline::after(length));
}

void* Context::allocate(uint64_t size, const char* function) const {
  void* const memory = callbacks.allocf(callbacks.memctx, size);
  clsuassertmsg(memory != nullptr, "%s: failed to allocate %u bytes.", function, unsigned(size));
  if (wants(6)) trace(function, 6, "alloc %p size=%u", memory, unsigned(size));
  return memory;
}

void Context::release(void* memory) const {
  if (wants(6)) trace("clskiveoFree", 6, "free  %p", memory);
  callbacks.freef(callbacks.memctx, memory);
}

char* Context::copy(std::string_view text) const {
  const auto memory = static_cast<char*>(allocate(text.size() + 1));
  put(memory, text.size() + 1, text);
  return memory;
}

uint32_t Context::component_level() const { return log_level_of(component); }

void Context::trace(const char* function, uint32_t level, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  vtrace(function, level, format, arguments);
  va_end(arguments);
}

// Doesn't check the level itself. The finished line is an argument of "%s", so percent signs in it
// aren't read as a format again.
void Context::vtrace(const char* function, uint32_t level, const char* format, va_list arguments) const {
  constexpr size_t kLongestLine = 10239;
  if (!callbacks.tracef) return;
  try {
    std::string line = function ? std::string(function) + ": " : std::string();
    line += vformat(format, arguments);
    if (line.size() > kLongestLine) line.resize(kLongestLine);
    callbacks.tracef(callbacks.tracectx, component, level, "%s", line.c_str());
  } catch (const std::bad_alloc&) {  // the line is lost
  }
}

void Context::trace_text(const char* function, uint32_t level, std::string_view text) const {
  constexpr size_t kPiece = 90;
  if (wants(level)) trace_in_pieces({&callbacks, component, level}, function, text, kPiece);
}

void Context::trace_cached(const char* function, uint32_t level, std::string_view text) const {
  if (wants(level) && text.find(CLSKIVEO_PROFILE_URI) != text.npos) trace_text(function, level, text);
}

// With CLSKIVEO_NO_ALERTS and without `always` not even the trace line appears. The message table
// must contain `number`, as its row is read at once.
void Context::alert(int number, std::initializer_list<const char*> given, bool always) const try {
  if (flags & CLSKIVEO_NO_ALERTS && !always) return;
  const std::vector<std::string> texts(given.begin(), given.end());
  std::string text;
  append_message_of_texts(text, find_messages("VOREL", "VOREL")->find(number)->text,
                          std::vector<MessageArgument>(texts.begin(), texts.end()));
  trace(nullptr, 0, "%s", text.c_str());
  if (flags & CLSKIVEO_STDERR) {
    clsdserr("%s\n", text.c_str());
  } else {
    raise_alert(number, texts);
  }
} catch (const std::bad_alloc&) {  // the alert is lost
}

}  // namespace qvx::profile

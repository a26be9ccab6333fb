/*
 * Turns a trace call into one line of text and sends it out. The public functions format the
 * message into a fixed buffer and hand it to write, which drops lines of components that are off,
 * builds the prefix, limits repeated lines that a stranger causes, and picks the way out: a
 * writer, the screen or the component's log. No level is checked on this path; the macros in the
 * header do that before they call.
 */
#include "zelk/core/trace.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "osd/error.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "platform/thread_id.h"
#include "qvx/clsd.h"
#include "qvx/zelk_codes.h"
#include "zelk/core/settings.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMostText = 1024;  ///< of a line, with its zero byte

/// Builds a text in place, cut where it must be: traces need no memory of their own.
class Line {
 public:
  QVX_PRINTF(2, 3) Line& add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    addv(format, arguments);
    va_end(arguments);
    return *this;
  }
  QVX_PRINTF(2, 0) void addv(const char* format, va_list arguments) {
    const int length = std::vsnprintf(text_ + used_, sizeof text_ - used_, format, arguments);
    // vsnprintf returns the length that the whole text would have had, so it is bounded to stay on
    // the last zero byte: 1500 characters into an empty line leave used_ at 1023, and later
    // additions write nothing but that zero byte. A negative result adds nothing.
    used_ = std::min(used_ + size_t(std::max(length, 0)), sizeof text_ - 1);
  }
  const char* text() const { return text_; }
  bool is_empty() const { return used_ == 0; }

 private:
  char text_[kMostText] = "";
  size_t used_ = 0;
};

const char* base_name(const char* file) {
  const char* const slash = std::strrchr(file, '/');
  return slash ? slash + 1 : file;
}

const char* tag(int32_t level) {
  constexpr const char* kTags[] = {" INFO", "ERROR", " WARN", "LIGHT", " MED ", "HEAVY", "TRACE"};
  return level >= 0 && level < 7 ? kTags[level] : "DEFLT";
}

/// "[level] [file : line] function [caller : file : line]: "
Line prefix(const Work& work, int32_t level, const Site& site) {
  Line line;
  if (work.library->wants_topic(kShowLevels)) line.add("[%s] ", tag(level));
  if (work.library->wants_topic(kShowSites) && site.file)
    line.add("[%25s : %-6u]", base_name(site.file), site.line);
  // Without a function the caller is left out too, which keeps dump lines free of places.
  if (!site.func) return line;
  if (!line.is_empty()) line.add(" ");
  line.add("%.*s", int(std::strcspn(site.func, "<")), site.func);  // of a template, only the name
  const Site& caller = work.caller;
  if (caller.file && *caller.file) {
    // Gives "[open : api.cpp : 12]", or "[api.cpp : 12]" when the caller's function is missing.
    line.add(" [%s%s%s : %u]", caller.func ? caller.func : "", caller.func ? " : " : "",
             base_name(caller.file), caller.line);
  }
  line.add(": ");
  return line;
}

/// Whoever can connect can cause lines without end, and the log is shared. Of each kind there are some whole
/// ones in a minute, which is enough for any fault. Who has more traced than usual gets all of them.
bool has_room(const Work& work, uint32_t field, const Site& site, const char* kind, const Line& head,
              const char* message) try {
  constexpr uint32_t kMostInAMinute = 5;
  Complaints& complaints = work.library->output().complaints;
  complaints.write_due();
  // Settings() holds the built-in trace level 2, not the configured one, so a field that is wanted
  // at level 3 has no limit.
  if (!work.stranger || work.library->wants(field, Settings().trace_level + 1)) return true;
  return complaints.leave_room(*work.stranger, std::string(head.text()) + message,
                               {kind, site.file, site.line}, kMostInAMinute);
} catch (const std::bad_alloc&) {
  // Without memory for the count, the line is let through rather than lost.
  return true;
}

/// `kind`: the format of lines that can be too many.
void write(const Work& work, uint32_t field, int32_t level, const Site& site, const char* kind,
           const char* message) {
  const TraceOutput& output = work.library->output();
  // The top six bits of the field choose the component: 0x08000000 gives entry 2. A null entry
  // keeps the line from the screen as well.
  if (!output.components[field >> 26]) return;
  const Line head = prefix(work, level, site);
  if (kind && !has_room(work, field, site, kind, head, message)) return;
  const bool is_for_screen =
      work.library->trace_level() == INT32_MAX || work.library->field_mask() & kToStandardOutput;
  // A writer takes the line even when it is meant for the screen.
  if (output.writer || !is_for_screen) return output.write(field, level, head.text(), message);
  const DateStamp now = local_now();
  std::printf("%04d-%02d-%02d %02d:%02d:%02d.%03d [%d] %s%s\n", now.year, now.month, now.day, now.hour,
              now.minute, now.second, now.millisecond, thread_id(), head.text(), message);
}

}  // namespace

// Head and message are passed as arguments of a fixed format, so a percent sign in them isn't read
// as a format.
void TraceOutput::write(uint32_t field, int32_t level, const char* head, const char* message) const {
  clsdcid* const component = components[field >> 26];
  if (!component) return;
  if (writer) {
    writer(writer_context, component, uint32_t(level), "%s%s", head, message);
  } else {
    clsdprintft(component, 0, " %s%s", head, message);
  }
}

void trace(const Work& work, uint32_t field, int32_t level, const Site& site, const char* format, ...) {
  Line message;
  va_list arguments;
  va_start(arguments, format);
  message.addv(format, arguments);
  va_end(arguments);
  // The format serves as the kind, so lines from one place that differ just in their values count
  // together.
  write(work, field, level, site, format, message.text());
}

void trace_code(const Work& work, uint32_t field, int32_t level, const Site& site, uint32_t code,
                const char* format, ...) {
  Line message;
  va_list arguments;
  va_start(arguments, format);
  message.addv(format, arguments);
  va_end(arguments);
  // Goes behind the message in the same buffer, so a message that fills it leaves no room for the
  // code.
  if (code != zelkretUnknown) message.add(", ret %s (%u)", zelkretTranslate(code), code);
  write(work, field, level, site, format, message.text());
}

void trace_os_error(const Work& work, uint32_t field, int32_t level, const Site& site, int error,
                    const char* step, const char* info) {
  // Null for a number without a name, which then shows as empty brackets.
  const char* const name = ::strerrorname_np(error);
  Work own = work;
  own.caller = {};  // the line above names it
  trace(own, field, level, site, "slos op  :  %s", site.func);
  trace(own, field, level, site, "slos dep :  %s (%s)", system_message(uint32_t(error)), name ? name : "");
  trace(own, field, level, site, "slos loc :  %s", step);
  trace(own, field, level, site, "slos info:  %s", info);
}

void dump_line(const Work& work, const char* format, ...) {
  Line message;
  va_list arguments;
  va_start(arguments, format);
  message.addv(format, arguments);
  va_end(arguments);
  // Without a kind, has_room isn't asked, so dump lines aren't held back for a stranger.
  write(work, kFieldLibrary, 0, Site(), nullptr, message.text());
}

}  // namespace qvx::zelk

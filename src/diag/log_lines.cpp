#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "diag/line_prefix.h"
#include "diag/service.h"
#include "diag/thread_role.h"
#include "diag/tracer.h"
#include "platform/text.h"
#include "qvx/clsd.h"

namespace qvx {
namespace {

constexpr size_t kLongestLine = 1023;
constexpr size_t kLongestName = 512;  // of a description in a line's beginning

enum class Stamp { always, when_buffered };
enum class Name { component, description };

char* put_name(char* out, const clsdcid& component, Name name) {
  *out++ = '[';
  const char* description = name == Name::description ? load(component.description) : nullptr;
  const std::string_view text =
      std::string_view(description ? description : component.name).substr(0, kLongestName);
  if (!description) out = std::fill_n(out, sizeof component.name - 1 - text.size(), ' ');
  out = std::copy(text.begin(), text.end(), out);
  *out++ = ']';
  return out;
}

/// The component when it may write at this level; otherwise `refusal` is set.
clsdcid* writer_of_line(const Components& components, clsdcid* component, uint32_t level, int32_t& refusal) {
  if (!component) component = components.standard();
  if (component == components.all() || !is_component(component)) {
    refusal = -1;
  } else if (!(load(component->flags) & CLSD_COMPONENT_LOG)) {
    refusal = -2;
  } else if (level > load(component->buffer_level)) {
    refusal = -11;
  } else {
    return component;
  }
  return nullptr;
}

constexpr int32_t kClosed = -4;

/// What a log call returns when the log cannot take its line; else 0.
int32_t refusal_by(LogFile::State state) {
  switch (state) {
    case LogFile::State::none:
      return -2;
    case LogFile::State::closed:
      return kClosed;
    case LogFile::State::failed:
      return -8;
    default:
      return 0;
  }
}

/// Where a text that doesn't fit into `room` bytes is parted: before a space in the last 80 bytes, if there
/// is one.
size_t end_of_part(std::string_view text, size_t room) {
  const size_t space = text.rfind(' ', room);
  return space != text.npos && space > 0 && space + 80 > room ? space : room;
}

/// A line that grows behind its beginning: date stamp, name and thread.
class Line {
 public:
  Line(Outputs& outputs, const clsdcid& component, uint32_t level, bool stamped, Name name)
      : outputs_(outputs), level_(level), kept_(level <= load(component.log_level)) {
    if (stamped) text_ = put_stamp(text_);
    text_ = put_name(text_, component, name);
    if (outputs.shows_threads()) text_ = put_thread(text_);
  }

  char* text() { return text_; }
  size_t room() const { return kLongestLine - size_t(text_ - line_); }

  /// Writes the line with a text of `length` bytes. Returns the length of the whole, or a refusal.
  int32_t write(size_t length) {
    const size_t whole = size_t(text_ - line_) + length;
    return outputs_.write_log(line_, whole, level_, kept_) ? int32_t(whole) : kClosed;
  }

  /// Writes a text that is too long for one line as several with the same beginning. Returns its length.
  int32_t write_parts(std::string_view text) {
    const auto length = int32_t(text.size());
    while (!text.empty()) {
      const size_t part = text.size() <= room() ? text.size() : end_of_part(text, room());
      std::copy_n(text.data(), part, text_);
      if (const int32_t result = write(part); result < 0) return result;
      text.remove_prefix(part);
    }
    return length;
  }

 private:
  Outputs& outputs_;
  const uint32_t level_;
  const bool kept_;
  char line_[kLongestLine + 1];
  char* text_ = line_;
};

/// Says in a line of its own that a text could not be formatted.
int32_t warn_of_long_text(Outputs& outputs, uint32_t level, bool kept, bool stamped, int length) {
  outputs.errors.add(OwnErrors::text_too_long, "clsdprft");
  char line[kLongestLine + 1];
  char* const text = stamped ? put_stamp(line) : line;
  const std::string warning =
      stamped ? format("WARNING:TS log message too long,len=%d max=%zu", length, kLongestLine)
              : format("WARNING:log message too long, len=%d max=%zu", length, kLongestLine);
  outputs.write_log(line, size_t(std::copy(warning.begin(), warning.end(), text) - line), level, kept);
  return kLongestLine;
}

QVX_PRINTF(2, 0) bool format_whole(std::string& text, const char* format, va_list arguments) try {
  text = vformat(format, arguments);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

QVX_PRINTF(5, 0)
int32_t write_line(clsdcid* component, uint32_t level, Stamp stamp, Name name, const char* format,
                   va_list arguments) try {
  Service* const service = Service::running();
  if (!service || service->outputs().lack(CLSD_OUTPUT_LOG) || refusing_outputs & CLSD_OUTPUT_LOG) return -4;
  int32_t refusal = 0;
  component = writer_of_line(service->components, component, level, refusal);
  if (!component) return refusal;
  Outputs& outputs = service->outputs();
  if ((refusal = refusal_by(outputs.open_log()))) return refusal;

  const uint32_t log_level = load(component->log_level);
  const bool stamped = stamp == Stamp::always || log_level < load(component->buffer_level);
  Line line(outputs, *component, level, stamped, name);
  va_list again;
  va_copy(again, arguments);
  const int length = std::vsnprintf(line.text(), line.room() + 1, format, arguments);
  int32_t result = 0;
  std::string whole;
  if (length >= 0 && size_t(length) <= line.room()) {
    result = line.write(size_t(length));
  } else if (length >= 0 && format_whole(whole, format, again)) {
    result = line.write_parts(whole);
  } else {
    line.write(::strnlen(line.text(), line.room()));
    result = warn_of_long_text(outputs, level, level <= log_level, stamped, length);
  }
  va_end(again);
  return result;
} catch (const std::bad_alloc&) {
  return -8;
}

}  // namespace

void trace(clsdcid* component, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  write_line(component, level, Stamp::always, Name::component, format, arguments);
  va_end(arguments);
}

void trace(const Tracer& tracer, uint32_t level, const char* format, ...) try {
  va_list arguments;
  va_start(arguments, format);
  std::string text;
  const bool is_formatted = format_whole(text, format, arguments);
  va_end(arguments);
  if (!is_formatted) return;
  if (tracer.writer) return tracer.writer(tracer.context, level, text.c_str());
  if (text.ends_with('\n')) text.pop_back();  // the service ends its lines itself
  trace(static_cast<clsdcid*>(tracer.context), level, "%s", text.c_str());
} catch (const std::bad_alloc&) {  // the line is lost
}

}  // namespace qvx

using namespace qvx;

int32_t clsdprft(clsdcid* component, uint32_t level, const char* format, va_list arguments) {
  return write_line(component, level, Stamp::always, Name::component, format, arguments);
}

// The variadic calls differ in the component, the level and the beginning of the line only.
#define WRITE_LINE(component, level, stamp, name)                                      \
  va_list arguments;                                                                   \
  va_start(arguments, format);                                                         \
  const int32_t result = write_line(component, level, stamp, name, format, arguments); \
  va_end(arguments);                                                                   \
  return result

int32_t clsdprintft(clsdcid* component, uint32_t level, const char* format, ...) {
  WRITE_LINE(component, level, Stamp::always, Name::component);
}
int32_t clsdprintf(clsdcid* component, uint32_t level, const char* format, ...) {
  WRITE_LINE(component, level, Stamp::when_buffered, Name::component);
}
int32_t clsdprintft_cdesc(clsdcid* component, uint32_t level, const char* format, ...) {
  WRITE_LINE(component, level, Stamp::always, Name::description);
}
int32_t clsdprintf_cdesc(clsdcid* component, uint32_t level, const char* format, ...) {
  WRITE_LINE(component, level, Stamp::when_buffered, Name::description);
}
int32_t clsdwftlv(uint32_t level, const char* format, ...) {
  WRITE_LINE(nullptr, level, Stamp::always, Name::component);
}
int32_t clsdwflv(uint32_t level, const char* format, ...) {
  WRITE_LINE(nullptr, level, Stamp::when_buffered, Name::component);
}
int32_t clsdwrft(const char* format, ...) { WRITE_LINE(nullptr, 0, Stamp::always, Name::component); }
int32_t clsdwrf(const char* format, ...) { WRITE_LINE(nullptr, 0, Stamp::when_buffered, Name::component); }

void clsdfflush_to(uint32_t which, uint32_t limit) {
  if (Service* const service = Service::running())
    service->outputs().flush(which, std::chrono::milliseconds(limit));
}
void clsdfflush(uint32_t which) { clsdfflush_to(which, 5000); }

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "diag/line_prefix.h"
#include "diag/service.h"
#include "diag/tracer.h"
#include "platform/text.h"
#include "qvx/clsd.h"

namespace qvx {
namespace {

constexpr size_t longest_line = 1023;
constexpr size_t longest_name = 512;  // of a description in a line's beginning

enum class Stamp { always, when_buffered };
enum class Name { component, description };

char* put_name(char* out, const clsdcid& component, Name name) {
  *out++ = '[';
  const char* description = name == Name::description ? load(component.description) : nullptr;
  const std::string_view text =
      std::string_view(description ? description : component.name).substr(0, longest_name);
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

/// Where a text that doesn't fit into `room` bytes is parted: before a space in the last 80 bytes, if there
/// is one.
size_t end_of_part(std::string_view text, size_t room) {
  const size_t space = text.rfind(' ', room);
  return space != text.npos && space > 0 && space + 80 > room ? space : room;
}

/// Writes a text that is too long for one line as several with the same beginning, which stands in `line`.
void write_parts(Outputs& outputs, char* line, char* after_prefix, std::string_view text) {
  const size_t room = longest_line - size_t(after_prefix - line);
  while (!text.empty()) {
    const size_t length = text.size() <= room ? text.size() : end_of_part(text, room);
    std::copy_n(text.data(), length, after_prefix);
    outputs.write_log(line, size_t(after_prefix + length - line));
    text.remove_prefix(length);
  }
}

int32_t write_line(clsdcid* component, uint32_t level, Stamp stamp, Name name, const char* format,
                   va_list arguments) {
  Service* const service = Service::running();
  if (!service) return -4;
  int32_t refusal = 0;
  component = writer_of_line(service->components, component, level, refusal);
  if (!component) return refusal;
  Outputs& outputs = service->outputs;
  if ((refusal = outputs.refuses_log())) return refusal;

  char line[longest_line + 1];
  char* text = line;
  if (stamp == Stamp::always || load(component->log_level) < load(component->buffer_level))
    text = put_stamp(text);
  text = put_name(text, *component, name);
  if (outputs.shows_threads()) text = put_thread(text);

  const size_t room = longest_line - size_t(text - line);
  va_list again;
  va_copy(again, arguments);
  const int length = std::vsnprintf(text, room + 1, format, arguments);
  if (length >= 0 && size_t(length) <= room) {
    outputs.write_log(line, size_t(text + length - line));
  } else {
    write_parts(outputs, line, text, vformat(format, again));
  }
  va_end(again);
  return size_t(length) <= room ? int32_t(text + length - line) : length;
}

}  // namespace

void trace(clsdcid* component, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  write_line(component, level, Stamp::always, Name::component, format, arguments);
  va_end(arguments);
}

void trace(const Tracer& tracer, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  if (tracer.writer) {
    tracer.writer(tracer.context, level, vformat(format, arguments).c_str());
  } else {
    write_line(static_cast<clsdcid*>(tracer.context), level, Stamp::always, Name::component, format,
               arguments);
  }
  va_end(arguments);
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

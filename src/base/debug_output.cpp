/*
 * Writes diagnostics for people to read: time-stamped trace lines, hex dumps, error details and
 * the message of a failed assertion, which then ends the process. A hex dump goes out line by line
 * through a writer with a printf-like signature, and clsuslztrace is the writer when the caller
 * names none. Stamped lines, dump lines and assertion messages are built in fixed buffers on the
 * stack.
 */
#include <cstdarg>
#include <cstdio>

#include "base/assertion.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clsu_debug.h"

using namespace qvx;

namespace {

constexpr size_t kBytesPerLine = 16;
constexpr size_t kStampLength = 25;  // "2014-03-02 09:05:03.123: "

// None of this needs memory: it may be what tells that there is none.

/// Writes the time and a text, cut to the buffer.
template <size_t size>
QVX_PRINTF(2, 0)
void put_stamped(char (&line)[size], const char* text, va_list arguments) {
  const DateStamp now = local_now();
  const int length = std::snprintf(line, size, "%04d-%02d-%02d %02d:%02d:%02d.%03d: ", now.year, now.month,
                                   now.day, now.hour, now.minute, now.second, now.millisecond);
  // The stamp takes 25 of the bytes, so the 150-byte line of clsulfitrace keeps 124 characters of
  // text and the terminator.
  std::vsnprintf(line + length, size - size_t(length), text, arguments);
}

// The longest line needs 86 bytes: 19 for the address, 48 for the bytes, 2 for the dash, 16
// characters and the terminator. Missing bytes become three blanks, which keeps the text column
// aligned.
void put_dump_line(char* out, const uint8_t* bytes, size_t count) {
  out += std::sprintf(out, "0x%lx ", reinterpret_cast<unsigned long>(bytes));
  for (size_t i = 0; i < kBytesPerLine; ++i) {
    if (i == kBytesPerLine / 2) out += std::sprintf(out, "- ");
    out += i < count ? std::sprintf(out, "%02x ", bytes[i]) : std::sprintf(out, "   ");
  }
  // Percent signs turn into dots as well, so a writer that used the line as a format would find no
  // conversion in it.
  for (size_t i = 0; i < count; ++i) {
    *out++ = is_printable(char(bytes[i])) && bytes[i] != '%' ? char(bytes[i]) : '.';
  }
  *out = '\0';
}

}  // namespace

void clsuassertmsg(int condition, const char* text, ...) {
  if (condition) return;
  if (text) {
    va_list arguments;
    va_start(arguments, text);
    char message[151];
    std::vsnprintf(message, sizeof message, text, arguments);
    va_end(arguments);
    // The test looks at the message after the cut to 150 characters, so one that lost its line end
    // gets a new one.
    std::fprintf(stderr, std::string_view(message).ends_with('\n') ? "%s" : "%s\n", message);
  }
  assertion_failed("0", "clsu", __LINE__);
}

void clsuhexdump(clsuwriter writer, void* argument, const char* title, const void* address, uint32_t length) {
  int always = 1;
  if (!writer) {
    writer = clsuslztrace;
    // The default writer reads its first argument as a pointer to an int flag, so the caller's
    // argument must not reach it.
    argument = &always;
  }
  const auto number = reinterpret_cast<unsigned long>(address);
  if (title && *title) {
    writer(argument, "%s:  dump of 0x%lx, len %u", title, number, length);
  } else {
    writer(argument, "dump of 0x%lx, len %u", number, length);
  }
  if (!address) return;
  const auto* const bytes = static_cast<const uint8_t*>(address);
  // A length of 20 gives one line of 16 bytes and one of 4. The counter is wider than the length,
  // so lengths near the 32-bit limit do not wrap it.
  for (size_t at = 0; at < length; at += kBytesPerLine) {
    char line[100];
    put_dump_line(line, bytes + at, std::min(length - at, kBytesPerLine));
    writer(argument, "%s", line);
  }
}

int clsuslztrace(void* flag, const char* text, ...) {
  if (!flag || *static_cast<const int*>(flag) == 0) return 0;
  va_list arguments;
  va_start(arguments, text);
  char line[kStampLength + 1024];
  put_stamped(line, text, arguments);
  va_end(arguments);
  return std::puts(line);
}

// The result counts the characters of the text alone, without the name or the error details.
int clsuslzfntrace(const char* name, const slosError* error, const char* text, ...) {
  if (name) std::printf("%s: ", name);
  va_list arguments;
  va_start(arguments, text);
  const int written = std::vprintf(text, arguments);
  va_end(arguments);
  if (error) {
    std::printf(
        "Internal Error Information: \n  Category: %d\nOperation: %s\n  Location: %s\n  Other: %s\n  Dep: "
        "%u\n",
        error->category, error->operation, error->location, error->other, error->oserr);
  }
  return written;
}

int clsulfitrace(FILE* file, const char* text, ...) {
  if (!file) return 0;
  va_list arguments;
  va_start(arguments, text);
  char line[150];
  put_stamped(line, text, arguments);
  va_end(arguments);
  std::fputs(line, file);
  // Gives 0 on success and EOF when flushing fails; without a file the result is 0 too.
  return std::fflush(file);
}

int clsunotrace(void*, const char*, ...) { return 0; }

int clsunsinit(void*, void*, void*, void*) { return 0; }

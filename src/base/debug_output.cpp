#include <cstdarg>
#include <cstdio>

#include "base/assertion.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clsu_debug.h"

using namespace qvx;

namespace {

constexpr size_t kBytesPerLine = 16;

std::string stamped(const char* text, va_list arguments) {
  const DateStamp now = local_now();
  return format("%04d-%02d-%02d %02d:%02d:%02d.%03d: ", now.year, now.month, now.day, now.hour, now.minute,
                now.second, now.millisecond) +
         vformat(text, arguments);
}

std::string dump_line(const uint8_t* bytes, size_t count) {
  std::string digits = format("0x%lx ", reinterpret_cast<unsigned long>(bytes)), characters;
  for (size_t i = 0; i < kBytesPerLine; ++i) {
    if (i == kBytesPerLine / 2) digits += "- ";
    digits += i < count ? format("%02x ", bytes[i]) : "   ";
    if (i < count) characters += is_printable(char(bytes[i])) && bytes[i] != '%' ? char(bytes[i]) : '.';
  }
  return digits + characters;
}

}  // namespace

void clsuassertmsg(int condition, const char* text, ...) {
  if (condition) return;
  if (text) {
    va_list arguments;
    va_start(arguments, text);
    std::string message = vformat(text, arguments).substr(0, 150);
    va_end(arguments);
    if (!message.ends_with('\n')) message += '\n';
    std::fputs(message.c_str(), stderr);
  }
  assertion_failed("0", "clsu", __LINE__);
}

void clsuhexdump(clsuwriter writer, void* argument, const char* title, const void* address, uint32_t length) {
  int always = 1;
  if (!writer) {
    writer = clsuslztrace;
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
  for (size_t at = 0; at < length; at += kBytesPerLine) {
    writer(argument, "%s", dump_line(bytes + at, std::min(length - at, kBytesPerLine)).c_str());
  }
}

int clsuslztrace(void* flag, const char* text, ...) {
  if (!flag || *static_cast<const int*>(flag) == 0) return 0;
  va_list arguments;
  va_start(arguments, text);
  const std::string line = stamped(text, arguments).substr(0, 1023) + "\n";
  va_end(arguments);
  return std::fputs(line.c_str(), stdout);
}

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
  const std::string line = stamped(text, arguments).substr(0, 149);
  va_end(arguments);
  std::fputs(line.c_str(), file);
  return std::fflush(file);
}

int clsunotrace(void*, const char*, ...) { return 0; }

int clsunsinit(void*, void*, void*, void*) { return 0; }

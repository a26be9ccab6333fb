// Error stacks, and the names of their errors, as text.

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <optional>

#include "base/exception_report.h"
#include "base/parameter_text.h"
#include "platform/text.h"

namespace qvx {
namespace {

std::string os_error_text(uint64_t address) {
  std::string line = OsErrorText(*reinterpret_cast<const slosError*>(address), 314).text;
  std::replace(line.begin(), line.end(), '\n', ' ');
  return line;
}

/// The parameter as text, or nothing when a buffer of `size` bytes is too small for it.
std::optional<std::string> parameter_text(const clskErr& errors, int record, int number,
                                          uint64_t size) noexcept {
  // Both sizes leave room for the zero byte: a 64-bit pointer takes up to 18 characters, "0x" and
  // 16 digits, and the longest number, -9223372036854775808, takes 20. They apply whatever the
  // value is, so even 42 is refused for a buffer of 10 bytes.
  constexpr uint64_t kPointerSize = 19, kNumberSize = 22;
  const auto parameter = errors.parameter(record, number);
  if (!parameter || size == 0) return std::nullopt;
  switch (parameter->type) {
    case CLSK_PTR:
      if (size < kPointerSize) return std::nullopt;
      return format("%p", reinterpret_cast<void*>(parameter->value));
    case CLSK_SB8:
      if (size < kNumberSize) return std::nullopt;
      return std::to_string(int64_t(parameter->value));
    case CLSK_SLOS:
      // This text is cut to fit, while the other types are refused when they are too long.
      return os_error_text(parameter->value).substr(0, size - 1);
    default:
      // The stored length counts the zero byte, so "abc" needs 4 bytes. CLSK_RAW comes here too,
      // and its text ends at the first zero byte.
      if (size < parameter->length) return std::nullopt;
      return reinterpret_cast<const char*>(parameter->value);
  }
}

// The newest error comes first and starts, for example, with "1: clskec:ruvo:CLSU:910 4
// args[RUVO:CLSU:ERR:ERRSPACE][mod=clskNoSpace]". The text can grow past `size`, which only ends
// the loops early.
std::string basic_form(const clskErr& errors, int flags, uint64_t size) noexcept {
  std::string text;
  const int count = flags & CLSK_NEWEST_ONLY ? std::min(errors.count(), 1) : errors.count();
  for (int i = 1; i <= count && text.size() < size; ++i) {
    std::array<char, 101> name;
    const clskFac& facility = *errors.facility(i);
    clskMakeExBuf(facility.product, facility.facility, int(errors.code(i)), name.data(), name.size());
    text += format("%d: %s %d args", i, name.data(), errors.parameter_count(i));
    // The 1 stands for the bracket about to be added, so at least one byte is left for the
    // parameter: of 100 bytes, up to 98 may be in use. A parameter that doesn't fit shows as "[]".
    for (int j = 1; j <= errors.parameter_count(i) && text.size() + 1 < size; ++j) {
      text += '[';
      text += parameter_text(errors, i, j, size - text.size()).value_or("");
      text += ']';
    }
    text += flags & CLSK_ONE_LINE ? ' ' : '\n';
  }
  return text;
}

QVX_PRINTF(3, 0)
void trace_errors(const clskErr* err, uint32_t level, const char* message, va_list arguments) noexcept {
  const clskCtx& context = clskGetCtx();
  // With a trace level of 3, level 3 is still written and 4 is not. Checking this first saves
  // formatting the whole stack for nothing.
  if (level > context.trace_level) return;
  std::array<char, kMostText> errors;
  clskErrGetBufFormatted(err, errors.data(), errors.size());
  std::string text = "CLSK: " + vformat(message, arguments).substr(0, kMostText - 1);
  text.append("\n").append(errors.data()).append("\n");
  clskTraceLine(context, level, text);
}

}  // namespace
}  // namespace qvx

using namespace qvx;

// When the parameter doesn't exist or needs more than `size` bytes, the result is 0 and the buffer
// stays untouched.
int clskgeps(const clskErr* err, int i, int j, char* buffer, uint64_t size) {
  const auto text = parameter_text(*err, i, j, size);
  return text && put(buffer, size, *text);
}

void clskbem(const clskErr* err, int flags, char* buffer, uint64_t size) {
  put(buffer, size, basic_form(*err, flags, size));
}

char* clskErrGetBufFormatted(const clskErr* err, char* buffer, uint64_t size) {
  clskbem(err ? err : clskThrGetErr(), 0, buffer, size);
  return buffer;
}

char* clskErrGetFormatted(const clskErr* err) {
  std::array<char, kMostText> text;
  return clskStrdup(clskErrGetBufFormatted(err, text.data(), text.size()));
}

char* clskThrGetBufFormatted(char* buffer, uint64_t size) {
  return clskErrGetBufFormatted(nullptr, buffer, size);
}
char* clskThrGetFormatted() { return clskErrGetFormatted(nullptr); }

void clskErrTrace(const clskErr* err, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  trace_errors(err, level, format, arguments);
  va_end(arguments);
}

void clskThrTrace(uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  trace_errors(nullptr, level, format, arguments);
  va_end(arguments);
}

// A code of 0 is left out: "ruvo" and "CLSU" give "clskec:ruvo:CLSU", and with 912
// "clskec:ruvo:CLSU:912". The shorter format simply ignores the surplus argument.
char* clskMakeExBuf(const char* product, const char* facility, int code, char* buffer, uint64_t size) {
  std::snprintf(buffer, size, code ? "clskec:%s:%s:%d" : "clskec:%s:%s", product, facility, code);
  return buffer;
}

uint32_t clskParseEx(const char* name, char* product, char* facility, uint32_t* code) {
  constexpr std::string_view kPrefix = "clskec:";
  constexpr size_t kRoom = 80;
  std::string_view rest = name;
  const bool coded = rest.starts_with(kPrefix);
  // Without the prefix nothing is left to split, so a name like "RUVO:CLSU:ERR:BADPARM" gives
  // empty parts and code 0.
  rest.remove_prefix(coded ? kPrefix.size() : rest.size());
  const std::string_view parts[] = {take_field(rest, ':'), take_field(rest, ':'), take_field(rest, ':')};
  if (product) put(product, kRoom, parts[0]);
  if (facility) put(facility, kRoom, parts[1]);
  // For example, 4294967295 is written as -1, read as a signed number and turned back by the cast.
  return *code = uint32_t(to_number<int64_t>(parts[2]).value_or(0));  // high codes are written as negative
}

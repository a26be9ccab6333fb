#pragma once

#include <charconv>
#include <cstdarg>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "qvx/export.h"

namespace qvx {

/// What printf would print.
std::string format(const char* format, ...) QVX_PRINTF(1, 2);
std::string vformat(const char* format, va_list arguments) QVX_PRINTF(1, 0);

/// Copies `text` into a buffer of `size` bytes, cut where it must be and always terminated (unless `size` is
/// 0). Says whether all of it fitted.
bool put(char* out, size_t size, std::string_view text);

// Letters are those of ASCII, whatever the locale.

constexpr char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c; }
constexpr char upper(char c) { return c >= 'a' && c <= 'z' ? char(c - ('a' - 'A')) : c; }
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return lower(c) >= 'a' && lower(c) <= 'z'; }
constexpr bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool is_printable(char c) { return c >= ' ' && c <= '~'; }

std::string lower(std::string_view text);
std::string upper(std::string_view text);

/// Whether two texts differ at most in the case of letters.
constexpr bool iequals(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  for (size_t i = 0; i < a.size(); ++i) {
    if (lower(a[i]) != lower(b[i])) return false;
  }
  return true;
}

/// Order without regard to case, for sorted containers.
struct ILess {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};

/// The text without the blanks around it.
std::string_view trim(std::string_view text);

/// Takes the text before the next separator, or else all of it, off the front, and the separator too.
std::string_view take_field(std::string_view& rest, char separator);

/// The text as the name of a file, which differs for each text: what is no letter, digit, "-" or "_" becomes
/// "%XX".
std::string file_name(std::string_view text);

/// The number that makes up the whole text; nothing when there is anything else, or when it doesn't fit.
template <class Number>
std::optional<Number> to_number(std::string_view text, int base = 10) {
  Number number{};
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number, base);
  if (error != std::errc() || stop != end) return std::nullopt;
  return number;
}

}  // namespace qvx

#include "platform/text.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace qvx {

std::string format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = vformat(format, arguments);
  va_end(arguments);
  return text;
}

std::string vformat(const char* format, va_list arguments) {
  char first_try[256];
  va_list again;
  va_copy(again, arguments);
  const int length = std::vsnprintf(first_try, sizeof first_try, format, arguments);
  std::string text;
  if (length >= 0 && size_t(length) < sizeof first_try) {
    text.assign(first_try, size_t(length));
  } else if (length >= 0) {
    text.resize(size_t(length));
    std::vsnprintf(text.data(), text.size() + 1, format, again);
  }
  va_end(again);
  return text;
}

bool put(char* out, size_t size, std::string_view text) {
  if (size == 0) return false;
  const size_t length = std::min(text.size(), size - 1);
  std::memmove(out, text.data(), length);
  out[length] = '\0';
  return length == text.size();
}

std::string lower(std::string_view text) {
  std::string result(text);
  for (char& c : result) c = lower(c);
  return result;
}

std::string upper(std::string_view text) {
  std::string result(text);
  for (char& c : result) c = upper(c);
  return result;
}

bool ILess::operator()(std::string_view a, std::string_view b) const {
  return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                      [](char x, char y) { return uint8_t(lower(x)) < uint8_t(lower(y)); });
}

std::string_view trim(std::string_view text) {
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  return text;
}

std::string_view take_field(std::string_view& rest, char separator) {
  const std::string_view field = rest.substr(0, rest.find(separator));
  rest.remove_prefix(std::min(field.size() + 1, rest.size()));
  return field;
}

std::string file_name(std::string_view text) {
  std::string name;
  for (const char c : text) {
    const bool is_plain = is_letter(c) || is_digit(c) || c == '-' || c == '_';
    name += is_plain ? std::string(1, c) : format("%%%02X", uint8_t(c));
  }
  return name;
}

}  // namespace qvx

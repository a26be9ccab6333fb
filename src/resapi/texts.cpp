#include "resapi/texts.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "platform/text.h"

namespace qvx::resapi {

bool is_plain(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return (is_printable(c) && c != '^') || (c & 0x80); });
}

bool clsvorel_resname_valid(std::string_view name) {
  constexpr std::string_view kAlsoAllowed = "._-$# ";
  if (name.starts_with('.') || name.size() >= 255) return false;
  return std::ranges::all_of(name, [kAlsoAllowed](char c) {
    return is_letter(c) || is_digit(c) || kAlsoAllowed.find(c) != kAlsoAllowed.npos;
  });
}

std::vector<std::string_view> words(std::string_view text) {
  std::vector<std::string_view> result;
  for (size_t start = text.find_first_not_of(' '); start != text.npos;) {
    const size_t end = std::min(text.find(' ', start), text.size());
    result.push_back(text.substr(start, end - start));
    start = text.find_first_not_of(' ', end);
  }
  return result;
}

int32_t clsvorelStrToInt(std::string_view text) {
  int32_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc::result_out_of_range) return number;
  return text.starts_with('-') ? std::numeric_limits<int32_t>::min() : std::numeric_limits<int32_t>::max();
}

}  // namespace qvx::resapi

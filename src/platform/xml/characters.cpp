#include "platform/xml/characters.h"

#include <algorithm>
#include <cstdint>

#include "platform/text.h"
#include "platform/xml/parser.h"

namespace qvx::xml {

namespace {

constexpr char32_t kNone = 0;

/// Takes the next character off the text; `kNone` when there is no valid one.
char32_t take(std::string_view& text) {
  const auto first = uint8_t(text[0]);
  const size_t length = first < 0x80       ? 1
                        : first >> 5 == 6  ? 2
                        : first >> 4 == 14 ? 3
                        : first >> 3 == 30 ? 4
                                           : 0;
  if (length == 0 || length > text.size()) return kNone;
  char32_t character = length == 1 ? first : first & (0x7f >> length);
  for (size_t i = 1; i < length; ++i) {
    if ((text[i] & 0xc0) != 0x80) return kNone;
    character = character << 6 | (text[i] & 0x3f);
  }
  constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  if (character < kSmallest[length]) return kNone;
  text.remove_prefix(length);
  return character;
}

bool is_character(char32_t c) {
  return c == '\t' || c == '\n' || c == '\r' || (c >= 0x20 && c < 0xd800) || (c >= 0xe000 && c < 0xfffe) ||
         (c >= 0x10000 && c < 0x110000);
}

/// The parser knows fewer letters than today's XML, so it is asked about all that aren't ASCII.
bool is_part_of_name(std::string_view text) {
  const auto is_ascii = [](char c) { return uint8_t(c) < 0x80; };
  const auto can_name = [&](char c) {
    return !is_ascii(c) || is_letter(c) || is_digit(c) || c == '_' || c == '-' || c == '.';
  };
  if (text.empty() || !std::ranges::all_of(text, can_name)) return false;
  if (std::ranges::all_of(text, is_ascii)) return is_letter(text[0]) || text[0] == '_';
  try {
    parse("<" + std::string(text) + "/>");
    return true;
  } catch (const ParseError&) {
    return false;
  }
}

}  // namespace

bool is_text(std::string_view text) {
  while (!text.empty()) {
    if (!is_character(take(text))) return false;
  }
  return true;
}

bool is_name(std::string_view text) {
  const size_t colon = text.find(':');
  return colon == text.npos
             ? is_part_of_name(text)
             : is_part_of_name(text.substr(0, colon)) && is_part_of_name(text.substr(colon + 1));
}

}  // namespace qvx::xml

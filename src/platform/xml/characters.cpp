#include "platform/xml/characters.h"

#include <cstdint>

#include "platform/text.h"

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

bool is_name_character(char32_t c, bool first) {
  if (c < 0x80)
    return is_letter(char(c)) || c == '_' || (!first && (is_digit(char(c)) || c == '-' || c == '.'));
  if (!first && (c == 0xb7 || (c >= 0x300 && c < 0x370) || c == 0x203f || c == 0x2040)) return true;
  constexpr struct {
    char32_t first, last;
  } kRanges[] = {{0xc0, 0xd6},     {0xd8, 0xf6},     {0xf8, 0x2ff},    {0x370, 0x37d},
                 {0x37f, 0x1fff},  {0x200c, 0x200d}, {0x2070, 0x218f}, {0x2c00, 0x2fef},
                 {0x3001, 0xd7ff}, {0xf900, 0xfdcf}, {0xfdf0, 0xfffd}, {0x10000, 0xeffff}};
  for (const auto& range : kRanges) {
    if (c >= range.first && c <= range.last) return true;
  }
  return false;
}

bool is_part_of_name(std::string_view text) {
  for (bool first = true; !text.empty(); first = false) {
    if (!is_name_character(take(text), first)) return false;
  }
  return true;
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
  if (colon == 0 || text.empty() || colon + 1 == text.size()) return false;
  return colon == text.npos
             ? is_part_of_name(text)
             : is_part_of_name(text.substr(0, colon)) && is_part_of_name(text.substr(colon + 1));
}

}  // namespace qvx::xml

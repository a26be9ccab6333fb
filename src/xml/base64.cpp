/*
 * Converts between bytes and Base64, taking 3 bytes and 4 characters at a time through a 24-bit
 * number. Neither direction checks the room behind `out`; the caller provides it.
 */
#include "xml/base64.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace qvx {
namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr int8_t kOther = -1, kSpace = -2;

constexpr auto kValues = [] {
  std::array<int8_t, 256> values;
  values.fill(kOther);
  for (int8_t i = 0; i < 64; ++i) values[uint8_t(kAlphabet[i])] = i;
  for (const char c : {' ', '\t', '\n', '\r'}) values[uint8_t(c)] = kSpace;
  return values;
}();

}  // namespace

char* base64_encode(std::string_view bytes, char* out) {
  for (size_t i = 0; i < bytes.size(); i += 3) {
    const size_t count = std::min<size_t>(3, bytes.size() - i);
    uint32_t bits = 0;
    // Missing bytes count as zero. "Ma" gives the bits 4D6100 and the values 19, 22, 4, 0; as
    // count is 2, the fourth becomes '=': "TWE=".
    for (size_t j = 0; j < 3; ++j) bits = bits << 8 | (j < count ? uint8_t(bytes[i + j]) : 0);
    for (size_t j = 0; j < 4; ++j) *out++ = j <= count ? kAlphabet[bits >> (18 - 6 * j) & 63] : '=';
  }
  return out;
}

char* base64_decode(std::string_view text, char* out) {
  size_t next = 0;
  while (true) {
    char group[4] = {};  // a zero byte is no character of Base64, so what is missing ends the text
    for (char& c : group) {
      while (next < text.size() && kValues[uint8_t(text[next])] == kSpace) ++next;
      if (next < text.size()) c = text[next++];
    }
    // Padding decides how many bytes a group holds, and one character more than that must be
    // valid. "TWE=" gives 2 bytes, "TWE" none.
    const size_t count = group[2] == '=' ? 1 : group[3] == '=' ? 2 : 3;
    uint32_t bits = 0;
    for (size_t j = 0; j <= count; ++j) {
      const int8_t value = kValues[uint8_t(group[j])];
      if (value < 0) return out;
      bits |= uint32_t(value) << (18 - 6 * j);
    }
    for (size_t j = 0; j < count; ++j) *out++ = char(bits >> (16 - 8 * j));
  }
}

}  // namespace qvx

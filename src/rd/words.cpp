#include "rd/words.h"

namespace qvx::rd {

std::string encode(std::string_view bytes, bool only_graphic) {
  std::string text;
  for (const char c : bytes) {
    const bool is_control = (c >= 0 && c < ' ') || c == 0x7f;
    const bool is_special = std::string_view("%\\,/=^").find(c) != std::string_view::npos;
    const bool plain = !is_control && !is_special && (!only_graphic || (c > ' ' && c <= '~'));
    text += plain ? std::string(1, c) : format("%%%02X", static_cast<unsigned char>(c));
  }
  return text;
}

std::string decode(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\\') continue;
    const auto byte = text[i] == '%' && i + 2 < text.size()
                          ? to_number<unsigned char>(text.substr(i + 1, 2), 16)
                          : std::nullopt;
    if (byte) i += 2;
    bytes.push_back(byte ? static_cast<char>(*byte) : text[i]);
  }
  return bytes;
}

}  // namespace qvx::rd

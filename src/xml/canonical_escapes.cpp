/*
 * Replaces characters by way of one table for each place, and copies the runs between them in one
 * piece.
 */
#include "xml/canonical_escapes.h"

#include <array>
#include <cstdint>

namespace qvx {

namespace {

/// What stands for each character; null for the character itself.
using Escapes = std::array<const char*, 256>;

// An empty escape drops the character, while null keeps it.
constexpr Escapes escapes_at(CanonicalPlace place) {
  Escapes escapes{};
  escapes['&'] = "&amp";
  escapes['<'] = "&lt";
  escapes['\r'] = "&#xD";
  if (place == CanonicalPlace::attribute) {
    escapes['"'] = "&quot";
    escapes['\t'] = "&#x9";
    escapes['\n'] = "&#xA";
    return escapes;
  }
  escapes['>'] = "&gt";
  escapes['\v'] = escapes['\f'] = "";
  if (place == CanonicalPlace::outside_root) {
    escapes[' '] = escapes['\t'] = escapes['\n'] = escapes['\r'] = "";
  }
  return escapes;
}

// Must follow the order of CanonicalPlace, whose value is the index.
constexpr Escapes kEscapes[] = {escapes_at(CanonicalPlace::attribute), escapes_at(CanonicalPlace::content),
                                escapes_at(CanonicalPlace::outside_root)};

}  // namespace

void escape_canonical(std::string_view text, CanonicalPlace place, std::string& out) {
  const Escapes& escapes = kEscapes[size_t(place)];
  size_t written = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    // Where char is signed, bytes from 128 on would be negative indexes without the cast.
    const char* const escape = escapes[uint8_t(text[i])];
    if (!escape) [[likely]]
      continue;
    // For "a<b" this appends "a" and "&lt", and the call behind the loop adds "b".
    out.append(text, written, i - written).append(escape);
    written = i + 1;
  }
  out.append(text, written);
}

}  // namespace qvx

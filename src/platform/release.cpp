#include "platform/release.h"

#include <algorithm>

#include "platform/text.h"

namespace qvx {
namespace {

constexpr int kFieldBits[] = {8, 4, 8, 4, 8};

}  // namespace

std::string release_text(uint32_t release) {
  return format("%u.%u.%u.%u.%u", release >> 24, release >> 20 & 15, release >> 12 & 255, release >> 8 & 15,
                release & 255);
}

std::optional<uint32_t> to_release(std::string_view text) {
  if (std::count(text.begin(), text.end(), '.') != 4) return std::nullopt;
  uint32_t release = 0;
  for (const int bits : kFieldBits) {
    const auto field = to_number<uint32_t>(take_field(text, '.'));
    if (!field || *field >> bits) return std::nullopt;
    release = release << bits | *field;
  }
  return release;
}

}  // namespace qvx

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace qvx::css {

constexpr uint32_t kMostMembers = 512;  ///< of a group

/// Member numbers: number n is bit n % 8 of byte n / 8.
struct MemberMap {
  std::array<uint8_t, kMostMembers / 8> bits = {};

  bool has(size_t member) const { return bits[member / 8] >> (member % 8) & 1; }

  // Of the members below `size`: how many there are, and the lowest one (`size` without any).
  uint32_t count(uint32_t size) const;
  uint32_t lowest(uint32_t size) const;
};

}  // namespace qvx::css

/*
 * Tests one number after another from 0, so `size` must not exceed kMostMembers, the number of
 * bits.
 */
#include "css/core/member_map.h"

namespace qvx::css {

uint32_t MemberMap::count(uint32_t size) const {
  uint32_t count = 0;
  for (uint32_t member = 0; member < size; ++member) count += has(member);
  return count;
}

uint32_t MemberMap::lowest(uint32_t size) const {
  uint32_t member = 0;
  while (member < size && !has(member)) ++member;
  return member;
}

}  // namespace qvx::css

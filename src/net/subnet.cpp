#include <algorithm>
#include <bit>
#include <cstring>

#include "net/address.h"
#include "net/context.h"
#include "net/failure.h"

static_assert(sizeof(clsinet_addr) == 28, "callers keep it, and node data has it in an array");

namespace qvx::net {

void clear_host_bits(clsinet_addr& record, uint32_t prefix) {
  const size_t whole = prefix / 8;
  if (whole >= sizeof record.address) return;
  record.address[whole] &= uint8_t(0xFF00 >> prefix % 8);
  std::fill(record.address + whole + 1, std::end(record.address), uint8_t(0));
}

}  // namespace qvx::net

using namespace qvx::net;

int32_t clsinet_addr_compare(const clsinet_addr* a, const clsinet_addr* b, uint32_t flags) {
  if (!a || !b) return a != b;
  if (a->type != b->type || (a->port != b->port && !(flags & CLSINET_IGNORE_PORT))) return 1;
  const int order = std::memcmp(a->address, b->address, size_t(width(*a)) / 8);
  return a->type == CLSINET_IPV4 ? order != 0 : order;
}

uint32_t clsinet_addr_copy(clsinet_addr* destination, const clsinet_addr* source) {
  if (!destination || !source) return destination == source ? clsretSuccess : clsretInvalidArgument;
  *destination = *source;
  return clsretSuccess;
}

uint32_t clsinet_CalculateSubnetPrefix(clsinet_addr* mask) {
  const int bits = mask ? width(*mask) : 0;
  if (bits == 0) return clsretInvalidArgument;
  int prefix = bits;
  while (prefix > 0 && mask->address[prefix / 8 - 1] == 0) prefix -= 8;
  if (prefix > 0) prefix -= std::countr_zero(mask->address[prefix / 8 - 1]);
  mask->prefix = uint16_t(prefix);
  return clsretSuccess;
}

uint32_t clsinet_CalculateBroadcastAddr(clsinet_addr* broadcast, const clsinet_addr* address,
                                        const clsinet_addr* mask) {
  return answer(__func__, [&]() -> uint32_t {
    if (!broadcast || !address || !mask) {
      trace(nullptr, 2, "invalid parameters bip %p, ip %p, mask %p", static_cast<const void*>(broadcast),
            static_cast<const void*>(address), static_cast<const void*>(mask));
      return clsretInvalidArgument;
    }
    if (address->type != mask->type) {
      trace(nullptr, 2, "type mismatch ip %u, mask %u", address->type, mask->type);
      return clsretInvalidArgument;
    }
    if (address->type != CLSINET_IPV4) {
      trace(nullptr, 2, "cannot convert ip type %u", address->type);
      return clsretInvalidArgument;
    }
    clsinet_addr result = *address;
    for (int i = 0; i < 4; ++i) result.address[i] |= uint8_t(~mask->address[i]);
    result.port = 0;
    *broadcast = result;
    return clsretSuccess;
  });
}

uint32_t clsinet_AddrToSubnet(clsinet_addr* record, uint16_t prefix) {
  if (!record || prefix >= width(*record)) return clsretInvalidArgument;
  clear_host_bits(*record, prefix);
  record->prefix = prefix;
  record->flags |= CLSINET_ADDR_PREFIX;
  return clsretSuccess;
}

uint32_t clsinet_AddrInSubnet(const clsinet_addr* address, const clsinet_addr* subnet) {
  if (!address || !subnet || !(subnet->flags & CLSINET_ADDR_PREFIX)) return clsretInvalidArgument;
  const bool fits = address->type == subnet->type && subnet->prefix <= width(*subnet) && width(*subnet) > 0;
  if (!fits) return clsretInvalidArgument;
  clsinet_addr network = *address, other = *subnet;
  clear_host_bits(network, subnet->prefix);
  clear_host_bits(other, subnet->prefix);
  return std::ranges::equal(network.address, other.address) ? clsretSuccess : clsretFail;
}

const char* clsinet_type_translate(uint32_t type) {
  switch (type) {
    case CLSINET_UNKNOWN:
      return "type_unknown";
    case CLSINET_IPV4:
      return "type_ipv4";
    case CLSINET_IPV6:
      return "type_ipv6";
    case CLSINET_MAC:
      return "type_mac";
    case CLSINET_INVALID:
      return "type_invalid";
    default:
      return "clsinet_type_translate ERROR";
  }
}

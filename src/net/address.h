#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qvx/clsinet_addr.h"

namespace qvx::net {

/// As clsinet_StrToAddr reads it; nothing when it is no address.
std::optional<clsinet_addr> parse_address(std::string_view text);

/// The address with its port, or else with its prefix when that is wanted. Only IP addresses have a text.
std::string to_text(const clsinet_addr& record, bool with_prefix = false);

/// How many bits an address has; 0 when it is no IP address.
constexpr int width(const clsinet_addr& record) {
  return record.type == CLSINET_IPV4 ? 32 : record.type == CLSINET_IPV6 ? 128 : 0;
}

/// Clears the bits behind the first `prefix` ones.
void clear_host_bits(clsinet_addr& record, uint32_t prefix);

}  // namespace qvx::net

#pragma once

#include <sys/socket.h>

#include <array>
#include <cstdint>
#include <vector>

namespace qvx {

struct HostAddress {
  sa_family_t family;
  std::array<uint8_t, 16> bytes;  // of IPv4 the first four
};

/// What the operating system's resolver says of a name: the addresses in its order, or why there are none.
struct NameLookup {
  /// `family` is AF_INET, AF_INET6 or AF_UNSPEC.
  NameLookup(const char* name, int family);

  int error;         // EAI_NONAME and so on; 0 when there are addresses
  const char* text;  // of the error
  std::vector<HostAddress> addresses;
};

}  // namespace qvx

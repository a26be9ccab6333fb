#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdint>
#include <cstring>

namespace qvx {

/// One end of a TCP connection. An IPv4 address that an IPv6 socket carries is an IPv4 address.
struct TcpEnd {
  /// None: that of a listener.
  explicit TcpEnd(uint8_t family) : family(family) {}
  explicit TcpEnd(const sockaddr_storage& from) {
    if (from.ss_family == AF_INET) {
      const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(from);
      std::memcpy(address, &ipv4.sin_addr, 4);
      port = ipv4.sin_port;
      return;
    }
    const auto& ipv6 = reinterpret_cast<const sockaddr_in6&>(from);
    port = ipv6.sin6_port;
    if (IN6_IS_ADDR_V4MAPPED(&ipv6.sin6_addr)) {
      std::memcpy(address, ipv6.sin6_addr.s6_addr + 12, 4);
    } else {
      family = AF_INET6;
      std::memcpy(address, &ipv6.sin6_addr, 16);
      if (IN6_IS_ADDR_LINKLOCAL(&ipv6.sin6_addr)) link = ipv6.sin6_scope_id;
    }
  }

  uint8_t family = AF_INET;
  in_port_t port = 0;  // as on the wire
  uint32_t address[4] = {};
  uint32_t link = 0;  ///< the interface, where other links may have the same address
};

}  // namespace qvx

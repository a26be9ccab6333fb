#pragma once

#include "zelk/transport/transport.h"

// What the transports over IPv4 share.

namespace qvx::zelk {

/// "HOST:PORT", where both may be missing. Of a larger port the low 16 bits count.
OsAddress resolve_host_and_port(const std::string& text);

/// The port is left out when it is 0.
std::string host_and_port(const OsAddress& address);

/// Asks the resolver unless the host is a dotted address.
in_addr resolve_host(const std::string& host);

/// The port in network byte order.
in_port_t port_from(std::string_view text);

/// Options that callers may read and set: "reuse", "ttl", "broadcast", "multicastTTL", "loopback".
uint32_t socket_option(const Socket& socket, std::string_view name);
void set_socket_option(Socket& socket, std::string_view name, uint32_t value);

}  // namespace qvx::zelk

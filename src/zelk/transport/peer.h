#pragma once

#include <sys/types.h>

#include <optional>

#include "zelk/engine/endpoint.h"

// Who is at the other end of a connection, as the kernel says. Ask when the connection is new.

namespace qvx::zelk {

/// The account at the other end; nothing when that is on another host, or there is no connection. With the
/// endpoint's lock held.
std::optional<uid_t> peer_user(const Endpoint& endpoint);

/// Whether the library's own clients may believe the server that their new connection led to (see
/// platform/trust.h). Each of them asks before it sends or shows anything, and gives the endpoint up when
/// not. `endpoint`: the handle.
bool is_trusted_server(uint64_t endpoint);

/// The socket of an endpoint's connection, which goes on belonging to that; -1 without one. `endpoint`: the
/// handle.
int socket_of(uint64_t endpoint);

}  // namespace qvx::zelk

#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>

#include "platform/connection_ends.h"
#include "zelk/engine/endpoint.h"

// Who is at the other end of a connection, as the kernel says. Ask when the connection is new.

namespace qvx::zelk {

/// The account at the other end; nothing when that is on another host, or there is no connection. With the
/// endpoint's lock held.
std::optional<uid_t> peer_user(Work& work, const Endpoint& endpoint);

/// That connection; one that nobody else sees when there is none. With the endpoint's lock held.
ConnectionEnds connection_ends(Work& work, const Endpoint& endpoint);

/// Whether that end is on another host. With the endpoint's lock held.
bool is_peer_elsewhere(Work& work, const Endpoint& endpoint);

/// All modules are content with the peer of an accepted connection: see `Guest::accept`. On a shared one it
/// is known with the first logical endpoint of which that is true. With the endpoint's lock held.
void note_accepted(Work& work, const Endpoint& endpoint);

/// Whether the library's own clients may believe the server that their new connection led to (see
/// platform/trust.h). Each of them asks before it sends or shows anything, and gives the endpoint up when
/// not. `endpoint`: the handle.
bool is_trusted_server(uint64_t endpoint);

/// Lets `look` see the socket of an endpoint's connection. As long as it looks, nobody can close the socket
/// and give its number to another one. False without a connection. `endpoint`: the handle.
bool look_at_socket(uint64_t endpoint, const std::function<void(int socket)>& look);

}  // namespace qvx::zelk

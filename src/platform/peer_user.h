#pragma once

#include <sys/types.h>

#include <optional>

namespace qvx {

/// The account whose process holds the other end of a connected stream socket, as the kernel says: for a
/// local socket the one that connected or listened, for TCP the owner of the socket at the other end. Nothing
/// when that end is on another host, already closed or not accepted yet, so ask when the connection is new.
/// Throws std::system_error when the kernel cannot be asked.
std::optional<uid_t> peer_user(int socket);

/// The same for the server of a connection that this process has made, which may not have accepted it yet.
/// One of root's is known only while it listens.
std::optional<uid_t> server_user(int socket);

/// Whether the other end of a connected stream socket is on this host. Throws std::system_error when the
/// connection is over, or the kernel cannot be asked.
bool peer_is_on_this_host(int socket);

}  // namespace qvx

#pragma once

namespace qvx {

/// Reads what has come on a connection: bytes that nobody read would make the kernel reset it, and the peer
/// lose what was sent last. False when nothing more can come.
bool read_what_came(int socket);

/// When the peer has no room yet for all that was sent, a thread of the library's own reads on until it has,
/// and then ends the connection; the caller may close the socket at once. Says whether it does.
bool see_off(int socket);

}  // namespace qvx

#pragma once

#include <netinet/in.h>
#include <sys/uio.h>

#include <span>

namespace qvx {

/// Bytes of one transfer that lie in several places, in their order.
using Pieces = std::span<const iovec>;

size_t size_of(Pieces pieces);

/// Like send and recv, and as fast when there is one piece only.
ssize_t send_pieces(int socket, Pieces pieces);
ssize_t receive_pieces(int socket, Pieces pieces);

/// Receives from a stream nothing that a descriptor was sent along with: ECONNRESET, and it stays unread.
ssize_t receive_bytes_only(int socket, Pieces pieces);

/// One of these two.
using Receive = ssize_t (*)(int socket, Pieces pieces);

/// Datagrams. A longer one than there is room for is lost, and its whole length returned. `sender` may be
/// null.
ssize_t send_datagram(int socket, const sockaddr_in& to, Pieces pieces);
ssize_t receive_datagram(int socket, sockaddr_in* sender, Pieces pieces);

}  // namespace qvx

#pragma once

#include <sys/uio.h>

#include <span>

namespace qvx {

/// Bytes of one transfer that lie in several places, in their order.
using Pieces = std::span<const iovec>;

/// Like send and recv, and as fast when there is one piece only.
ssize_t send_pieces(int socket, Pieces pieces);
ssize_t receive_pieces(int socket, Pieces pieces);

}  // namespace qvx

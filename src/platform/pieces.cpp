#include "platform/pieces.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace qvx {
namespace {

msghdr message_of(Pieces pieces, const sockaddr_in* address = nullptr) {
  msghdr message{};
  message.msg_name = const_cast<sockaddr_in*>(address);
  message.msg_namelen = address ? sizeof *address : 0;
  message.msg_iov = const_cast<iovec*>(pieces.data());
  message.msg_iovlen = pieces.size();
  return message;
}

}  // namespace

size_t size_of(Pieces pieces) {
  size_t size = 0;
  for (const iovec& piece : pieces) size += piece.iov_len;
  return size;
}

ssize_t send_pieces(int socket, Pieces pieces) {
  if (pieces.size() == 1)
    return TEMP_FAILURE_RETRY(::send(socket, pieces[0].iov_base, pieces[0].iov_len, MSG_NOSIGNAL));
  const msghdr message = message_of(pieces);
  return TEMP_FAILURE_RETRY(::sendmsg(socket, &message, MSG_NOSIGNAL));
}

ssize_t receive_pieces(int socket, Pieces pieces) {
  if (pieces.size() == 1) return TEMP_FAILURE_RETRY(::recv(socket, pieces[0].iov_base, pieces[0].iov_len, 0));
  msghdr message = message_of(pieces);
  return TEMP_FAILURE_RETRY(::recvmsg(socket, &message, 0));
}

ssize_t receive_bytes_only(int socket, Pieces pieces) {
  msghdr message = message_of(pieces);
  const ssize_t seen = TEMP_FAILURE_RETRY(::recvmsg(socket, &message, MSG_PEEK));
  if (seen <= 0) return seen;
  if (message.msg_flags & MSG_CTRUNC) {
    errno = ECONNRESET;
    return -1;
  }
  // Takes no byte that wasn't looked at.
  size_t left = size_t(seen);
  for (const iovec& piece : pieces) {
    const size_t part = std::min(left, piece.iov_len);
    if (part > 0 && TEMP_FAILURE_RETRY(::recv(socket, piece.iov_base, part, 0)) != ssize_t(part)) return -1;
    left -= part;
  }
  return seen;
}

void end_connection(int socket) {
  // Bytes that nobody read would make the kernel reset the connection, and the peer lose what was sent last.
  // They are read while the peer may still send: after that the kernel would not tell it that there is room
  // again, and it would wait for minutes. Descriptors that were sent along stay there: closing one may take
  // hours.
  ::shutdown(socket, SHUT_WR);
  char unread[65536];
  const iovec piece{unread, sizeof unread};
  for (int i = 0; i < 64 && receive_bytes_only(socket, {&piece, 1}) > 0; ++i) continue;
  ::shutdown(socket, SHUT_RDWR);
}

ssize_t send_datagram(int socket, const sockaddr_in& to, Pieces pieces) {
  const msghdr message = message_of(pieces, &to);
  return TEMP_FAILURE_RETRY(::sendmsg(socket, &message, MSG_NOSIGNAL));
}

ssize_t receive_datagram(int socket, sockaddr_in* sender, Pieces pieces) {
  msghdr message = message_of(pieces, sender);
  return TEMP_FAILURE_RETRY(::recvmsg(socket, &message, MSG_TRUNC));
}

}  // namespace qvx

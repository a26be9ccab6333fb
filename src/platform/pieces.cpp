#include "platform/pieces.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

namespace qvx {
namespace {

msghdr message_of(Pieces pieces) {
  msghdr message{};
  message.msg_iov = const_cast<iovec*>(pieces.data());
  message.msg_iovlen = pieces.size();
  return message;
}

}  // namespace

ssize_t send_pieces(int socket, Pieces pieces) {
  if (pieces.size() == 1) {
    return TEMP_FAILURE_RETRY(::send(socket, pieces[0].iov_base, pieces[0].iov_len, MSG_NOSIGNAL));
  }
  const msghdr message = message_of(pieces);
  return TEMP_FAILURE_RETRY(::sendmsg(socket, &message, MSG_NOSIGNAL));
}

ssize_t receive_pieces(int socket, Pieces pieces) {
  if (pieces.size() == 1) return TEMP_FAILURE_RETRY(::recv(socket, pieces[0].iov_base, pieces[0].iov_len, 0));
  msghdr message = message_of(pieces);
  return TEMP_FAILURE_RETRY(::recvmsg(socket, &message, 0));
}

}  // namespace qvx

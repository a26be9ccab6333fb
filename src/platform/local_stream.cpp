#include <fcntl.h>
#include <sys/socket.h>

#include <algorithm>

#include "platform/connection_ends.h"
#include "platform/error.h"
#include "platform/local_socket.h"
#include "platform/stream.h"

namespace qvx {
namespace {

PeerSocket local_socket() {
  PeerSocket fd = PeerSocket::open_locally(SOCK_NONBLOCK);
  if (!fd) throw_system_error("socket");
  return fd;
}

/// A connect that waits for room in the server's line.
bool connect_in_line(int fd, const std::string& path, Deadline deadline) {
  ::fcntl(fd, F_SETFL, 0);
  bool is_connected;
  do {
    const int left = deadline.poll_timeout();
    const timeval limit = left < 0 ? timeval{} : timeval{left / 1000, std::max(1, left % 1000 * 1000)};
    ::setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    is_connected = connect_to_itself(fd, path);
  } while (!is_connected && errno == EINTR);
  const int reason = errno == EAGAIN ? ETIMEDOUT : errno;
  ::fcntl(fd, F_SETFL, O_NONBLOCK);
  errno = reason;
  return is_connected;
}

}  // namespace

void Stream::set_local_room(int fd) {
  const int bytes = 512 * 1024;
  ::setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &bytes, sizeof bytes);
}

Stream Stream::connect_locally(const Endpoint& to, Deadline deadline, bool& is_pending) {
  const std::string path = local_socket_path(to.key);
  PeerSocket fd = local_socket();
  name_end(fd.get());
  if (!connect_to_itself(fd.get(), path)) {
    is_pending = errno == EAGAIN && deadline.passed();
    if (!is_pending && (errno != EAGAIN || !connect_in_line(fd.get(), path, deadline)))
      throw_system_error("connect");
  }
  set_local_room(fd.get());
  Stream stream(std::move(fd), to);
  stream.is_in_line_ = is_pending;
  return stream;
}

int Stream::connect_locally_again(bool& is_pending) {
  int reason = 0;
  if (is_in_line_ && !connect_to_itself(fd_.get(), local_socket_path(endpoint_.key))) reason = errno;
  is_in_line_ = is_pending = reason == EAGAIN;
  return is_pending ? 0 : reason;
}

/// The socket gets its name when it listens, so no other server takes it for a dead one.
Stream Stream::listen_locally(const Endpoint& at) {
  const std::string path = local_socket_path(at.key);
  Stream stream(local_socket(), at);
  stream.socket_file_ = SocketFile::bind(stream.fd());
  stream.listening_ = std::make_unique<Listening>(stream.fd());
  if (!stream.socket_file_.publish(path)) throw_system_error("listen", EADDRINUSE);
  return stream;
}

}  // namespace qvx

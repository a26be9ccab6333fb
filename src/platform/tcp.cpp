#include "platform/tcp.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

namespace qvx {

void prepare_tcp(int socket) {
  const auto set = [socket](int level, int name, int value) {
    ::setsockopt(socket, level, name, &value, sizeof value);
  };
  // Waiting for more would cost 40 ms an answer.
  set(IPPROTO_TCP, TCP_NODELAY, 1);
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, int(tcp_patience.rest.count()));
  set(IPPROTO_TCP, TCP_KEEPINTVL, int(tcp_patience.pause.count()));
  set(IPPROTO_TCP, TCP_KEEPCNT, tcp_patience.signs);
  // What is on its way is sent again and again, a quarter of an hour long. Shorter pauses make two minutes of
  // that. TCP_USER_TIMEOUT would also end connections whose peers live, but haven't read for so long.
  set(IPPROTO_TCP, TCP_RTO_MAX_MS, int(std::chrono::milliseconds(tcp_patience.pause).count()));
}

int outcome_of_connect(int socket) {
  int error = 0;
  sockaddr_storage own{}, peer{};
  socklen_t size = sizeof error, own_size = sizeof own, peer_size = sizeof peer;
  if (::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) < 0) return errno;
  if (error != 0 || ::getsockname(socket, reinterpret_cast<sockaddr*>(&own), &own_size) < 0 ||
      ::getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &peer_size) < 0 ||
      std::memcmp(&own, &peer, sizeof own) != 0) {
    return error;
  }
  const sockaddr nobody{.sa_family = AF_UNSPEC, .sa_data = {}};
  ::connect(socket, &nobody, sizeof nobody);
  return ECONNREFUSED;
}

}  // namespace qvx

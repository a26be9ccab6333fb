#include "platform/tcp.h"

#include <netinet/in.h>
#include <sys/socket.h>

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

}  // namespace qvx

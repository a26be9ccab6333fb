#include "msg/trusted_server.h"

#include "msg/trace.h"
#include "platform/trust.h"

namespace qvx {

bool is_trusted_server(const Connection& connection) {
  const int socket = [&] {
    const Lock lock = connection.block->lock();
    return connection.stream.fd();
  }();
  const bool is_trusted = is_trusted_server(socket);
  if (!is_trusted) {
    MSG_TRACE(0, "clscconnect: (%p) a stranger listens in the place of a daemon\n",
              static_cast<const void*>(&connection));
  }
  return is_trusted;
}

}  // namespace qvx

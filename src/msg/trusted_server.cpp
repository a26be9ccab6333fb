/*
 * Reads the identity of a stream's peer under the connection's lock, then judges it and traces a
 * refusal with the lock released again.
 */
#include "msg/trusted_server.h"

#include "msg/trace.h"
#include "platform/trust.h"

namespace qvx {

bool is_trusted_server(const Connection& connection) {
  const ServerIdentity server = [&] {
    const Lock lock = connection.block->lock();
    return ServerIdentity(connection.stream.fd());
  }();
  if (server.is_trusted()) return true;
  MSG_TRACE(0, "clscconnect: (%p) a stranger listens in the place of a daemon\n",
            static_cast<const void*>(&connection));
  return false;
}

}  // namespace qvx

#include "zelk/transport/peer.h"

#include "platform/peer_user.h"
#include "platform/trust.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {
namespace {

/// -1 without a connection.
int own_socket(const Endpoint& endpoint) {
  const Module* const transport = endpoint.transport();
  if (!transport) return -1;
  const auto& end = transport->get<NetworkEnd>();
  return end.line && end.flags & NetworkEnd::kConnected ? end.line->fd() : -1;
}

}  // namespace

std::optional<uid_t> peer_user(const Endpoint& endpoint) {
  const int socket = own_socket(endpoint);
  return socket < 0 ? std::nullopt : qvx::peer_user(socket);
}

int socket_of(uint64_t endpoint) {
  const Use use = ObjectTable::find(endpoint);
  const auto found = dynamic_cast<Endpoint*>(use.get());
  if (!found) return -1;
  Work work(*found->context().library);
  const Locked hold(work, *found);
  if (!found->carrier) return own_socket(*found);
  const Locked hold_carrier(work, *found->carrier);
  return own_socket(*found->carrier);
}

bool is_trusted_server(uint64_t endpoint) {
  const int socket = socket_of(endpoint);
  return socket >= 0 && qvx::is_trusted_server(socket);
}

}  // namespace qvx::zelk

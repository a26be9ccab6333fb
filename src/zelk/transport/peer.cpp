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

bool look_at_socket(uint64_t endpoint, const std::function<void(int socket)>& look) {
  const Use use = ObjectTable::find(endpoint);
  const auto found = dynamic_cast<Endpoint*>(use.get());
  if (!found) return false;
  Work work(*found->context().library);
  const Locked hold(work, *found);
  std::optional<Locked> hold_carrier;
  if (found->carrier) hold_carrier.emplace(work, *found->carrier);
  const int socket = own_socket(found->carrier ? *found->carrier : *found);
  if (socket < 0) return false;
  look(socket);
  return true;
}

bool is_trusted_server(uint64_t endpoint) {
  bool is_trusted = false;
  look_at_socket(endpoint, [&](int socket) { is_trusted = qvx::is_trusted_server(socket); });
  return is_trusted;
}

}  // namespace qvx::zelk

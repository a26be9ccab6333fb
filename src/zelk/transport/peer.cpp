/*
 * Answers questions about the far end of a connection by handing its socket to a callback while
 * locks are held. An endpoint with a carrier has the carrier's socket looked at, under the
 * carrier's lock too. Functions that take an endpoint rely on the caller holding its lock; those
 * that take a handle find the endpoint, and the lock is taken for them.
 */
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
  // A line alone doesn't do: a listener, or a connect still under way, has one without kConnected.
  return end.line && end.flags & NetworkEnd::kConnected ? end.line->fd() : -1;
}

/// Lets `look` see the socket of the endpoint, or of that whose connection it shares.
bool look_at_socket(Work& work, const Endpoint& endpoint, const std::function<void(int socket)>& look) {
  // Lives until the function returns, so the carrier stays locked while `look` runs.
  std::optional<Locked> hold_carrier;
  if (endpoint.carrier) hold_carrier.emplace(work, *endpoint.carrier);
  const int socket = own_socket(endpoint.carrier ? *endpoint.carrier : endpoint);
  if (socket >= 0) look(socket);
  return socket >= 0;
}

}  // namespace

// The carrier's accept flags, if there is one, choose between asking for the client's account and
// the server's.
std::optional<uid_t> peer_user(Work& work, const Endpoint& endpoint) {
  const Endpoint& connected = endpoint.carrier ? *endpoint.carrier : endpoint;
  const bool is_server = connected.is(Endpoint::kAcceptPending | Endpoint::kAcceptDone);
  std::optional<uid_t> user;
  look_at_socket(work, endpoint,
                 [&](int socket) { user = is_server ? qvx::peer_user(socket) : server_user(socket); });
  return user;
}

// False without a connection, too, so it doesn't prove that the peer is local.
bool is_peer_elsewhere(Work& work, const Endpoint& endpoint) {
  bool is_elsewhere = false;
  look_at_socket(work, endpoint, [&](int socket) { is_elsewhere = !peer_is_on_this_host(socket); });
  return is_elsewhere;
}

ConnectionEnds connection_ends(Work& work, const Endpoint& endpoint) {
  ConnectionEnds ends(-1);
  look_at_socket(work, endpoint, [&](int socket) { ends = ConnectionEnds(socket); });
  return ends;
}

void note_accepted(Work& work, const Endpoint& endpoint) {
  if (endpoint.is(Endpoint::kSharesConnection)) return;  // its logical endpoints may ask for more
  std::optional<Locked> hold_carrier;
  if (endpoint.carrier) hold_carrier.emplace(work, *endpoint.carrier);
  Module* const transport = (endpoint.carrier ? *endpoint.carrier : endpoint).transport();
  if (transport) transport->get<NetworkEnd>().guest.accept();
}

bool look_at_socket(uint64_t endpoint, const std::function<void(int socket)>& look) {
  const Use use = ObjectTable::find(endpoint);
  // Null for a handle that names another kind of object.
  const auto found = dynamic_cast<Endpoint*>(use.get());
  if (!found) return false;
  Work work(*found->context().library);
  const Locked hold(work, *found);
  return look_at_socket(work, *found, look);
}

bool is_trusted_server(uint64_t endpoint) {
  std::optional<ServerIdentity> server;  // judged without the lock: that may ask the directory of accounts
  look_at_socket(endpoint, [&](int socket) { server.emplace(socket); });
  return server && server->is_trusted();
}

}  // namespace qvx::zelk

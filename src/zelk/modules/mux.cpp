#include "zelk/modules/mux.h"

#include <cstring>

#include "msg/frame.h"
#include "platform/text.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/entries.h"
#include "zelk/modules/rows.h"

namespace qvx::zelk {
namespace {

constexpr auto kLookAgain = std::chrono::seconds(1);

void zelkmodMuxCreate(Work& work, Module& module, const char* name) {
  endpoint_of(module).set(Endpoint::kNoReceives | Endpoint::kNoAccepts | Endpoint::kNeedsConnection |
                          Endpoint::kFailureDisconnects | Endpoint::kMayAccept);
  pass_down<&Operations::create>(work, module, name);
}

void zelkmodMuxInit(Work&, Module& module, Module*) {
  endpoint_of(module).set(Endpoint::kNoReceives | Endpoint::kNoAccepts);
}

/// An address that is copied from a model's (`Endpoint::copy`).
void copy_address(Work&, Module& module, Module* model) {
  module.get<zelkmodMuxAddr>() = model->get<zelkmodMuxAddr>();
}

/// Makes the endpoint one of the connection that a share name names.
void zelkmodMuxBindHelper(Work& work, Module& module, const Address& address) {
  const auto connection =
      zelkmodMuxConn::find(address.matching(work, module).get<zelkmodMuxAddr>().connection);
  if (connection && &connection->shared->context() == &module.owner.context()) {
    const Locked hold(work, *connection->shared);
    if (!connection->shared->is_dying()) {
      connection->shared->watch(work);  // for a new endpoint nobody else does
      return zelkmodMuxConnAttach(work, module, connection);
    }
  }
  refuse(work, zelkretAddressMismatch, "cannot bind to no longer valid shared address addr %s",
         address.text().c_str());
}

/// Makes the shared endpoint, with the other modules that the logical one asks for.
void zelkmodMuxBindInternal(Work& work, Module& module, Address& address, uint32_t flags) {
  Endpoint& endpoint = endpoint_of(module);
  uint32_t shared_flags = (endpoint.creation_flags | flags) & ~ZELK_SHARED;
  if (address.name().type != "clsc") shared_flags |= ZELK_FRAMED;
  const std::string name = attribute_text(work, address, "name");
  const auto shared = make_endpoint(work, endpoint.context(), Site::here(), name.c_str(), shared_flags);
  {
    const Locked hold(work, *shared);
    shared->set(Endpoint::kSharesConnection);
    shared->settings = endpoint.settings;  // from now on its attributes are asked
    try {
      const auto connection = std::make_shared<zelkmodMuxConn>(shared, false);
      zelkmodMuxWatch(connection);
      zelkmodMuxConnAttach(work, module, connection);
      connection->acceptor = {endpoint.shared(), &module};
    } catch (...) {
      shared->retire(work, 0);
      throw;
    }
  }
  module.get<zelkmodMuxEndp>().is_primary = true;
  zelkmodMuxUpdateAddress(work, module);
}

void zelkmodMuxBind(Work& work, Module& module, Address& address, uint32_t flags) {
  if (address.name().type != "mux") return zelkmodMuxBindInternal(work, module, address, flags);
  module.get<zelkmodMuxEndp>().is_secondary = true;
  // Without digits the connect tells which connection it is.
  if (address.matching(work, module).get<zelkmodMuxAddr>().connection)
    zelkmodMuxBindHelper(work, module, address);
}

/// Whether there will be a connection, as far as one can know. Its first endpoint may still look for the
/// host.
bool has_begun(const zelkmodMuxConn& connection) {
  const auto& first = connection.acceptor.endpoint;
  return connection.shared->is(Endpoint::kConnecting) || (first && first->is(Endpoint::kConnecting));
}

/// Who joins hears of the connection's end. But nobody tells him that there will be none, for want of a host.
void look_after_join(Module& module, uint64_t request) {
  const auto look = [&module, request](Work& work, Endpoint& endpoint) {
    Request* const waiting = endpoint.find_request(request);
    const zelkmodMuxConnPointer connection = module.get<zelkmodMuxEndp>().connection;
    if (!waiting || waiting->state != Request::State::pending || !connection) return;
    const Locked hold(work, *connection->shared);
    if (connection->shared->is(Endpoint::kConnecting | Endpoint::kConnected)) return;
    const Outcome outcome = attempt([&] {
      if (!has_begun(*connection)) throw Failure(zelkretFail, "nobody connects any more");
      look_after_join(module, request);
    });
    if (outcome.code) zelkRequestMarkReadyF(work, *waiting, outcome.code, outcome.error);
  };
  Endpoint& endpoint = endpoint_of(module);
  endpoint.context().remind(endpoint, Deadline::after(kLookAgain), look);
}

/// The peer learns of it from the first message.
void join(Work& work, Module& module, Request& request) {
  zelkmodMuxConn& connection = *module.get<zelkmodMuxEndp>().connection;
  const bool is_up = connection.shared->is(Endpoint::kConnected);
  if (!is_up && !has_begun(connection)) {
    refuse(work, zelkretConnectionInvalid, "endp %s joins a connection that nobody has begun",
           module.owner.text().c_str());
  }
  if (!is_up) {
    look_after_join(module, request.number);
    connection.joining.emplace_back(request);
  }
  zelkmodMuxOpen(work, module, 0);
  if (is_up) zelkRequestMarkReadyF(work, request, zelkretSuccess);
}

void zelkmodMuxConnect(Work& work, Module& module, Request& request) {
  Endpoint& endpoint = endpoint_of(module);
  auto& end = module.get<zelkmodMuxEndp>();
  zelkRequestMarkPendingF(work, module, request);
  if (!end.connection) zelkmodMuxBindHelper(work, module, *request.address);
  zelkmodMuxConn& connection = *end.connection;
  const Locked hold(work, *connection.shared);
  if (connection.shared->is(Endpoint::kDisconnected)) {  // nobody would tell the endpoint any more
    refuse(work, connection.shared->lost_code(), "connection no longer valid on endp %s",
           endpoint.text().c_str());
  }
  if (end.is_secondary) return join(work, module, request);
  const auto to = request.address->matching(work, module).get<zelkmodMuxAddr>().transport;
  if (!to) {
    refuse(work, zelkretAddressMismatch, "cannot connect endp %s to itself", endpoint.text().c_str());
  }
  connection.model = Endpoint::duplicate(work, endpoint, Site::here());
  connection.used.insert(kFirstMuxId);
  zelkmodMuxOpen(work, module, kFirstMuxId);
  Asker asker(request);
  const uint64_t number = zelkInternalConnect(work, *connection.shared, *to, nullptr);
  connection.shared->find_request(number)->asker = std::move(asker);
}

void zelkmodMuxListen(Work& work, Module& module, uint32_t flags) {
  const auto& end = module.get<zelkmodMuxEndp>();
  const bool is_connected = endpoint_of(module).is(Endpoint::kConnected);
  if (is_connected && end.is_primary) return;
  if (is_connected || !end.connection || end.is_secondary) {
    refuse(work, zelkretConnectionInvalid, "listen only valid on primary endpoint %s",
           module.owner.text().c_str());
  }
  const Locked hold(work, *end.connection->shared);
  zelkInternalListen(work, *end.connection->shared, flags);
}

void zelkmodMuxAccept(Work& work, Module&, Request&) {
  refuse(work, zelkretNotImplemented, "mux accept invalid");
}
void zelkmodMuxRecv(Work& work, Module&, Request&) {
  refuse(work, zelkretNotImplemented, "mux recv invalid");
}

/// Completes the header that a clsc message begins with.
void zelkmodMuxSendCLSC(Work& work, const zelkmodMuxEndp& end, const Request& request) {
  if (request.length < sizeof(clscmsghdr)) {
    refuse(work, zelkretFail, "send buffer too small endp %s, msgLen %u, msghLen %u",
           request.endpoint.text().c_str(), request.length, uint32_t(sizeof(clscmsghdr)));
  }
  clscmsghdr header;
  std::memcpy(&header, request.data, sizeof header);
  if (header.length != request.length) {
    refuse(work, zelkretFail, "send buffer len %u does not match msghLen %u", request.length, header.length);
  }
  const bool is_first = end.sequence == 1;
  header.flags = is_first ? kMarkedFirst | kFirstOfHandle : kMarkedFirst;
  header.sequence = end.sequence;
  header.connection = *end.id;
  if (is_first) std::memcpy(header.reserved3, &end.uid, sizeof end.uid);
  std::memcpy(const_cast<char*>(request.data), &header, sizeof header);
}

/// Until the shared endpoint is connected, the two sides may still be proving who they are.
void zelkmodMuxSend(Work& work, Module& module, Request& request) {
  auto& end = module.get<zelkmodMuxEndp>();
  if (!end.connection || !end.id || !end.connection->shared->is(Endpoint::kConnected)) {
    refuse(work, zelkretConnectionInvalid, "cannot perform send on unconnected endp %s",
           module.owner.text().c_str());
  }
  zelkRequestMarkPendingF(work, module, request);
  Endpoint& shared = *end.connection->shared;
  const Locked hold(work, shared);
  std::string header;
  if (keeps_clsc_headers(shared)) {
    zelkmodMuxSendCLSC(work, end, request);
  } else {
    header = zelkmodMuxHeader(request.length, end.sequence, *end.id, end.uid, false);
  }
  Asker asker(request);
  Request& carrier = shared.add_request(RequestType::send, nullptr);
  carrier.data = request.data;
  carrier.length = request.length;
  carrier.packet = request.packet;
  carrier.asker = std::move(asker);
  carrier.add_header(header);
  zelkEndpointStartSend(work, carrier);
  ++end.sequence;  // not for one that failed: the peer opens its endpoint with the first message that it gets
}

/// Tells the peer, if its connection goes on. Without the message it would wait for ever: when that can't be
/// sent, the connection ends.
void zelkmodMuxDisconnectMsg(Work& work, Module& module) {
  auto& end = module.get<zelkmodMuxEndp>();
  Endpoint& shared = *end.connection->shared;
  const bool is_up = shared.is(Endpoint::kConnected) && !shared.is(Endpoint::kDisconnected);
  if (!is_up || !end.id || end.connection->ends_as_copy()) return;
  ZELK_TRACE(work, kFieldMux, 4, "sending disconnect message on endp %s", module.owner.text().c_str());
  const Outcome outcome = attempt([&] { zelkmodMuxTellEnd(work, shared, *end.id, end.sequence++, end.uid); });
  if (!outcome.code) return;
  ZELK_TRACE_CODE(work, kFieldMux, 2, outcome.code,
                  "breaking connection due to failed disconnect msg endp %s", module.owner.text().c_str());
  zelkInternalDisconnectF(work, shared);
}

/// After the peer's disconnect the connection stays up until the endpoint is destroyed: the peer may have
/// others that haven't sent anything yet.
void zelkmodMuxDisconnect(Work& work, Module& module) {
  auto& end = module.get<zelkmodMuxEndp>();
  if (!end.connection || std::exchange(end.is_disconnected, true)) return;
  const Locked hold(work, *end.connection->shared);
  zelkmodMuxDisconnectMsg(work, module);
  zelkmodMuxConnDisconnectEndp(work, module);
}

void zelkmodMuxDestroy(Work& work, Module& module) {
  zelkmodMuxConnDetach(work, module);
  pass_down<&Operations::destroy>(work, module);
}

void trace_completed(const Work& work, const Request& request) {
  switch (request.type) {
    case RequestType::connect:
    case RequestType::accept:
      ZELK_TRACE(work, kFieldMux, 4, "[mux]  Completed %s endp %s",
                 request.type == RequestType::connect ? "connect for" : "accept",
                 request.endpoint.text().c_str());
      return;
    case RequestType::send:
    case RequestType::receive:
      ZELK_TRACE(work, kFieldMux, 4, "[mux]  Completed %s req %s",
                 request.type == RequestType::send ? "send" : "receive", request_text(request).c_str());
      return;
    case RequestType::accept_link:
      return;
  }
}

void zelkmodMuxCompleteRequest(Work& work, Module& module, Request& request) {
  ZELK_TRACE(work, kFieldMux, 4, "[mux]  started for req %s", request_text(request).c_str());
  const bool is_new = request.type == RequestType::connect || request.type == RequestType::accept_link;
  if (is_new && request.code == zelkretSuccess) {
    const auto& end = module.get<zelkmodMuxEndp>();
    if (!end.is_secondary) zelkmodMuxUpdateUID(work, module);
    zelkmodMuxUpdateAddress(work, module);
    if (request.type == RequestType::accept_link && end.is_primary)
      endpoint_of(module).set(Endpoint::kListening);
  }
  trace_completed(work, request);
  zelkobj_completeRequest(work, module, request);
}

/// All that the connection brings comes through the shared endpoint.
void zelkmodMuxLook(Work& work, Module& module) {
  const zelkmodMuxConnPointer connection = module.get<zelkmodMuxEndp>().connection;
  if (!connection) return;
  const Locked hold(work, *connection->shared);
  look(work, *connection->shared);
}

// Dumps -----------------------------------------------------------------------------------------------------

constexpr uint16_t kNoId = 0xffff;

std::string member_text(const zelkmodMuxEndp* end, uint16_t id) {
  return format("%p { id %u, seq [ %u : %u ], uid [ 0x%08x : 0x%08x ] }", static_cast<const void*>(end), id,
                end ? end->sequence : 0, end ? end->peer_sequence.load() : 0, end ? end->uid : 0,
                end ? end->peer_uid.load() : 0);
}

void zelkmodMuxConnDump(Work& work, const zelkmodMuxConnPointer& connection) {
  if (!connection) return;
  const Locked hold(work, *connection->shared);
  const auto text = [](const std::shared_ptr<Endpoint>& endpoint) {
    return endpoint ? endpoint->text() : "null";
  };
  dump_line(work, "dumping muxConn %p", static_cast<const void*>(connection.get()));
  dump_line(work, "id      : %u", connection->last_id);
  dump_line(work, "addr    : %s", "null");
  dump_line(work, "endp    : %s", text(connection->shared).c_str());
  dump_line(work, "refEndp : %s", text(connection->model).c_str());
  dump_line(work, "accEndp : %s", text(connection->acceptor.endpoint).c_str());
  dump_line(work, "flags   : 0x%08x",
            (connection->is_accepted ? 1u : 0u) | (connection->shared->is(Endpoint::kMayReceive) ? 2u : 0u));
  dump_list(work, "connList", connection->open, kMostDumped, [](const auto& open) {
    return member_text(&open.second.module->template get<zelkmodMuxEndp>(), open.first);
  });
  std::vector<uint16_t> ended;  // of these only the ids are known
  for (const uint16_t id : connection->taken) {
    if (!connection->open.contains(id)) ended.push_back(id);
  }
  dump_list(work, "disconnList", ended, kMostDumped, [](uint16_t id) { return member_text(nullptr, id); });
}

void zelkmodMuxDump(Work& work, Module& module, uint32_t flags) {
  const auto& end = module.get<zelkmodMuxEndp>();
  dump_line(work, "conn    : %p", static_cast<const void*>(end.connection.get()));
  dump_line(work, "mctx    : %p", static_cast<const void*>(&module));
  dump_line(work, "id      : %u", end.id.value_or(kNoId));
  dump_line(work, "uid     : 0x%08x", end.uid);
  dump_line(work, "uidPeer : 0x%08x", end.peer_uid.load());
  dump_line(work, "seq     : %u", end.sequence);
  dump_line(work, "seqPeer : %u", end.peer_sequence.load());
  const bool has_sent_clsc =
      end.sequence > 1 && end.connection && keeps_clsc_headers(*end.connection->shared);
  dump_line(work, "flags   : 0x%08x",
            (end.is_secondary ? 1u : 0u) | (has_sent_clsc ? 2u : 0u) | (end.is_disconnected ? 4u : 0u) |
                (end.is_primary ? 0x10u : 0u));
  zelkmodMuxConnDump(work, end.connection);
  zelkobj_dump(work, module.below, flags);
}

void dump_address(Work& work, Module& module, uint32_t flags) {
  const auto& data = module.get<zelkmodMuxAddr>();
  const auto connection = zelkmodMuxConn::find(data.connection);
  dump_line(work, "muxAddr : %s", data.transport ? data.transport->text().c_str() : "null");
  dump_line(work, "conn    : %p", static_cast<const void*>(connection.get()));
  zelkmodMuxConnDump(work, connection);
  zelkobj_dump(work, module.below, flags);
}

constexpr Operations kEndpointOperations = {
    .create = {zelkmodMuxCreate},
    .init = {zelkmodMuxInit},
    .destroy = {zelkmodMuxDestroy},
    .disconnect = {zelkmodMuxDisconnect},
    .bind = {zelkmodMuxBind},
    .listen = {zelkmodMuxListen},
    .connect = {zelkmodMuxConnect},
    .accept = {zelkmodMuxAccept},
    .send = {zelkmodMuxSend},
    .recv = {zelkmodMuxRecv},
    .complete_request = {zelkmodMuxCompleteRequest},
    .dump = {zelkmodMuxDump},
    .split_name = {zelkmodMuxSplitName},
    .join_name = {zelkmodMuxJoinNameAddress},
    .look = zelkmodMuxLook,
};
constexpr Operations kAddressOperations = {
    .init = {copy_address},
    .resolve = {zelkmodMuxResolve},
    .dump = {dump_address},
    .split_name = {zelkmodMuxSplitName},
    .join_name = {zelkmodMuxJoinNameAddress},
};

}  // namespace

std::span<const ModuleRow> mux_rows() {
  // What stands below belongs to the shared endpoint.
  static const ModuleRow rows[] = {
      {"mux", "mux", ModuleType::endpoint, kEndpointOperations, mux_endpoint_attributes(),
       make_data<zelkmodMuxEndp>, end_stack},
      {"mux", "mux", ModuleType::address, kAddressOperations, mux_address_attributes(),
       make_data<zelkmodMuxAddr>, end_stack},
  };
  return rows;
}

}  // namespace qvx::zelk

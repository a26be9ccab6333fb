/*
 * Opens connections to peers by exchanging first messages, completes the headers of messages sent,
 * and turns names into their native form for the layers below. zelkmodClscCompleteRequest receives
 * what those layers finish: a new link goes to start, which queues it and sends the first message,
 * and zelkmodClscCheckCompletion releases it once both first messages are through. The link then
 * returns through complete_link, which fills in the address ids, hands it up, opens the state and
 * delivers the receives queued meanwhile. A time limit, a failed first send or a disconnect
 * releases the link with an error code instead.
 */
#include "zelk/modules/clsc.h"

#include <unistd.h>

#include <cstring>

#include "msg/frame.h"
#include "platform/random.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/core/value.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/endpoint.h"
#include "zelk/modules/rows.h"

// Talks to peers of the message layer. Both sides of a new connection introduce themselves with a first
// message; until both have gone through, the connection and whatever comes behind them are held back.

namespace qvx::zelk {
namespace {

// What is kept for an endpoint. start moves the state from fresh to starting,
// zelkmodClscCheckCompletion to introduced, and complete_link to open after the link has gone up.
struct zelkmodClscEndp final : ModuleData {
  enum class State { fresh, starting, introduced, open };

  State state = State::fresh;
  // Either may be set first; the second one releases the link.
  bool has_sent = false, has_peers = false;  ///< the two first messages
  bool has_peer_left = false;                ///< it said so
  // `sequence` is the number for the next message sent, `peer_sequence` that of the last one
  // delivered. `uid` is drawn by start, and `peer_uid` comes from the stamp of the peer's first
  // message.
  uint32_t connection = 0, sequence = 0, peer_sequence = 0;
  uint32_t uid = 0, peer_uid = 0;
  RequestQueue link;  ///< what told of the connection, while that is held back
  RequestQueue held;  ///< messages
};

// What is kept for an address; zelkmodClscSetAddressIds fills it when a connection completes.
struct zelkmodClscAddr final : ModuleData {
  ClscId id;
};

bool is_endpoint(const Module& module) { return module.owner.kind().type == zelktypeEndpoint; }

// An endpoint builds its id from its present state, an address returns the stored one. The kind is
// checked first, because the two kinds of module hold different data.
ClscId id_of(const Module& module) {
  if (!is_endpoint(module)) return module.get<zelkmodClscAddr>().id;
  const auto& end = module.get<zelkmodClscEndp>();
  return {endpoint_of(module).peer_process, end.uid, end.peer_uid, end.connection};
}

// Copies the header out, since the bytes of a message need not be aligned for it. The caller must
// have checked that a whole header is there, as zelkmodClscSend and zelkmodClscCompleteRecv do.
clscmsghdr header_of(const char* message) {
  clscmsghdr header;
  std::memcpy(&header, message, sizeof header);
  return header;
}

// A new connection ------------------------------------------------------------------------------------------

void zelkmodClscFailRequest(Work& work, const zelkmodClscEndp& end, uint32_t code, int error = 0) {
  // Marking a request ready takes it out of its queue, so a second failure, or the reminder after
  // a success, finds no link and does nothing.
  if (Request* const link = end.link.front()) zelkRequestMarkReadyF(work, *link, code, error);
}

// The link may be gone by now, after a timeout or a failure, and then the state stays as it is.
// Otherwise the link comes back through zelkmodClscCompleteRequest as a success and reaches
// complete_link.
void zelkmodClscCheckCompletion(Work& work, zelkmodClscEndp& end) {
  if (!end.has_sent || !end.has_peers || !end.link.front()) return;
  end.state = zelkmodClscEndp::State::introduced;
  zelkRequestMarkReadyF(work, *end.link.front(), zelkretSuccess);
}

/// No caller sees an accepted connection before its peer has introduced itself, so nobody else can end it.
void limit_time(Module& module) {
  Endpoint& endpoint = endpoint_of(module);
  // The patience is read when the link begins, so a later change doesn't touch this reminder.
  endpoint.context().remind(endpoint, Deadline::after(clsc_patience.load()),
                            [&module](Work& work, Endpoint&) {
                              zelkmodClscFailRequest(work, module.get<zelkmodClscEndp>(), zelkretTimeout);
                            });
}

void zelkmodClscSend(Work& work, Module& module, Request& request);

void send_first_message(Work& work, Module& module) {
  Endpoint& endpoint = endpoint_of(module);
  // The module enters itself as the top of the request, by which zelkmodClscCompleteRequest later
  // tells it from the caller's requests.
  Request& request = endpoint.add_request(RequestType::send, &module);
  try {
    const bool is_shared = endpoint.is(Endpoint::kSharesConnection);
    const clscmsghdr message =
        own_message(kConnectMessage, is_shared ? kFirstOfHandle | kMarkedFirst : kFirstOfHandle);
    // `message` is a local variable, so the request keeps a copy of its bytes for as long as the
    // send lasts.
    request.owned.assign(reinterpret_cast<const char*>(&message), sizeof message);
    request.data = request.owned.data();
    request.length = sizeof message;
    // Goes through the module's own send, which adds the stamp and replaces a sequence or
    // connection of zero by the 1 that start has set.
    zelkmodClscSend(work, module, request);
  } catch (...) {
    // The request would otherwise stay with the endpoint. The exception goes on to start, which
    // turns it into the link's failure.
    endpoint.retire_request(work, request);
    throw;
  }
}

void start(Work& work, Module& module, Request& link) {
  auto& end = module.get<zelkmodClscEndp>();
  end.state = zelkmodClscEndp::State::starting;
  zelkRequestMarkPendingF(work, module, link);
  // The link is queued before the first message goes out: should that send complete at once,
  // zelkmodClscCheckCompletion has to find the link here.
  end.link.push_back(link);
  const Outcome outcome = attempt([&] {
    // These numbers must stand before send_first_message, which puts them into the header.
    end.connection = end.sequence = 1;
    end.uid = random_number<uint32_t>();
    if (link.type == RequestType::accept_link) limit_time(module);
    send_first_message(work, module);
  });
  if (!outcome.code) return;
  ZELK_TRACE_CODE(work, kFieldClsc, 2, outcome.code, "failed to allocate clsc send request");
  zelkmodClscFailRequest(work, end, outcome.code, outcome.error);
}

// The two addresses get mirrored ids. With an own uid of 5 and a peer uid of 9, the local address
// holds this process with 5 and 9, the remote one the peer's process with 9 and 5.
void zelkmodClscSetAddressIds(Work& work, Module& module) {
  const auto set = [&](Address& address, const ClscId& id) {
    const Locked hold(work, address);
    address.matching(work, module).get<zelkmodClscAddr>().id = id;
  };
  const ClscId id = id_of(module);
  set(*endpoint_of(module).local_address, {uint32_t(::getpid()), id.uid, id.peer_uid});
  set(*endpoint_of(module).remote_address, {id.process, id.peer_uid, id.uid});
}

// Messages --------------------------------------------------------------------------------------------------

/// Completes the header in the caller's memory.
void zelkmodClscSend(Work& work, Module& module, Request& request) {
  // header_of reads a whole header, so a shorter message has to be refused first.
  if (request.length < sizeof(clscmsghdr))
    refuse(work, zelkretFail, "invalid CLSC msg size, len %u", request.length);
  auto& end = module.get<zelkmodClscEndp>();
  clscmsghdr header = header_of(request.data);
  header.stamp = end.uid;
  // Numbers that the caller has filled in are kept, and the counter then stands still. With the
  // counter at 7, a zero becomes 7 and the next zero 8.
  if (header.sequence == 0) header.sequence = end.sequence++;
  if (header.connection == 0) header.connection = uint16_t(end.connection);
  // Writes through a pointer to const, so the memory behind request.data must be writable.
  std::memcpy(const_cast<char*>(request.data), &header, sizeof header);
  request.packet.sequence = int32_t(header.sequence);
  pass_down<&Operations::send>(work, module, request);
}

void take_first_message(Work& work, Module& module, Request& request) {
  auto& end = module.get<zelkmodClscEndp>();
  const clscmsghdr header = header_of(request.bytes());
  // Both the type and the flag are required: a connect message without kFirstOfHandle is refused
  // as well.
  if (header.type != kConnectMessage || !(header.flags & kFirstOfHandle)) {
    refuse(work, zelkretProtocolFailed, "peer begins with msg type %u, flags 0x%x, endp %s", header.type,
           header.flags, module.owner.text().c_str());
  }
  end.has_peers = true;
  // Has to be stored before zelkmodClscCheckCompletion, since the released link takes its address
  // ids from it.
  end.peer_uid = header.stamp;
  ZELK_TRACE(work, kFieldClsc, 4, "CLSC recved 1st message, hdr flags 0x%x, endp %s", header.flags,
             module.owner.text().c_str());
  zelkmodClscCheckCompletion(work, end);
  // The first message is meant for this module, so its request ends here and doesn't go up.
  request.endpoint.retire_request(work, request);
}

/// Hands a message up. One that says that the peer leaves becomes the end of the connection.
void deliver(Work& work, Module& module, Request& request) {
  auto& end = module.get<zelkmodClscEndp>();
  const clscmsghdr header = header_of(request.bytes());
  // The peer's leaving message itself goes up as zelkretConnectionLost, and what follows it as
  // zelkretConnectionClosed. In both cases peer_sequence keeps the number of the last ordinary
  // message.
  if (end.has_peer_left) {
    request.code = zelkretConnectionClosed;
  } else if (header.flags & kDisconnect) {
    ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  DISCONNECTMSG req %s", request_text(request).c_str());
    end.has_peer_left = true;
    request.code = zelkretConnectionLost;
  } else {
    end.peer_sequence = header.sequence;
    request.packet.sequence = int32_t(header.sequence);
    ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  Completed receive %s", request_text(request).c_str());
  }
  zelkobj_completeRequest(work, module, request);
}

void zelkmodClscCompleteRecv(Work& work, Module& module, Request& request) {
  constexpr uint32_t kLeast = sizeof(clscmsghdr);
  if (request.moved < kLeast) {  // below there may be no framing
    ZELK_TRACE(work, kFieldClsc, 2, "hdr len mismatch hdr %u < minLen %u ,req %s", request.moved, kLeast,
               request_text(request).c_str());
    request.code = zelkretProtocolFailed;
    return zelkobj_completeRequest(work, module, request);
  }
  auto& end = module.get<zelkmodClscEndp>();
  // The first message is told by `has_peers` alone. Later ones wait until the state is open, for
  // instance when the peer sends on before this side's first message has completed.
  if (!end.has_peers) return take_first_message(work, module, request);
  if (end.state == zelkmodClscEndp::State::open) return deliver(work, module, request);
  ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  defer received req %s", request_text(request).c_str());
  zelkRequestMarkPendingF(work, module, request);
  end.held.push_back(request);
}

/// In their order, and before anything that has come since.
void zelkmodClscCompletePending(Work& work, Module& module) {
  auto& end = module.get<zelkmodClscEndp>();
  while (Request* const request = end.held.front()) {
    // Taken out before deliver, which gives the request away; after that the queue must not refer
    // to it.
    RequestQueue::remove(*request);
    ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  to complete pending req %s", request_text(*request).c_str());
    // An exception ends just the request it came from, and the loop goes on with the next one.
    const Outcome outcome = attempt([&] { deliver(work, module, *request); });
    if (outcome.code) zelkRequestMarkReadyF(work, *request, outcome.code, outcome.error);
  }
}

void complete_link(Work& work, Module& module, Request& request) {
  auto& end = module.get<zelkmodClscEndp>();
  // A link comes here twice: first fresh, to be held by start, and again when
  // zelkmodClscCheckCompletion has released it.
  if (end.state == zelkmodClscEndp::State::fresh) return start(work, module, request);
  ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  Completed %s for endp %s",
             request.type == RequestType::connect ? "connect " : "accept link", module.owner.text().c_str());
  // Done before the link goes up, so that the caller finds the ids in place.
  zelkmodClscSetAddressIds(work, module);
  zelkobj_completeRequest(work, module, request);
  // Set after the link has gone up, so that no message overtakes the connection it belongs to.
  end.state = zelkmodClscEndp::State::open;
  zelkmodClscCompletePending(work, module);
}

void zelkmodClscCompleteRequest(Work& work, Module& module, Request& request) {
  ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  started for req %s", request_text(request).c_str());
  auto& end = module.get<zelkmodClscEndp>();
  if (request.top == &module) {  // the first message
    ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  callback for req %s, endp %p, cookie %p",
               request_text(request).c_str(), static_cast<void*>(&request.endpoint), nullptr);
    if (request.has_failed()) {
      ZELK_TRACE(work, kFieldClsc, 2, "async request failed req %s", request_text(request).c_str());
      // When the first message fails, the link fails with the same code. The message's own request
      // still runs on to the common end of this method, as do failed requests of other kinds.
      zelkmodClscFailRequest(work, end, request.code, request.error);
    } else {
      end.has_sent = true;
      zelkmodClscCheckCompletion(work, end);
    }
  } else if (request.code == zelkretSuccess) {
    switch (request.type) {
      case RequestType::connect:
      case RequestType::accept_link:
        return complete_link(work, module, request);
      case RequestType::receive:
        return zelkmodClscCompleteRecv(work, module, request);
      case RequestType::accept:
        ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  Completed accept for endp %s", module.owner.text().c_str());
        break;
      case RequestType::send:
        ZELK_TRACE(work, kFieldClsc, 4, "[clsc]  Completed send req %s", request_text(request).c_str());
        break;
    }
  }
  zelkobj_completeRequest(work, module, request);
}

void zelkmodClscDisconnect(Work& work, Module& module) {
  pass_down<&Operations::disconnect>(work, module);
  auto& end = module.get<zelkmodClscEndp>();
  // Asked after the layers below have disconnected, so that the code reflects what that did. The
  // loop ends because marking a request ready removes it from `held`; the link follows after the
  // messages.
  const uint32_t code = endpoint_of(module).lost_code();
  while (Request* const request = end.held.front()) zelkRequestMarkReadyF(work, *request, code);
  zelkmodClscFailRequest(work, end, code);
}

// Names -----------------------------------------------------------------------------------------------------

void zelkmodClscCreate(Work& work, Module& module, const char* name) {
  endpoint_of(module).set(Endpoint::kClscCompatible);
  pass_down<&Operations::create>(work, module, zelkmodClscAddressToNative(work, name).c_str());
}

// Nothing is taken over from a source, as what this module keeps belongs to a single connection.
void zelkmodClscInit(Work&, Module& module, Module*) { endpoint_of(module).set(Endpoint::kClscCompatible); }

void zelkmodClscResolve(Work& work, Module& module, const char* name, uint32_t flags) {
  pass_down<&Operations::resolve>(work, module, zelkmodClscAddressToNative(work, name).c_str(), flags);
}

void zelkmodClscJoinName(Work& work, Module& module, std::string& name, const char* type, const char* host,
                         const char* port, size_t room) {
  if (!*type)  // asked by the network, which knows nothing of such names
    return pass_down<&Operations::join_name>(work, module, name, type, host, port, room);
  name = zelkmodClscAddressFromParts(work, kClscTransport, host, port, id_of(module), room);
}

// Puts the native form in place of the name and lists the modules to stand below. An endpoint gets
// "packet" and then the type of the native name, an address just that type. A null name counts as
// an empty one.
void rewrite_name(Work& work, const ModuleRow& row, const char* name, NameRecord& record) {
  record.name = zelkmodClscAddressToNative(work, name ? name : "");
  if (row.type == ModuleType::endpoint) record.below.push_back("packet");
  record.below.push_back(split_type_name(work, record.name->c_str()).type);
}

// Attributes ------------------------------------------------------------------------------------------------

const char* kind_of(const Module& module) { return is_endpoint(module) ? "endp" : "addr"; }

// Returns for a read. For a write refuse doesn't return, so the code after this call deals with
// reads alone.
void check_writes(const Work& work, const Module& module, const char* what, const AttributeCall& call) {
  if (!call.is_set) return;
  refuse(work, zelkretPermissions, "cannot write to clsc %s %s %s", what, kind_of(module),
         module.owner.text().c_str());
}

uint32_t clsc_id(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  check_writes(work, module, "id", call);
  const ClscId id = id_of(module);
  // Reported before the checks below, so a caller with the wrong type or too small a buffer still
  // learns the size.
  if (call.needed) *call.needed = sizeof id;
  if (call.kind != zelktypeNative) {
    refuse(work, zelkretInvalidType, "cannot convert non native type %s, %s %s", type_text(call.kind).c_str(),
           kind_of(module), module.owner.text().c_str());
  }
  if (!call.value || call.length < sizeof id) {
    refuse(work, zelkretMoreData, "buffer too small to hold clsc id len %u, need %u, %s %s", call.length,
           uint32_t(sizeof id), kind_of(module), module.owner.text().c_str());
  }
  std::memcpy(call.value, &id, sizeof id);
  return zelkretSuccess;
}

uint32_t clsc_type(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  check_writes(work, module, "type", call);
  if (is_endpoint(module))
    return answer_text(work, call, attribute_text(work, *endpoint_of(module).local_address, "name"));
  // The address's name is turned into its native form first, since the type wanted is that of the
  // transport below.
  const std::string native = zelkmodClscAddressToNative(
      work, attribute_text(work, static_cast<ModuleObject&>(module.owner), "name"));
  return answer_text(work, call, split_type_name(work, native.c_str()).type);
}

// Endpoints and addresses share this table, so the handlers have to tell the two kinds apart.
constexpr Attribute kAttributes[] = {
    {"clsc.id", zelktypeNative, sizeof(ClscId), clsc_id},
    {"clsc.type", zelktypeString, 256, clsc_type},
};

// Dumps -----------------------------------------------------------------------------------------------------

uint32_t shown_flags(const Module& module) {
  const auto& end = module.get<zelkmodClscEndp>();
  // Indexed by the state, so the order of the enum matters. An open connection with both first
  // messages through shows 0x18 | 0x1 | 0x2 = 0x1b, and 0x5b once the peer has said that it
  // leaves.
  constexpr uint32_t kStates[] = {0, 0, 0x8, 0x18};
  return kStates[size_t(end.state)] | (end.has_peers ? 0x1u : 0u) | (end.has_sent ? 0x2u : 0u) |
         (endpoint_of(module).is(Endpoint::kDisconnected) ? 0x4u : 0u) | (end.has_peer_left ? 0x40u : 0u);
}

void zelkmodClscDumpEndpoint(Work& work, Module& module, uint32_t flags) {
  const auto& end = module.get<zelkmodClscEndp>();
  // Taken once, so that the short list and the full one below show the same requests.
  const std::vector<const Request*> held = end.held.all();
  dump_line(work, "connId    : %u", end.connection);
  dump_line(work, "seqNo     : %u", end.sequence);
  dump_line(work, "seqNoPeer : %u", end.peer_sequence);
  dump_line(work, "uid       : 0x%08x", end.uid);
  dump_line(work, "uidPeer   : 0x%08x", end.peer_uid);
  dump_line(work, "req       : %s", end.link.front() ? request_text(*end.link.front()).c_str() : "null");
  dump_line(work, "flags     : 0x%08x", shown_flags(module));
  dump_list(work, "reqList", held, kMostDumped,
            [](const Request* request) { return request_text(*request); });
  dump_whole_list(work, "reqList", held, kMostDumped, flags,
                  [&](const Request* request) { dump_request(work, *request, flags); });
  zelkobj_dump(work, module.below, flags);
}

void dump_address(Work& work, Module& module, uint32_t flags) {
  const ClscId& id = module.get<zelkmodClscAddr>().id;
  dump_line(work, "uid     : 0x%08x", id.uid);
  dump_line(work, "uidPeer : 0x%08x", id.peer_uid);
  zelkobj_dump(work, module.below, flags);
}

// -----------------------------------------------------------------------------------------------------------

constexpr Operations kEndpointOperations = {
    .create = {zelkmodClscCreate},
    .init = {zelkmodClscInit},
    .disconnect = {zelkmodClscDisconnect},
    .send = {zelkmodClscSend},
    .complete_request = {zelkmodClscCompleteRequest},
    .dump = {zelkmodClscDumpEndpoint},
    .split_name = {zelkmodClscSplitName},
    .join_name = {zelkmodClscJoinName},
};
// An address takes no part in the traffic, so it has no operations for sending, completing or
// disconnecting.
constexpr Operations kAddressOperations = {
    .resolve = {zelkmodClscResolve},
    .dump = {dump_address},
    .split_name = {zelkmodClscSplitName},
    .join_name = {zelkmodClscJoinName},
};

// The rows share a name and differ by type. The data made must fit the type, because id_of picks
// what to read by is_endpoint.
constexpr ModuleRow kRows[] = {
    {"clsc", "clsc", ModuleType::endpoint, kEndpointOperations, kAttributes, make_data<zelkmodClscEndp>,
     rewrite_name},
    {"clsc", "clsc", ModuleType::address, kAddressOperations, kAttributes, make_data<zelkmodClscAddr>,
     rewrite_name},
};

}  // namespace

std::span<const ModuleRow> clsc_rows() { return kRows; }

}  // namespace qvx::zelk

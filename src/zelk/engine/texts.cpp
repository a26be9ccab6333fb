#include <algorithm>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/entries.h"

// What objects look like in traces. Nothing here takes an object's lock: the thread that asks may hold
// others.

namespace qvx::zelk {
namespace {

constexpr size_t kMostCounted = 100;

uint32_t counted(size_t count) { return uint32_t(std::min(count, kMostCounted)); }

std::string name_text(const Address& address, bool is_stale) {
  if (is_stale || address.address_flags & Address::kStale) return "(invalid)";
  if (address.is_dying()) return "(dying)";
  const Address::Name name = address.name();
  return join_address(name.type, name.host, name.port);
}

}  // namespace

const char* kind_name(RequestType type) {
  constexpr const char* kNames[] = {"zelkRequest",     "zelkConnectRequest", "zelkAcceptRequest",
                                    "zelkSendRequest", "zelkReceiveRequest", "zelkAcceptLinkRequest"};
  return kNames[uint32_t(type)];
}

const ObjectKind& Context::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkCntx", zelktypeContext};
  return kKind;
}
const ObjectKind& Endpoint::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkEndp", zelktypeEndpoint};
  return kKind;
}
const ObjectKind& Address::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkAddr", zelktypeAddress};
  return kKind;
}
const ObjectKind& Container::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkCont", zelktypeContainer};
  return kKind;
}
const ObjectKind& BufferObject::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkBuff", zelktypeObject};
  return kKind;
}

std::string Context::text() const {
  const Counts now = counts();
  return format(
      "%p [%s] { %s : traceLevel %d, fieldLevel 0x%x, numDead %u, numPending %u, numZombie %u, numObj %u, "
      "numWait %u, "
      "numReady %u, wobj %p, hgid %s, flags 0x%x, objFlags 0x%x }",
      static_cast<const void*>(this), oid_text(id).c_str(), kind().name, library->trace_level(),
      library->field_mask(), 0u, 0u, 0u, now.objects, now.waiting, 0u, static_cast<const void*>(nullptr),
      oid_text(ha_group).c_str(), context_flags.load(), flags.load());
}

std::string Endpoint::text() const {
  const Shown shown = shown_counts();
  return format(
      "%p [%s] { %s : localAddr '%s', remoteAddr '%s', numPend %u, numReady %u, numDone %u, numDead %u, "
      "numTransfer "
      "%u, objFlags 0x%x, pidPeer %u, readyRef %p, ready %d, wobj %p, sendp %pflags 0x%x, usrFlags 0x%x }",
      static_cast<const void*>(this), oid_text(id).c_str(), kind().name,
      name_text(*local_address, is(kLocalNameStale)).c_str(),
      name_text(*remote_address, is(kPeerNameStale)).c_str(), counted(shown.pending), counted(shown.ready),
      counted(shown.done), 0u, counted(shown.entrusted), flags.load(), peer_process.load(),
      static_cast<const void*>(nullptr), shown.has_something, static_cast<const void*>(nullptr),
      static_cast<const void*>(nullptr), endpoint_flags.load(), creation_flags);
}

std::string Address::text() const {
  return format("%p [%s] { %s : name '%s', objFlags 0x%x, addrFlags 0x%x }", static_cast<const void*>(this),
                oid_text(id).c_str(), kind().name, name_text(*this, false).c_str(), flags.load(),
                address_flags.load());
}

std::string Container::text() const {
  return format("%p [%s] { %s : numObj %u, wobj %p, objFlags 0x%x }", static_cast<const void*>(this),
                oid_text(id).c_str(), kind().name, counted(count_members()),
                static_cast<const void*>(nullptr), flags.load());
}

std::string BufferObject::text() const {
  return format("%p [%s] { %s : len %u, usedLen %u, objFlags 0x%x }", static_cast<const void*>(this),
                oid_text(id).c_str(), kind().name, buffer_.size(), used(), flags.load());
}

std::string request_text(const Request& request) {
  const auto end = format("parentEndp %p, ret %s, objFlags 0x%x, reqFlags 0x%x }",
                          static_cast<const void*>(&request.endpoint), code_text(request.code).c_str(), 0u,
                          request.shown_flags());
  const auto address = request.address ? name_text(*request.address, false) : std::string();
  std::string middle;
  switch (request.type) {
    case RequestType::accept:
      middle = format("newEndp %p, linkReq %p, ", static_cast<const void*>(request.accepted.get()),
                      static_cast<const void*>(nullptr));
      break;
    case RequestType::accept_link:
      middle = format("linkReq %p, item %p, ", static_cast<const void*>(nullptr),
                      static_cast<const void*>(nullptr));
      break;
    case RequestType::receive:
      middle = format("peerName '%s', data %p, len %u, olen %u, off %u, ", request.name,
                      static_cast<const void*>(request.bytes()), request.room_for_bytes(), request.moved,
                      request.taken);
      break;
    case RequestType::send:
      middle = format("addr '%s', data %p, len %u, olen %u, ", address.c_str(),
                      static_cast<const void*>(request.data), request.length, request.moved);
      break;
    case RequestType::connect:
      middle = format("addr '%s', ", address.c_str());
      break;
  }
  return format("%p [%s] { %s : %s%s", static_cast<const void*>(&request), oid_text(request.number).c_str(),
                kind_name(request.type), middle.c_str(), end.c_str());
}

std::string zelkreqinfoToString(Work& work, const zelkreqinfo& record) {
  const auto attribute = [&](uint64_t handle, const char* name) -> std::string {
    const Use use = ObjectTable::find(handle);
    const auto object = dynamic_cast<ModuleObject*>(use.get());
    std::string text;
    if (object && !object->is_dying()) attempt([&] { text = attribute_text(work, *object, name); });
    return text;
  };
  std::string peer, accepted, tail;
  if (record.type == zelkreqtypeSend || record.type == zelkreqtypeRecv)
    tail = format(", buf %p, len %u, olen %u", record.buf, record.len, record.olen);
  switch (record.type) {
    case zelkreqtypeSend:
      peer = record.addr ? attribute(record.addr, "name") : attribute(record.endp, "peerName");
      break;
    case zelkreqtypeRecv:
      peer = record.name;
      break;
    case zelkreqtypeConnect:
      peer = attribute(record.addr, "name");
      break;
    case zelkreqtypeAccept:
      peer = attribute(record.endpA, "peerName");
      accepted = ", endpA " + oid_text(record.endpA);
      break;
  }
  const std::string head =
      format("%p { type %s, endp %s, ret %s", static_cast<const void*>(&record),
             zelkreqtypeTranslate(record.type), oid_text(record.endp).c_str(), zelkretTranslate(record.ret));
  const std::string local = attribute(record.endp, "name");
  if (peer.empty()) return head + accepted + ", local '" + local + "'," + tail + " }";
  return head + accepted + ", local '" + local + "', peer '" + peer + "'" + tail + " }";
}

}  // namespace qvx::zelk

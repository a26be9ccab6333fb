#include <cstdio>
#include <cstring>

#include "platform/text.h"
#include "platform/thread_id.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/entries.h"
#include "zelk/modules/mux.h"

// Names and attributes of logical endpoints. A share name is the identity of a connection in this process:
// "mux://" and 16 hexadecimal digits.

namespace qvx::zelk {
namespace {

uint32_t share_name(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  if (call.is_set) return zelkretPermissions;
  const auto& connection = module.get<zelkmodMuxEndp>().connection;
  return answer_text(work, call, "mux://" + zelkmodMuxConnToString(connection ? connection->identity() : 0));
}

/// The endpoint's own, in the modules below.
uint32_t own(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  return zelkobj_attribute(work, module.below, call);
}

uint32_t forward(Work& work, const zelkmodMuxConnPointer& connection, const AttributeCall& call) {
  if (call.kind != zelktypeNative && call.kind != zelktypeString) return zelkretTypeMismatch;
  if (!connection) return zelkretInvalidAttribute;
  const Locked hold(work, *connection->shared);
  return zelkobj_attribute(work, connection->shared->top(), call);
}

/// All other attributes are those of the shared endpoint.
uint32_t endpoint_attribute(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  return forward(work, module.get<zelkmodMuxEndp>().connection, call);
}
uint32_t address_attribute(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  return forward(work, zelkmodMuxConn::find(module.get<zelkmodMuxAddr>().connection), call);
}

constexpr Attribute kEndpointAttributes[] = {
    {"shareName", zelktypeString, 256, share_name},
    {"timeout.syncRecv", zelktypeNumber, 4, own},
    {"timeout.syncSend", zelktypeNumber, 4, own},
    {"timeout.syncConnect", zelktypeNumber, 4, own},
    {"timeout.syncAccept", zelktypeNumber, 4, own},
    {"", uint32_t(zelktypeUnknown), 0, endpoint_attribute, Attribute::kAnyName},
};
constexpr Attribute kAddressAttributes[] = {
    {"", uint32_t(zelktypeUnknown), 0, address_attribute, Attribute::kAnyName},
};

}  // namespace

std::span<const Attribute> mux_endpoint_attributes() { return kEndpointAttributes; }
std::span<const Attribute> mux_address_attributes() { return kAddressAttributes; }

std::string zelkmodMuxConnToString(uint64_t identity) {
  return format("%08x%08x", uint32_t(identity >> 32), uint32_t(identity));
}

uint64_t zelkmodMuxConnFromString(const Work& work, const char* name) {
  const auto [type, digits] = split_type_name(work, name);
  if (!iequals(type, "mux"))
    refuse(work, zelkretFail, "invalid shared name conversion, name '%s'", shown(name));
  uint32_t high = 0, low = 0;
  std::sscanf(std::string(digits).c_str(), "%8x%8x", &high, &low);
  return uint64_t(high) << 32 | low;
}

void zelkmodMuxResolve(Work& work, Module& module, const char* name, uint32_t flags) {
  auto& data = module.get<zelkmodMuxAddr>();
  if (static_cast<Address&>(module.owner).name().type == "mux") {
    data.connection = zelkmodMuxConnFromString(work, name);
    return;
  }
  const auto transport = make_address(work, module.owner.context(), Site::here(), name, 0);
  zelkInternalResolve(work, *transport, flags);
  data.transport = transport;
}

void zelkmodMuxSplitName(Work& work, Module& module, const char* rest, const char* type, NameParts& parts) {
  if (!std::strcmp(type, "clsc")) return zelkmodClscSplitName(work, module, rest, type, parts);
  pass_down<&Operations::split_name>(work, module, rest, type, parts);
}

void zelkmodMuxJoinNameAddress(Work& work, Module& module, std::string& name, const char* type,
                               const char* host, const char* port, size_t room) {
  if (std::strcmp(type, "clsc") != 0)
    return pass_down<&Operations::join_name>(work, module, name, type, host, port, room);
  const bool is_address = module.owner.kind().type == zelktypeAddress;
  const ClscId id = is_address ? module.get<zelkmodMuxAddr>().id : ClscId();
  name = zelkmodClscAddressFromParts(work, kClscTransport, host, port, id, room);
}

void zelkmodMuxUpdateUID(Work& work, Module& module) {
  auto& end = module.get<zelkmodMuxEndp>();
  Endpoint& shared = *end.connection->shared;
  if (!keeps_clsc_headers(shared)) return;
  ClscId id;
  const Locked hold(work, shared);
  const uint32_t code =
      zelkobj_attribute(work, shared.top(), {"clsc.id", zelktypeNative, &id, sizeof id, nullptr, false});
  if (code != zelkretSuccess) return;  // nobody has introduced himself on this connection
  end.uid = id.uid;
  end.peer_uid = id.peer_uid;
}

void zelkmodMuxUpdateAddress(Work& work, Module& module) {
  Endpoint& endpoint = endpoint_of(module);
  const auto& end = module.get<zelkmodMuxEndp>();
  const Endpoint& shared = *end.connection->shared;
  endpoint.peer_process = shared.peer_process.load();
  const auto copy = [&](Address& address, const Address& from, const ClscId& id) {
    Address::Name name = from.name();
    if (name.type.empty()) return;  // nobody's yet
    const Locked hold(work, address);
    address.set_name(std::move(name));
    address.matching(work, module).get<zelkmodMuxAddr>().id = id;
  };
  copy(*endpoint.local_address, *shared.local_address, {uint32_t(process_id()), end.uid, end.peer_uid});
  copy(*endpoint.remote_address, *shared.remote_address, {endpoint.peer_process, end.peer_uid, end.uid});
}

}  // namespace qvx::zelk

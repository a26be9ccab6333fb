#include <cstring>

#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/core/value.h"
#include "zelk/engine/endpoint.h"
#include "zelk/modules/rows.h"
#include "zelk/transport/peer.h"

// The top of every stack: it keeps an endpoint's state in step with what the modules below did, ends
// requests, and has the names of endpoints and addresses.

namespace qvx::zelk {
namespace {

constexpr size_t kMostName = 1024;

Address& address_of(const Module& module) { return static_cast<Address&>(module.owner); }

void zelkmodHeadDisconnect(Work& work, Module& module) {
  pass_down<&Operations::disconnect>(work, module);
  if (module.owner.kind().type == zelktypeEndpoint) endpoint_of(module).set(Endpoint::kDisconnected);
}

void zelkmodHeadBind(Work& work, Module& module, Address& address, uint32_t flags) {
  pass_down<&Operations::bind>(work, module, address, flags);
  endpoint_of(module).set(Endpoint::kBound);
  zelkEndpointSetupReceive(work, endpoint_of(module));
}

void zelkmodHeadListen(Work& work, Module& module, uint32_t flags) {
  pass_down<&Operations::listen>(work, module, flags);
  endpoint_of(module).set(Endpoint::kListening);
  zelkEndpointSetupAccept(work, endpoint_of(module));
}

void zelkmodHeadCompleteRequest(Work& work, Module& module, Request& request) {
  Endpoint& endpoint = endpoint_of(module);
  const bool is_success = request.code == zelkretSuccess;
  switch (request.type) {
    case RequestType::connect:
      if (is_success) {
        endpoint.disconnect_code = zelkretSuccess;
        endpoint.set(Endpoint::kConnected);
        endpoint.clear(Endpoint::kConnecting);
      }
      ZELK_TRACE(work, kFieldHead, 5, "completed connect on endp %s", endpoint.text().c_str());
      break;
    case RequestType::accept:
      if (is_success) ZELK_TRACE(work, kFieldHead, 5, "completed accept on endp %s", endpoint.text().c_str());
      break;
    case RequestType::receive:
      if (is_success && PacketInfo::is_traced(work)) {
        request.packet.add_user_bytes(work, request.bytes(), request.moved);
        if (request.packet.sequence == -1) request.packet.sequence = int32_t(endpoint.next_receive++);
        endpoint.add_packet(work, request.packet);
      }
      break;
    case RequestType::accept_link:
      if (is_success) {
        endpoint.disconnect_code = zelkretSuccess;
        endpoint.set(Endpoint::kBound | Endpoint::kConnected);
        note_accepted(work, endpoint);
        ZELK_TRACE(work, kFieldHead, 5, "completed accept link on endp %s", endpoint.text().c_str());
      }
      break;
    case RequestType::send:
      break;
  }
  zelkRequestMarkDoneF(work, request);
}

constexpr Operations kOperations = {
    .disconnect = {zelkmodHeadDisconnect},
    .bind = {zelkmodHeadBind},
    .listen = {zelkmodHeadListen},
    .complete_request = {zelkmodHeadCompleteRequest},
};

// Attributes of endpoints -----------------------------------------------------------------------------------

/// The names of an endpoint are those of its two addresses.
template <bool is_peer>
uint32_t endpoint_name(Work& work, Module& module, const Attribute& attribute, const AttributeCall& call) {
  if (call.is_set) return zelkretPermissions;
  Endpoint& endpoint = endpoint_of(module);
  if (endpoint.is(is_peer ? Endpoint::kPeerNameStale : Endpoint::kLocalNameStale)) {
    char ignored[kMostName];
    zelkobj_attribute(
        work, module.below,
        {is_peer ? "peerName" : "name", zelktypeString, ignored, sizeof ignored, nullptr, false});
  }
  Address& address = is_peer ? *endpoint.remote_address : *endpoint.local_address;
  constexpr const char* kNames[] = {"name", "type", "host", "port"};
  const Locked hold(work, address);
  AttributeCall inner = call;
  inner.name = kNames[attribute.number];
  return zelkobj_attribute(work, address.top(), inner);
}

/// What a network interface knows.
uint32_t from_below(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  AttributeCall inner = call;
  if (inner.kind == zelktypeNative) inner.kind = zelktypeCLSINET;
  return zelkobj_attribute(work, module.below, inner);
}

uint32_t cookie(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  void*& stored = endpoint_of(module).cookie;
  if (!call.is_set)
    return zelkTypeConvert(work, call.kind, call.value, call.length, call.needed, zelktypePointer, stored, 8);
  return zelkTypeConvert(work, zelktypePointer, &stored, sizeof stored, nullptr, call.kind, call.value,
                         call.length);
}

// Attributes of addresses -----------------------------------------------------------------------------------

bool is_resolved(Work& work, Module& module) {
  if (!(address_of(module).address_flags & Address::kResolved)) return false;
  ZELK_TRACE(work, kFieldHead, 5, "address already resolved addr %s", module.owner.text().c_str());
  return true;
}

/// Takes a name apart. The first one with a type decides which modules serve the address.
void zelkmodHeadAttrAddrNameHelper(Work& work, Module& module, const char* text) {
  Address& address = address_of(module);
  const TypeName given = split_type_name(work, text);
  Address::Name name = address.name();
  const auto take_over = [&] {
    NameParts parts;
    run<&Operations::split_name>(work, address, std::string(given.rest).c_str(), name.type.c_str(), parts);
    if (!parts.host.empty()) name.host = std::move(parts.host);
    if (!parts.port.empty()) name.port = std::move(parts.port);
    address.set_name(std::move(name));
  };
  if (!given.type.empty() && name.type.empty()) {
    name.type = given.type;
    return address.build_stack(work, text, address.creation_flags & ZELK_SHARED, take_over);
  }
  if (!given.type.empty() && name.type != given.type && name.type != "mux") {
    refuse(work, zelkretPermissions, "address %p has already been typed %s, newType %s",
           static_cast<const void*>(&address), name.type.c_str(), given.type.c_str());
  }
  take_over();
}

/// A module below may know a newer name.
uint32_t refresh(Work& work, Module& module) {
  Address& address = address_of(module);
  if (!(address.address_flags & Address::kStale)) return zelkretSuccess;
  char name[kMostName] = "";
  const uint32_t code =
      zelkobj_attribute(work, module.below, {"name", zelktypeString, name, sizeof name, nullptr, false});
  if (code != zelkretSuccess) {
    ZELK_TRACE_CODE(work, kFieldHead, 2, code, "failed to read name for addr %s", address.text().c_str());
    return code;
  }
  zelkmodHeadAttrAddrNameHelper(work, module, name);
  address.address_flags &= ~uint32_t(Address::kStale);
  return zelkretSuccess;
}

uint32_t address_name(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  Address& address = address_of(module);
  const bool is_for_network = call.kind == zelktypeNative || call.kind == zelktypeCLSINET;
  if (!call.is_set) {
    if (const uint32_t code = refresh(work, module)) return code;
    const Address::Name name = address.name();
    std::string text;
    run<&Operations::join_name>(work, address, text, is_for_network ? "" : name.type.c_str(),
                                name.host.c_str(), name.port.c_str(), kMostName);
    if (!is_for_network) return answer_text(work, call, text);
    return zelkTypeConvert(work, zelktypeCLSINET, call.value, call.length, call.needed, zelktypeString,
                           text.c_str(), uint32_t(text.size() + 1));
  }
  if (is_for_network) {
    ZELK_TRACE_CODE(work, kFieldHead, 2, zelkretFail,
                    "cannot use clsinet_addr type to assign name to addr %s", address.text().c_str());
    return zelkretFail;
  }
  if (is_resolved(work, module)) return zelkretPermissions;
  std::string text;
  if (const uint32_t code = take_text(work, call, text)) return code;
  zelkmodHeadAttrAddrNameHelper(work, module, text.c_str());
  return zelkretSuccess;
}

uint32_t address_type(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  Address& address = address_of(module);
  if (!call.is_set) {
    if (const uint32_t code = refresh(work, module)) return code;
    AttributeCall as_text = call;
    if (as_text.kind == zelktypeNative) as_text.kind = zelktypeString;
    return answer_text(work, as_text, address.name().type);
  }
  if (is_resolved(work, module)) return zelkretPermissions;
  std::string type, text;
  if (const uint32_t code = take_text(work, call, type)) return code;
  const Address::Name name = address.name();
  run<&Operations::join_name>(work, address, text, type.c_str(), name.host.c_str(), name.port.c_str(),
                              kMostName);
  zelkmodHeadAttrAddrNameHelper(work, module, text.c_str());
  return zelkretSuccess;
}

template <auto part>
uint32_t address_part(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  Address& address = address_of(module);
  if (!call.is_set) {
    if (const uint32_t code = refresh(work, module)) return code;
    return answer_text(work, call, address.name().*part);
  }
  if (is_resolved(work, module)) return zelkretPermissions;
  Address::Name name = address.name();
  const uint32_t code = take_text(work, call, name.*part);
  if (code == zelkretSuccess) address.set_name(std::move(name));
  return code;
}

constexpr Attribute kEndpointAttributes[] = {
    {"name", zelktypeString, 256, endpoint_name<false>, 0, 0},
    {"type", zelktypeString, 256, endpoint_name<false>, 0, 1},
    {"host", zelktypeString, 256, endpoint_name<false>, 0, 2},
    {"port", zelktypeString, 256, endpoint_name<false>, 0, 3},
    {"peerName", zelktypeString, 256, endpoint_name<true>, 0, 0},
    {"peerType", zelktypeString, 256, endpoint_name<true>, 0, 1},
    {"peerHost", zelktypeString, 256, endpoint_name<true>, 0, 2},
    {"peerPort", zelktypeString, 256, endpoint_name<true>, 0, 3},
    {"ip", zelktypeString, 256, from_below},
    {"ipMask", zelktypeString, 256, from_below},
    {"gateway", zelktypeString, 256, from_below},
    {"gatewayMask", zelktypeString, 256, from_below},
    {"subnet", zelktypeString, 256, from_below},
    {"cookie", zelktypePointer, 8, cookie},
};
constexpr Attribute kAddressAttributes[] = {
    {"name", zelktypeString, 256, address_name},
    {"type", zelktypeString, 256, address_type},
    {"host", zelktypeString, 256, address_part<&Address::Name::host>},
    {"port", zelktypeString, 256, address_part<&Address::Name::port>},
    {"ip", zelktypeString, 256, from_below},
    {"ipMask", zelktypeString, 256, from_below},
    {"gateway", zelktypeString, 256, from_below},
    {"gatewayMask", zelktypeString, 256, from_below},
    {"subnet", zelktypeString, 256, from_below},
};

constexpr ModuleRow kRows[] = {
    {"head", "head", ModuleType::endpoint, kOperations, kEndpointAttributes},
    {"head", "head", ModuleType::address, kOperations, kAddressAttributes},
    {"head", "head", ModuleType::any, kOperations},
};

}  // namespace

std::span<const ModuleRow> head_rows() { return kRows; }

}  // namespace qvx::zelk

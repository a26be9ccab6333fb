#include <cstring>

#include "zelk/core/trace.h"
#include "zelk/core/value.h"
#include "zelk/engine/attempt.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {
namespace {

uint32_t zelkmodNetworkAttrType(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  if (call.is_set) refuse(work, zelkretPermissions, "cannot write attribute name '%s'", call.name);
  return answer_text(work, call, transport_of(module).name);
}

/// The name of an endpoint is kept in its addresses, and brought up to date when it changes.
template <bool is_peer>
uint32_t zelkmodNetworkAttrEndpName(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  if (call.is_set) {
    refuse(work, zelkretPermissions, "cannot write to endpoint %sname endp %s, name '%s'",
           is_peer ? "peer " : "", module.owner.text().c_str(), call.name);
  }
  return zelkretSuccess;
}

uint32_t zelkmodNetworkAttrEndpOsd(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  const auto& end = module.get<NetworkEnd>();
  uint32_t value = 0, size = 0;
  const auto check_conversion = [&](uint32_t code) {
    if (code == zelkretSuccess) return code;
    ZELK_TRACE_CODE(work, kFieldNetwork, code == zelkretMoreData ? 5 : 2, code,
                    "failed to convert data for name '%s', endp %s", call.name, module.owner.text().c_str());
    return code;
  };
  if (call.is_set) {
    char taken[1024] = "";
    const uint32_t code =
        zelkTypeConvert(work, zelktypeNumber, taken, sizeof taken, &size, call.kind, call.value, call.length);
    if (check_conversion(code)) return code;
    std::memcpy(&value, taken, sizeof value);
  }
  const Outcome outcome = attempt([&] {
    if (!end.line) throw Failure(zelkretFail, "no socket");
    if (call.is_set) {
      // The kernel takes longer values, too, and looks at the first 4 bytes.
      const bool is_kernels = std::strcmp(call.name, "maxconn") != 0;
      if (is_kernels ? size < sizeof value : size != sizeof value)
        throw Failure(zelkretFail, "an option has 4 bytes");
      end.line->set_option(call.name, value);
    } else {
      value = end.line->option(call.name);
    }
  });
  if (outcome.code) {
    ZELK_TRACE_CODE(work, kFieldNetwork, 2, outcome.code, "failed to update name '%s', endp %s", call.name,
                    module.owner.text().c_str());
    ZELK_WRITE(trace_os_error, work, kFieldNetwork, 2, Site::here(), outcome.error, call.name);
    return outcome.code;
  }
  return call.is_set ? uint32_t(zelkretSuccess) : check_conversion(answer_number(work, call, value));
}

uint32_t zelkmodNetworkAttrAddrName(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  if (call.is_set) return zelkretPermissions;
  const auto& data = module.get<NetworkAddress>();
  if (!data.is_resolved) return zelkretFail;
  const Transport& transport = transport_of(module);
  return answer_text(work, call, std::string(transport.name) + "://" + transport.address_text(data.address));
}

uint32_t zelkmodNetworkAttrAddrPeerName(Work&, Module&, const Attribute&, const AttributeCall&) {
  return zelkretNotSupported;
}

/// Options belong to sockets: an address has none.
uint32_t zelkmodNetworkAttrAddrOsd(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  ZELK_TRACE_CODE(work, kFieldNetwork, 2, zelkretInvalidAttribute, "failed to update name '%s', addr %s",
                  call.name, module.owner.text().c_str());
  return zelkretInvalidAttribute;
}

std::vector<Attribute> with_options(std::vector<Attribute> attributes, const Transport& transport,
                                    Attribute::Accessor access) {
  for (const char* const option : transport.options)
    attributes.push_back({option, zelktypeNumber, 4, access});
  if (transport.attributes) {
    for (const Attribute& attribute : transport.attributes()) attributes.push_back(attribute);
  }
  return attributes;
}

}  // namespace

std::vector<Attribute> endpoint_attributes(const Transport& transport) {
  return with_options({{"name", zelktypeString, 128, zelkmodNetworkAttrEndpName<false>},
                       {"peerName", zelktypeString, 128, zelkmodNetworkAttrEndpName<true>},
                       {"type", zelktypeInvalid, 0, zelkmodNetworkAttrType},
                       {"peerType", zelktypeInvalid, 0, zelkmodNetworkAttrType}},
                      transport, zelkmodNetworkAttrEndpOsd);
}

std::vector<Attribute> address_attributes(const Transport& transport) {
  return with_options({{"name", zelktypeString, 128, zelkmodNetworkAttrAddrName},
                       {"peerName", zelktypeString, 128, zelkmodNetworkAttrAddrPeerName},
                       {"type", zelktypeInvalid, 0, zelkmodNetworkAttrType},
                       {"peerType", zelktypeInvalid, 0, zelkmodNetworkAttrType}},
                      transport, zelkmodNetworkAttrAddrOsd);
}

}  // namespace qvx::zelk

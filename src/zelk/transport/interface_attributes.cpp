#include "zelk/transport/interface_attributes.h"

#include <net/if_arp.h>

#include <algorithm>

#include "platform/interfaces.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {
namespace {

using Text = std::optional<std::string>;  ///< nothing when there is no such thing
using Number = std::optional<uint32_t>;

/// The interface and the address that an object names; either may be missing.
struct Place {
  std::string mac;
  in_addr ip;
};

Place place_of(const Module& module) {
  OsAddress address;
  if (module.owner.kind().type == zelktypeEndpoint) {
    const auto& end = module.get<NetworkEnd>();
    if (!end.line) throw Failure(zelkretFail, "no socket");
    address = end.line->local_address();
  } else {
    const auto& data = module.get<NetworkAddress>();
    if (!data.is_resolved) throw Failure(zelkretFail, "not resolved");
    address = data.address;
  }
  return {address.name, address.ip.sin_addr};
}

std::vector<Interface> adapters() {
  std::vector<Interface> all = interfaces();
  std::erase_if(all, [](const Interface& interface) { return interface.hardware != ARPHRD_ETHER; });
  return all;
}

std::vector<Interface> adapters_with(const std::string& mac) {
  std::vector<Interface> all = adapters();
  std::erase_if(all, [&](const Interface& interface) { return interface.mac_text() != mac; });
  return all;
}

const InterfaceAddress* find(const Interface& interface, in_addr ip) {
  const auto found = std::ranges::find_if(
      interface.addresses, [&](const InterfaceAddress& address) { return address.ip.s_addr == ip.s_addr; });
  return found == interface.addresses.end() ? nullptr : &*found;
}

/// Several interfaces may share a MAC address (VLANs, bonds): the one that has the IP address, too, comes
/// first.
std::optional<Interface> adapter_at(const Place& place) {
  const std::vector<Interface> all = adapters_with(place.mac);
  const auto found =
      std::ranges::find_if(all, [&](const Interface& interface) { return find(interface, place.ip); });
  if (found != all.end()) return *found;
  return all.empty() ? std::nullopt : std::optional(all.front());
}

/// Each text of a list ends with a zero byte, and the list with one more.
void add(std::string& list, const std::string& text) { list.append(text).push_back('\0'); }

Text mac_list(const Place&) {
  std::string list;
  std::vector<std::string> listed;
  for (const Interface& interface : adapters()) {
    if (std::ranges::count(listed, interface.mac_text())) continue;
    add(list, listed.emplace_back(interface.mac_text()));
  }
  return list;
}

Text ip_list(const Place& place) {
  const std::vector<Interface> all = adapters_with(place.mac);
  if (all.empty()) return {};
  std::string list;
  for (const Interface& interface : all) {
    for (const InterfaceAddress& address : interface.addresses) add(list, dotted(address.ip));
  }
  return list;
}

/// An address may have a label of its own ("eth0:1").
Text name(const Place& place) {
  const auto adapter = adapter_at(place);
  if (!adapter) return {};
  const InterfaceAddress* const address = find(*adapter, place.ip);
  return address ? address->label : adapter->name;
}

Text subnet(const Place& place) {
  const auto adapter = adapter_at(place);
  if (!adapter || place.ip.s_addr == 0) return {};
  const InterfaceAddress* const address = find(*adapter, place.ip);
  return dotted({address ? place.ip.s_addr & address->mask.s_addr : 0});
}

Text mac(const Place& place) { return place.mac.empty() ? Text() : place.mac; }

Text ip(const Place& place) { return dotted(place.ip); }

/// Callers know masks with one more zero byte at the end.
std::string as_mask(in_addr mask) { return dotted(mask) + '\0'; }

Text ip_mask(const Place& place) {
  const auto adapter = adapter_at(place);
  if (!adapter) return {};
  if (place.ip.s_addr == 0) return as_mask({});
  const InterfaceAddress* const address = find(*adapter, place.ip);
  return address ? as_mask(address->mask) : "";
}

std::vector<in_addr> gateways_of(const Interface& interface) {
  std::vector<in_addr> gateways;
  for (const Route& route : ipv4_routes().value_or(std::vector<Route>())) {
    const bool is_default = route.destination.s_addr == 0 && route.mask.s_addr == 0;
    if (is_default && route.gateway.s_addr != 0 && route.interface == interface.name)
      gateways.push_back(route.gateway);
  }
  return gateways;
}

Text gateway(const Place& place) {
  const auto adapter = adapter_at(place);
  if (!adapter) return {};
  std::string list;
  for (const in_addr gateway : gateways_of(*adapter)) add(list, dotted(gateway));
  return list;
}

/// The mask of the subnet that the first gateway lies in.
Text gateway_mask(const Place& place) {
  const auto adapter = adapter_at(place);
  if (!adapter) return {};
  const std::vector<in_addr> gateways = gateways_of(*adapter);
  if (gateways.empty()) return "";
  for (const InterfaceAddress& address : adapter->addresses) {
    const uint32_t mask = address.mask.s_addr;
    if ((address.ip.s_addr & mask) == (gateways.front().s_addr & mask)) return as_mask({mask});
  }
  return as_mask({INADDR_BROADCAST});
}

Number mtu(const Place& place) {
  if (place.mac.empty()) throw Failure(zelkretNotImplemented, "no interface");
  const auto adapter = adapter_at(place);
  return adapter ? Number(adapter->mtu) : Number();
}

/// Whether a DHCP client looks after the interface.
Number dhcp(const Place& place) {
  const auto adapter = adapter_at(place);
  if (!adapter) return {};
  return std::ranges::any_of(adapter->addresses, &InterfaceAddress::is_leased);
}

uint32_t fail(Work& work, const Module& module, const AttributeCall& call, uint32_t code) {
  ZELK_TRACE_CODE(work, kFieldNetwork, 2, code, "failed to update name '%s', %s %s", call.name,
                  module.owner.kind().type == zelktypeEndpoint ? "endp" : "addr",
                  module.owner.text().c_str());
  return code;
}

/// Makes an accessor of one of the functions above.
template <auto fact>
uint32_t read_only(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  const bool is_mtu = std::string_view(call.name) == "mtu";
  if (call.is_set) return fail(work, module, call, is_mtu ? zelkretNotImplemented : zelkretFail);
  decltype(fact(Place())) known;
  const Outcome outcome = attempt([&] { known = fact(place_of(module)); });
  if (!known) return fail(work, module, call, outcome.code ? outcome.code : uint32_t(zelkretFail));
  if constexpr (std::is_same_v<decltype(known), Text>) {
    return answer_text(work, call, *known);
  } else {
    return answer_number(work, call, *known);
  }
}

/// Only sockets have one.
uint32_t ttl(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  const bool is_endpoint = module.owner.kind().type == zelktypeEndpoint;
  const Line* const line = is_endpoint ? module.get<NetworkEnd>().line.get() : nullptr;
  if (call.is_set || !line) return fail(work, module, call, zelkretFail);
  uint32_t value = 0;
  const Outcome outcome = attempt([&] { value = line->option("ttl"); });
  return outcome.code ? fail(work, module, call, outcome.code) : answer_number(work, call, value);
}

constexpr Attribute kAttributes[] = {
    {"subnet", zelktypeString, 4, read_only<subnet>},
    {"macList", zelktypeString, 1024, read_only<mac_list>},
    {"ipList", zelktypeString, 1024, read_only<ip_list>},
    {"ifName", zelktypeString, 128, read_only<name>},
    {"mac", zelktypeString, 256, read_only<mac>},
    {"dhcp", zelktypeNumber, 4, read_only<dhcp>},
    {"ip", zelktypeString, 4, read_only<ip>},
    {"ipMask", zelktypeString, 4, read_only<ip_mask>},
    {"gateway", zelktypeString, 4, read_only<gateway>},
    {"gatewayMask", zelktypeString, 4, read_only<gateway_mask>},
    {"mtu", zelktypeNumber, 4, read_only<mtu>},
    {"ttl", zelktypeNumber, 4, ttl},
};

}  // namespace

std::span<const Attribute> interface_attributes() { return kAttributes; }

}  // namespace qvx::zelk

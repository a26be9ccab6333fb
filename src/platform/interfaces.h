#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace qvx {

/// "10.0.0.1".
std::string dotted(in_addr address);

/// What to count a host by. This host has 16 million addresses for itself, which are one.
uint32_t host_number(in_addr address);

/// An IPv4 address that an interface has.
struct InterfaceAddress {
  in_addr ip, mask;
  in_addr broadcast;  // that of the subnet when none was set
  std::string label;  // the interface's name, or one like "eth0:1"
  bool is_leased;     // the kernel takes it away in time unless somebody renews it, as a DHCP client does
};

struct Interface {
  uint32_t index = 0;
  std::string name;
  uint32_t flags = 0;     // IFF_UP and so on
  uint16_t hardware = 0;  // ARPHRD_ETHER and so on
  uint32_t mtu = 0;
  std::vector<uint8_t> mac = {};
  std::vector<InterfaceAddress> addresses = {};

  std::string mac_text() const;  // "00-1a-2b-3c-4d-5e"
};

/// The interfaces of this network namespace, in the kernel's order.
std::vector<Interface> interfaces();

/// A row of the IPv4 routing table.
struct Route {
  std::string interface;
  in_addr destination, mask;  // both 0 for the default route
  in_addr gateway;            // 0 for a subnet that is attached
  uint32_t metric;
};

/// Nothing when there is no table to read.
std::optional<std::vector<Route>> ipv4_routes();

/// Gives an interface an IPv4 address with its subnet's broadcast address, or takes one away. Throws what the
/// kernel says.
void add_address(uint32_t interface, in_addr address, in_addr mask);
void remove_address(uint32_t interface, in_addr address, in_addr mask);

}  // namespace qvx

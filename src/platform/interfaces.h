#pragma once

#include <netinet/in.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace qvx {

/// "10.0.0.1".
std::string dotted(in_addr address);

/// What to count a host by. This host has 16 million addresses for itself, which are one.
uint32_t host_number(in_addr address);

/// An address that an interface has.
struct InterfaceAddress {
  sa_family_t family = AF_INET;
  std::array<uint8_t, 16> address{}, mask{}, broadcast{};  // of IPv4 the first four bytes
  std::string label;                                       // the interface's name, or one like "eth0:1"

  in_addr ipv4() const { return first_four(address); }
  in_addr ipv4_mask() const { return first_four(mask); }
  in_addr ipv4_broadcast() const { return first_four(broadcast); }  // that of the subnet when none was set

 private:
  static in_addr first_four(const std::array<uint8_t, 16>& bytes);
};

struct Interface {
  uint32_t index = 0;
  std::string name;
  uint32_t flags = 0;     // IFF_UP and so on
  uint16_t hardware = 0;  // ARPHRD_ETHER and so on
  uint32_t mtu = 0;       // 0 when it could not be found out
  std::vector<uint8_t> mac = {};
  std::vector<InterfaceAddress> addresses = {};

  std::string mac_text() const;  // "00-1a-2b-3c-4d-5e"
};

/// The interfaces of this network namespace, in the kernel's order.
std::vector<Interface> interfaces();

/// The IPv4 addresses that the kernel takes away in time unless somebody renews them, as a DHCP client does.
std::vector<in_addr> leased_addresses();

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

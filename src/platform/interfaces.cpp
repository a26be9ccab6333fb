#include "platform/interfaces.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/if_packet.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <sstream>

#include "platform/kernel_file.h"
#include "platform/netlink.h"
#include "platform/text.h"

namespace qvx {
namespace {

uint32_t mtu_of(int socket, const std::string& name) {
  ifreq request{};
  put(request.ifr_name, sizeof request.ifr_name, name);
  return ::ioctl(socket, SIOCGIFMTU, &request) == 0 ? uint32_t(request.ifr_mtu) : 0;
}

Interface link_of(const ifaddrs& entry, int socket) {
  const auto& link = *reinterpret_cast<const sockaddr_ll*>(entry.ifa_addr);
  Interface interface { uint32_t(link.sll_ifindex), entry.ifa_name, entry.ifa_flags, link.sll_hatype };
  interface.mtu = mtu_of(socket, interface.name);
  interface.mac.assign(link.sll_addr, link.sll_addr + std::min<size_t>(link.sll_halen, sizeof link.sll_addr));
  return interface;
}

void copy_bytes(const sockaddr* from, std::array<uint8_t, 16>& to) {
  if (!from) return;
  if (from->sa_family == AF_INET6) {
    std::memcpy(to.data(), &reinterpret_cast<const sockaddr_in6*>(from)->sin6_addr, 16);
  } else {
    std::memcpy(to.data(), &reinterpret_cast<const sockaddr_in*>(from)->sin_addr, 4);
  }
}

InterfaceAddress address_of(const ifaddrs& entry) {
  InterfaceAddress address;
  address.family = entry.ifa_addr->sa_family;
  address.label = entry.ifa_name;
  copy_bytes(entry.ifa_addr, address.address);
  copy_bytes(entry.ifa_netmask, address.mask);
  copy_bytes(entry.ifa_broadaddr, address.broadcast);
  // Where none is set, the address itself stands there.
  if (address.family == AF_INET && address.broadcast == address.address) {
    for (size_t i = 0; i < 4; ++i) address.broadcast[i] |= uint8_t(~address.mask[i]);
  }
  return address;
}

void change_address(uint16_t type, uint16_t flags, uint32_t interface, in_addr address, in_addr mask) {
  struct {
    ifaddrmsg message;
    struct {
      rtattr header;
      in_addr address;
    } attributes[3];
  } change{};
  change.message.ifa_family = AF_INET;
  change.message.ifa_prefixlen = uint8_t(std::popcount(mask.s_addr));
  change.message.ifa_index = interface;
  const in_addr broadcast{address.s_addr | ~mask.s_addr};
  const std::pair<uint16_t, in_addr> values[] = {
      {IFA_LOCAL, address}, {IFA_ADDRESS, address}, {IFA_BROADCAST, broadcast}};
  for (size_t i = 0; i < std::size(values); ++i) {
    change.attributes[i] = {{sizeof change.attributes[i], values[i].first}, values[i].second};
  }
  NetlinkQuestion question(type, change);
  question.header.nlmsg_flags |= NLM_F_ACK | flags;
  if (const int refusal = question.ask(NETLINK_ROUTE)) throw_system_error("address of an interface", refusal);
}

}  // namespace

std::string dotted(in_addr address) {
  char text[INET_ADDRSTRLEN];
  return ::inet_ntop(AF_INET, &address, text, sizeof text);
}

uint32_t host_number(in_addr address) {
  const in_addr_t number = ntohl(address.s_addr);
  return number >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET ? INADDR_LOOPBACK : number;
}

std::string Interface::mac_text() const {
  std::string text;
  for (const uint8_t byte : mac) text += format("%s%02x", text.empty() ? "" : "-", byte);
  return text;
}

in_addr InterfaceAddress::first_four(const std::array<uint8_t, 16>& bytes) {
  in_addr result;
  std::memcpy(&result, bytes.data(), sizeof result);
  return result;
}

std::vector<Interface> interfaces() {
  ifaddrs* first = nullptr;
  if (::getifaddrs(&first) != 0) throw_system_error("interfaces");
  const std::unique_ptr<ifaddrs, decltype(&::freeifaddrs)> all(first, ::freeifaddrs);
  const UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) throw_system_error("interfaces");

  std::vector<Interface> result;
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_PACKET) {
      result.push_back(link_of(*entry, socket.get()));
    }
  }
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    const int family = entry->ifa_addr ? entry->ifa_addr->sa_family : AF_UNSPEC;
    if (family != AF_INET && family != AF_INET6) continue;
    const std::string_view label = entry->ifa_name;
    const auto owner = std::ranges::find(result, label.substr(0, label.find(':')), &Interface::name);
    if (owner != result.end()) owner->addresses.push_back(address_of(*entry));
  }
  return result;
}

std::vector<in_addr> leased_addresses() {
  ifaddrmsg wanted{};
  wanted.ifa_family = AF_INET;
  std::vector<in_addr> leased;
  NetlinkQuestion(RTM_GETADDR, wanted).ask_for_table(NETLINK_ROUTE, [&](const nlmsghdr& row) {
    const auto* const address = static_cast<const ifaddrmsg*>(NLMSG_DATA(&row));
    if (address->ifa_flags & IFA_F_PERMANENT) return;
    auto* attribute = IFA_RTA(address);
    for (size_t left = IFA_PAYLOAD(&row); RTA_OK(attribute, left); attribute = RTA_NEXT(attribute, left)) {
      if (attribute->rta_type != IFA_LOCAL) continue;
      std::memcpy(&leased.emplace_back(), RTA_DATA(attribute), sizeof(in_addr));
    }
  });
  return leased;
}

std::optional<std::vector<Route>> ipv4_routes() {
  constexpr char kTable[] = "/proc/self/net/route";
  if (::access(kTable, R_OK) != 0) return std::nullopt;
  const std::string table = read_kernel_file(kTable);
  std::string_view rest = table;
  take_field(rest, '\n');  // the headings
  std::vector<Route> routes;
  while (!rest.empty()) {
    std::istringstream fields{std::string(take_field(rest, '\n'))};
    Route route{};
    uint32_t flags = 0, references = 0, uses = 0;
    fields >> route.interface >> std::hex >> route.destination.s_addr >> route.gateway.s_addr >> flags >>
        std::dec >> references >> uses >> route.metric >> std::hex >> route.mask.s_addr;
    if (fields && flags & 1) routes.push_back(route);  // those that are up
  }
  return routes;
}

void add_address(uint32_t interface, in_addr address, in_addr mask) {
  change_address(RTM_NEWADDR, NLM_F_CREATE | NLM_F_EXCL, interface, address, mask);
}

void remove_address(uint32_t interface, in_addr address, in_addr mask) {
  change_address(RTM_DELADDR, 0, interface, address, mask);
}

}  // namespace qvx

#include "platform/interfaces.h"

#include <arpa/inet.h>
#include <linux/rtnetlink.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <sstream>

#include "platform/kernel_file.h"
#include "platform/netlink.h"
#include "platform/text.h"

namespace qvx {
namespace {

template <class Head>
const Head& head_of(const nlmsghdr& row) {
  return *static_cast<const Head*>(NLMSG_DATA(&row));
}

/// One of the values behind the head of a row of the kernel's tables; empty when it has none of that type.
template <class Head>
std::string_view attribute(const nlmsghdr& row, uint16_t type) {
  constexpr ssize_t kBefore = NLMSG_SPACE(sizeof(Head));
  auto* one = reinterpret_cast<const rtattr*>(reinterpret_cast<const char*>(&row) + kBefore);
  for (ssize_t left = row.nlmsg_len - kBefore; RTA_OK(one, left); one = RTA_NEXT(one, left)) {
    if (one->rta_type == type) return {static_cast<const char*>(RTA_DATA(one)), RTA_PAYLOAD(one)};
  }
  return {};
}

template <class Value>
Value value_in(std::string_view bytes) {
  Value value{};
  bytes.copy(reinterpret_cast<char*>(&value), sizeof value);
  return value;
}

std::string text_in(std::string_view bytes) { return std::string(bytes.substr(0, bytes.find('\0'))); }

Interface interface_in(const nlmsghdr& row) {
  const auto& head = head_of<ifinfomsg>(row);
  const auto about = [&](uint16_t type) { return attribute<ifinfomsg>(row, type); };
  const std::string_view mac = about(IFLA_ADDRESS);
  return {.index = uint32_t(head.ifi_index),
          .name = text_in(about(IFLA_IFNAME)),
          .flags = head.ifi_flags,
          .hardware = head.ifi_type,
          .mtu = value_in<uint32_t>(about(IFLA_MTU)),
          .mac = {mac.begin(), mac.end()}};
}

InterfaceAddress address_in(const nlmsghdr& row, const std::string& interface) {
  const auto& head = head_of<ifaddrmsg>(row);
  const auto about = [&](uint16_t type) { return attribute<ifaddrmsg>(row, type); };
  InterfaceAddress address{.ip = value_in<in_addr>(about(IFA_LOCAL)),
                           .mask = {htonl(~uint32_t(uint64_t{UINT32_MAX} >> head.ifa_prefixlen))},
                           .broadcast = value_in<in_addr>(about(IFA_BROADCAST)),
                           .label = text_in(about(IFA_LABEL)),
                           .is_leased = !(head.ifa_flags & IFA_F_PERMANENT)};
  if (address.broadcast.s_addr == 0) {
    const auto subnet = value_in<in_addr>(about(IFA_ADDRESS));  // of the other end, where there is one
    address.broadcast.s_addr = subnet.s_addr | ~address.mask.s_addr;
  }
  // A label may be any text, but callers look for the interface by it.
  if (!address.label.starts_with(interface + ":")) address.label = interface;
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

std::vector<Interface> interfaces() {
  while (true) {
    std::vector<Interface> all;
    const auto take_interface = [&](const nlmsghdr& row) { all.push_back(interface_in(row)); };
    const auto take_address = [&](const nlmsghdr& row) {
      const auto& address = head_of<ifaddrmsg>(row);
      const auto owner = std::ranges::find(all, address.ifa_index, &Interface::index);
      if (address.ifa_family == AF_INET && owner != all.end())
        owner->addresses.push_back(address_in(row, owner->name));
    };
    // Asked for IPv4 alone, the kernel takes no lock, and some changes of the table go unnoticed.
    if (NetlinkQuestion(RTM_GETLINK, ifinfomsg{}).ask_for_table(NETLINK_ROUTE, take_interface) &&
        NetlinkQuestion(RTM_GETADDR, ifaddrmsg{}).ask_for_table(NETLINK_ROUTE, take_address)) {
      return all;
    }
  }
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

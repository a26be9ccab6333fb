#include <arpa/inet.h>

#include "platform/interfaces.h"
#include "platform/text.h"
#include "zelk/transport/datagram_line.h"
#include "zelk/transport/rows.h"

// "mcast": "GROUP:PORT/INTERFACE", the interface by its IP address.

namespace qvx::zelk {
namespace {

constexpr size_t kMostInterface = 63;

class MulticastLine final : public DatagramLine {
 public:
  MulticastLine() : DatagramLine(Socket::open(SOCK_DGRAM)) {}

  /// Bound to the group, since the kernel delivers nothing of it to an interface's own address.
  void bind(const OsAddress& address) override {
    if (address.ip.sin_addr.s_addr == 0) throw_system_error("multicast group", EINVAL);
    in_addr interface {};
    if (!address.name.empty() && ::inet_pton(AF_INET, address.name.c_str(), &interface) != 1)
      throw_system_error("address of an interface", EINVAL);
    socket_.bind(address.ip);
    socket_.join(address.ip.sin_addr, interface);
    group_ = {socket_.local_address(), address.name};
  }

  /// Without an address, messages go to the endpoint's own group.
  int connect(const OsAddress&) override { return 0; }
  Moved send(Pieces pieces, const OsAddress* to) override {
    return DatagramLine::send(pieces, to ? to : &group_);
  }

  /// The group, with the sender in the interface's place.
  OsAddress sender() const override {
    OsAddress sender{group_.ip, dotted(sender_.sin_addr)};
    sender.ip.sin_port = sender_.sin_port;
    return sender;
  }

  OsAddress local_address() const override { return group_; }
  OsAddress peer_address() const override { return group_; }

 private:
  OsAddress group_;
};

OsAddress resolve(const std::string& text) {
  std::string_view rest = text;
  const std::string group(take_field(rest, ':'));
  if (group.empty()) throw_system_error("multicast group", EINVAL);
  const std::string_view port = take_field(rest, '/');
  if (rest.size() > kMostInterface) throw_system_error("address of an interface", EINVAL);
  OsAddress address{{}, std::string(rest)};
  address.ip.sin_family = AF_INET;
  address.ip.sin_port = port_from(port);
  address.ip.sin_addr = resolve_host(group);
  return address;
}

std::string address_text(const OsAddress& address) {
  const std::string group = host_and_port(address);
  if (address.name.empty()) return group;
  // Without the colon the text would be read as a group's name.
  return group + (address.ip.sin_port == 0 ? ":/" : "/") + address.name;
}

constexpr const char* kOptionNames[] = {"ttl", "multicastTTL", "reuse", "loopback"};

}  // namespace

const Transport kMulticast = {"mcast",
                              5,
                              0,
                              kOptionNames,
                              []() -> std::unique_ptr<Line> { return std::make_unique<MulticastLine>(); },
                              resolve,
                              address_text};

}  // namespace qvx::zelk

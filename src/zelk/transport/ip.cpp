#include "zelk/transport/ip.h"

#include <arpa/inet.h>

#include <algorithm>

#include "platform/error.h"
#include "platform/host_lookup.h"
#include "platform/interfaces.h"
#include "platform/text.h"
#include "zelk/engine/object_lock.h"

namespace qvx::zelk {
namespace {

struct Option {
  std::string_view name;
  int level, number;
};
constexpr Option kOptions[] = {
    {"reuse", SOL_SOCKET, SO_REUSEADDR},         {"ttl", IPPROTO_IP, IP_TTL},
    {"broadcast", SOL_SOCKET, SO_BROADCAST},     {"multicastTTL", IPPROTO_IP, IP_MULTICAST_TTL},
    {"loopback", IPPROTO_IP, IP_MULTICAST_LOOP},
};

const Option& find(std::string_view name) {
  const auto found = std::ranges::find(kOptions, name, &Option::name);
  if (found == std::end(kOptions)) throw_system_error("option of a socket", ENOPROTOOPT);
  return *found;
}

}  // namespace

in_addr resolve_host(const std::string& host) {
  in_addr address;
  if (::inet_pton(AF_INET, host.c_str(), &address) == 1) return address;
  const LongWait wait;
  return look_up_host(host);
}

in_port_t port_from(std::string_view text) {
  uint16_t port = 0;
  for (const char digit : text.substr(0, text.find_first_not_of("0123456789")))
    port = uint16_t(port * 10 + (digit - '0'));
  return htons(port);
}

OsAddress resolve_host_and_port(const std::string& text) {
  if (text.find("::") != text.npos) throw_system_error("IPv4 address", ENXIO);  // it's none of these
  std::string_view port = text;
  const std::string host(take_field(port, ':'));
  OsAddress address;
  address.ip.sin_family = AF_INET;
  address.ip.sin_port = port_from(port);
  if (!host.empty()) address.ip.sin_addr = resolve_host(host);
  return address;
}

std::string host_and_port(const OsAddress& address) {
  const uint16_t port = ntohs(address.ip.sin_port);
  const std::string host = dotted(address.ip.sin_addr);
  return port == 0 ? host : format("%s:%u", host.c_str(), port);
}

uint32_t socket_option(const Socket& socket, std::string_view name) {
  const Option& option = find(name);
  return uint32_t(socket.option(option.level, option.number));
}

void set_socket_option(Socket& socket, std::string_view name, uint32_t value) {
  const Option& option = find(name);
  socket.set_option(option.level, option.number, int(value));
}

}  // namespace qvx::zelk

#include "platform/stranger.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <system_error>

#include "platform/interfaces.h"
#include "platform/peer_user.h"
#include "platform/text.h"

namespace qvx {

Stranger::Stranger(uid_t user) {
  if (user != 0 && user != ::geteuid()) who_ = user;
}

Stranger::Stranger(std::optional<uid_t> user, int socket) {
  if (user) {
    *this = Stranger(*user);
    return;
  }
  sockaddr_storage peer{};
  socklen_t size = sizeof peer;
  ::getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size);  // all who have gone count as one host
  in6_addr address{};
  if (peer.ss_family == AF_INET) {
    address.s6_addr[10] = address.s6_addr[11] = 0xff;
    std::memcpy(address.s6_addr + 12, &reinterpret_cast<const sockaddr_in&>(peer).sin_addr, 4);
  } else if (peer.ss_family == AF_INET6) {
    address = reinterpret_cast<const sockaddr_in6&>(peer).sin6_addr;
  }
  Host host{};
  if (IN6_IS_ADDR_V4MAPPED(&address)) {
    in_addr ipv4;
    std::memcpy(&ipv4, address.s6_addr + 12, sizeof ipv4);
    ipv4.s_addr = htonl(host_number(ipv4));
    std::copy_n(address.s6_addr, 12, host.begin());
    std::memcpy(&host[12], &ipv4, sizeof ipv4);
  } else {
    std::copy_n(address.s6_addr, 8, host.begin());  // a host may have the whole rest
  }
  who_ = host;
}

Stranger Stranger::at(int socket) try {
  return {peer_user(socket), socket};
} catch (const std::system_error&) {
  return {std::nullopt, socket};
}

std::string Stranger::text() const {
  if (const auto* const user = std::get_if<uid_t>(&who_)) return format("user %u", *user);
  const auto* const host = std::get_if<Host>(&who_);
  char text[INET6_ADDRSTRLEN];
  return host ? format("host %s", ::inet_ntop(AF_INET6, host->data(), text, sizeof text)) : "nobody";
}

}  // namespace qvx

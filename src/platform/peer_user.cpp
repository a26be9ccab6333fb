#include "platform/peer_user.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include "platform/error.h"
#include "platform/text.h"
#include "platform/unique_fd.h"

namespace qvx {
namespace {

constexpr uint8_t kEstablished = 1;

/// One end of a TCP connection. An IPv4 address that an IPv6 socket carries is an IPv4 address.
struct End {
  explicit End(const sockaddr_storage& from) {
    if (from.ss_family == AF_INET) {
      const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(from);
      std::memcpy(address, &ipv4.sin_addr, 4);
      port = ipv4.sin_port;
      return;
    }
    const auto& ipv6 = reinterpret_cast<const sockaddr_in6&>(from);
    port = ipv6.sin6_port;
    if (IN6_IS_ADDR_V4MAPPED(&ipv6.sin6_addr)) {
      std::memcpy(address, ipv6.sin6_addr.s6_addr + 12, 4);
    } else {
      family = AF_INET6;
      std::memcpy(address, &ipv6.sin6_addr, 16);
    }
  }

  uint8_t family = AF_INET;
  in_port_t port;  // as on the wire
  uint32_t address[4] = {};
};

/// Asks the kernel for the one socket with these ends, in whatever state it is.
std::optional<inet_diag_msg> find_socket(const End& local, const End& remote) {
  const UniqueFd netlink(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  if (!netlink) throw_system_error("socket diagnostics");

  struct {
    nlmsghdr header;
    inet_diag_req_v2 body;
  } request{};
  request.header.nlmsg_len = sizeof request;
  request.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
  request.header.nlmsg_flags = NLM_F_REQUEST;
  request.body.sdiag_family = local.family;
  request.body.sdiag_protocol = IPPROTO_TCP;
  request.body.id.idiag_sport = local.port;
  request.body.id.idiag_dport = remote.port;
  std::memcpy(request.body.id.idiag_src, local.address, sizeof local.address);
  std::memcpy(request.body.id.idiag_dst, remote.address, sizeof remote.address);
  request.body.id.idiag_cookie[0] = request.body.id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
  if (::send(netlink.get(), &request, sizeof request, 0) < 0) throw_system_error("socket diagnostics");

  alignas(nlmsghdr) char answer[4096];
  const ssize_t size = ::recv(netlink.get(), answer, sizeof answer, 0);
  if (size < 0) throw_system_error("socket diagnostics");
  const auto* const header = reinterpret_cast<const nlmsghdr*>(answer);
  if (!NLMSG_OK(header, size_t(size))) throw_system_error("socket diagnostics", EBADMSG);
  if (header->nlmsg_type == NLMSG_ERROR) {
    const int reason = -static_cast<const nlmsgerr*>(NLMSG_DATA(header))->error;
    if (reason == ENOENT) return std::nullopt;
    throw_system_error("socket diagnostics", reason);
  }
  if (header->nlmsg_len < NLMSG_LENGTH(sizeof(inet_diag_msg)))
    throw_system_error("socket diagnostics", EBADMSG);
  return *static_cast<const inet_diag_msg*>(NLMSG_DATA(header));
}

/// The form in which /proc/net/tcp shows an end.
std::string text(const End& end) {
  std::string result;
  for (size_t i = 0; i < (end.family == AF_INET ? 1 : 4); ++i) result += format("%08X", end.address[i]);
  return result + format(":%04X", ntohs(end.port));
}

std::optional<uid_t> owner_in(const char* path, const std::string& wanted_local,
                              const std::string& wanted_remote) {
  std::ifstream table(path);
  if (!table) throw_system_error("table of TCP connections", ENOENT);
  for (std::string line; std::getline(table, line);) {
    std::istringstream fields(line);
    std::string number, here, there, state, queues, timer, retransmits, user, timeout, inode;
    fields >> number >> here >> there >> state >> queues >> timer >> retransmits >> user >> timeout >> inode;
    if (here != wanted_local || there != wanted_remote || state != "01" || inode == "0") continue;
    return to_number<uid_t>(user);
  }
  return std::nullopt;
}

std::optional<uid_t> owner_by_table(const End& local, const End& remote) {
  if (local.family == AF_INET6) return owner_in("/proc/net/tcp6", text(local), text(remote));
  const auto owner = owner_in("/proc/net/tcp", text(local), text(remote));
  if (owner || ::access("/proc/net/tcp6", F_OK) != 0) return owner;
  // An IPv6 socket may hold the end of an IPv4 connection.
  const std::string mapped = format("%08X%08X%08X", 0u, 0u, htonl(0xffff));
  return owner_in("/proc/net/tcp6", mapped + text(local), mapped + text(remote));
}

}  // namespace

std::optional<uid_t> peer_user(int socket) {
  sockaddr_storage own{}, peers{};
  socklen_t own_size = sizeof own, peers_size = sizeof peers;
  if (::getsockname(socket, reinterpret_cast<sockaddr*>(&own), &own_size) < 0)
    throw_system_error("getsockname");
  if (own.ss_family == AF_UNIX) {
    ucred credentials;
    socklen_t size = sizeof credentials;
    if (::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &credentials, &size) < 0)
      throw_system_error("SO_PEERCRED");
    return credentials.uid;
  }
  if (::getpeername(socket, reinterpret_cast<sockaddr*>(&peers), &peers_size) < 0) return std::nullopt;

  const End local(peers), remote(own);  // as the socket at the other end sees it
  try {
    const auto peers_socket = find_socket(local, remote);
    // A socket that its owner has closed lives on for a while and shows user 0.
    if (peers_socket && peers_socket->idiag_state == kEstablished && peers_socket->idiag_inode != 0) {
      return peers_socket->idiag_uid;
    }
    // A kernel that lacks the module for this answers that there is no such socket, even for our own one.
    // Only then the table is read, which takes long.
    if (peers_socket || find_socket(remote, local)) return std::nullopt;
  } catch (const std::system_error&) {
    // The table does as well.
  }
  return owner_by_table(local, remote);
}

}  // namespace qvx

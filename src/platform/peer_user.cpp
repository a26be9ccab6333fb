#include "platform/peer_user.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "platform/error.h"
#include "platform/kernel_file.h"
#include "platform/netlink.h"
#include "platform/tcp_end.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr uint8_t kEstablished = 1, kListening = 10;

/// A socket as the one at its other end knows it.
struct Peer {
  TcpEnd local, remote;
  /// By which its packets come in: that to which the other end is bound, else "lo". Without it the kernel
  /// finds no socket that is bound to one.
  uint32_t interface;
};

/// What the kernel shows of a socket. One that no process has may show user 0.
struct Found {
  uint8_t state;
  uid_t user;
  bool is_held;
  auto operator<=>(const Found&) const = default;
};

uint32_t interface_between(int socket) {
  constexpr uint32_t kLoopback = 1;  // in every network namespace
  uint32_t bound = 0;
  socklen_t size = sizeof bound;
  const bool is_told = ::getsockopt(socket, SOL_SOCKET, SO_BINDTOIFINDEX, &bound, &size) == 0;
  return is_told && bound != 0 ? bound : kLoopback;
}

inet_diag_req_v2 question_about(uint8_t family) {
  inet_diag_req_v2 wanted{};
  wanted.sdiag_family = family;
  wanted.sdiag_protocol = IPPROTO_TCP;
  return wanted;
}

/// Asks the kernel for the one socket with these ends, in whatever state it is.
std::optional<Found> find_socket(const Peer& peer) {
  inet_diag_req_v2 wanted = question_about(peer.local.family);
  wanted.id.idiag_sport = peer.local.port;
  wanted.id.idiag_dport = peer.remote.port;
  std::memcpy(wanted.id.idiag_src, peer.local.address, sizeof peer.local.address);
  std::memcpy(wanted.id.idiag_dst, peer.remote.address, sizeof peer.remote.address);
  wanted.id.idiag_if = peer.interface;
  wanted.id.idiag_cookie[0] = wanted.id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
  NetlinkQuestion question(SOCK_DIAG_BY_FAMILY, wanted);
  const int refusal = question.ask(NETLINK_SOCK_DIAG);
  if (refusal == ENOENT) return std::nullopt;
  if (refusal != 0) throw_system_error("socket diagnostics", refusal);
  const auto& found = question.answered<inet_diag_msg>();
  // Without such a connection the kernel answers with whoever listens on the port.
  const bool is_other = peer.remote.port != 0 && found.idiag_state == kListening;
  if (is_other) return std::nullopt;
  return Found{found.idiag_state, found.idiag_uid, found.idiag_inode != 0};
}

/// A kernel that lacks the module for this answers that there is no such socket, whichever it's asked for. So
/// it's asked for all that are in no state: only that kernel refuses.
bool can_find_sockets(uint8_t family) {
  NetlinkQuestion question(SOCK_DIAG_BY_FAMILY, question_about(family));
  question.header.nlmsg_flags |= NLM_F_DUMP;
  return question.ask(NETLINK_SOCK_DIAG) == 0 && question.answered<int>() == 0;
}

/// `find_socket` or `find_in_table`.
using Find = std::optional<Found> (*)(const Peer&);

/// `holder_of` or `server_of`: says whose an end is that was found.
using Judge = std::optional<uid_t> (*)(const Found&, const Peer&, Find);

/// The account that has the end, if somebody does. Older kernels may also show user 0 for one that is just
/// being closed, so that needs a second look.
std::optional<uid_t> holder_of(const Found& found, const Peer& peer, Find find) {
  const auto latest = found.user == 0 ? find(peer) : found;
  return latest && latest->is_held ? std::optional(latest->user) : std::nullopt;
}

/// A server's end that waits to be accepted belongs to the listener. So does one that shows user 0: perhaps
/// it's accepted just now, and for some kinds of sockets (AF_SMC) the kernel itself accepts, whoever listens.
std::optional<uid_t> server_of(const Found& found, const Peer& peer, Find find) {
  const auto names_server = [](const Found& end) { return end.is_held && end.user != 0; };
  if (names_server(found)) return found.user;
  const auto listener = find({peer.local, TcpEnd(peer.local.family), peer.interface});
  const auto again = find(peer);  // else the listener may be a later one
  if (!again) return std::nullopt;
  if (names_server(*again)) return again->user;
  const bool is_open = again->is_held || again->state == kEstablished;
  return is_open && listener && listener->state == kListening ? std::optional(listener->user) : std::nullopt;
}

bool is_loopback(const TcpEnd& end) {
  return end.family == AF_INET && ntohl(end.address[0]) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET;
}

/// Whether the kernel would keep packets to this end on the host.
bool has_route_here(const TcpEnd& end) {
  struct {
    rtmsg route;
    rtattr attribute;
    uint32_t address[4];
  } wanted{};
  const size_t size = end.family == AF_INET ? 4 : 16;
  wanted.route.rtm_family = end.family;
  wanted.route.rtm_dst_len = uint8_t(size * 8);
  wanted.attribute.rta_type = RTA_DST;
  wanted.attribute.rta_len = uint16_t(RTA_LENGTH(size));
  std::memcpy(wanted.address, end.address, size);
  NetlinkQuestion question(RTM_GETROUTE, wanted);
  question.header.nlmsg_len -= uint32_t(sizeof wanted.address - size);
  const int refusal = question.ask(NETLINK_ROUTE);
  if (refusal == ENETUNREACH || refusal == EHOSTUNREACH) return false;
  if (refusal != 0) throw_system_error("route to a peer", refusal);
  return question.template answered<rtmsg>().rtm_type == RTN_LOCAL;
}

/// The same for those who may not ask for routes. Binding a socket would not tell: hosts on which addresses
/// come and go let programs bind to those of others.
bool has_interface_here(const TcpEnd& end) {
  if (end.family == AF_INET6) {
    std::string row;
    for (const uint32_t part : end.address) row += format("%08x", ntohl(part));
    if (end.link != 0) row += format(" %02x ", end.link);
    return read_kernel_file("/proc/net/if_inet6").find(row) != std::string::npos;
  }
  const UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) throw_system_error("socket");
  // It's only to say from which interface it would send.
  return ::setsockopt(socket.get(), IPPROTO_IP, IP_MULTICAST_IF, end.address, sizeof(in_addr)) == 0 ||
         errno != EADDRNOTAVAIL;
}

bool is_here(const TcpEnd& end) {
  if (is_loopback(end)) return true;
  try {
    return has_route_here(end);
  } catch (const std::system_error&) {
    return has_interface_here(end);
  }
}

/// The form in which /proc/net/tcp shows an end.
std::string text(const TcpEnd& end) {
  std::string result;
  for (size_t i = 0; i < (end.family == AF_INET ? 1 : 4); ++i) result += format("%08X", end.address[i]);
  return result + format(":%04X", ntohs(end.port));
}

/// The form that an IPv4 end has in an IPv6 socket.
TcpEnd mapped(const TcpEnd& ipv4) {
  TcpEnd end(AF_INET6);
  end.port = ipv4.port;
  end.address[2] = htonl(0xffff);
  end.address[3] = ipv4.address[0];
  return end;
}

/// What the table of all sockets shows of those with these ends.
std::set<Found> rows_of(const Peer& peer) {
  const std::string table =
      read_kernel_file(peer.local.family == AF_INET ? "/proc/net/tcp" : "/proc/net/tcp6");
  const auto everywhere = [&](uint8_t family) {  // where only listeners are
    TcpEnd end(family);
    end.port = peer.local.port;
    return end;
  };
  std::vector<TcpEnd> places{peer.local, everywhere(peer.local.family)};
  if (IN6_IS_ADDR_V4MAPPED(peer.local.address)) places.push_back(mapped(everywhere(AF_INET)));
  std::set<Found> rows;
  for (const TcpEnd& local : places) {
    const std::string ends = text(local) + " " + text(peer.remote) + " ";
    for (size_t place = 0; (place = table.find(ends, place)) != table.npos;) {
      uint8_t state;
      uid_t user;
      unsigned long inode;
      // Between them: queues, timer, retransmits; timeout.
      const char* const behind = table.c_str() + (place += ends.size());
      if (std::sscanf(behind, "%hhx %*s %*s %*s %u %*s %lu", &state, &user, &inode) == 3)
        rows.insert({state, user, inode != 0});
    }
  }
  return rows;
}

/// As `find_socket`, for those who may not ask. The table doesn't show on which links sockets are: nothing
/// when several have these ends, and differ.
std::optional<Found> find_in_table(const Peer& peer) {
  std::set<Found> rows = rows_of(peer);
  if (rows.size() > 1) rows = rows_of(peer);  // one that was just being accepted may have come twice
  return rows.size() == 1 ? std::optional(*rows.begin()) : std::nullopt;
}

std::optional<uid_t> owner_by_table(const Peer& peer, Judge judge) {
  if (const auto found = find_in_table(peer)) return judge(*found, peer, find_in_table);
  if (peer.local.family == AF_INET6 || ::access("/proc/net/tcp6", F_OK) != 0) return std::nullopt;
  // An IPv6 socket may hold the end of an IPv4 connection.
  return owner_by_table({mapped(peer.local), mapped(peer.remote), peer.interface}, judge);
}

std::optional<uid_t> owner_of_other_end(int socket, Judge judge) {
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

  const Peer peer{TcpEnd(peers), TcpEnd(own), interface_between(socket)};
  // An address may have moved to another host, and left connections behind.
  if (!is_here(peer.local)) return std::nullopt;
  try {
    if (const auto found = find_socket(peer)) return judge(*found, peer, find_socket);
    if (can_find_sockets(peer.local.family)) return std::nullopt;
  } catch (const std::system_error&) {
    // The table does as well.
  }
  return owner_by_table(peer, judge);
}

}  // namespace

std::optional<uid_t> peer_user(int socket) { return owner_of_other_end(socket, holder_of); }
std::optional<uid_t> server_user(int socket) { return owner_of_other_end(socket, server_of); }

bool peer_is_on_this_host(int socket) {
  sockaddr_storage peers{};
  socklen_t size = sizeof peers;
  if (::getpeername(socket, reinterpret_cast<sockaddr*>(&peers), &size) < 0)
    throw_system_error("getpeername");
  return peers.ss_family == AF_UNIX || is_here(TcpEnd(peers));
}

}  // namespace qvx

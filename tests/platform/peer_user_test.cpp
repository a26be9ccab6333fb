/*
 * Makes connections whose owner is known and checks whom peer_user and server_user name for the
 * other end. Clients run in this process, in child processes that become nobody where root runs
 * the tests, or on a neighbour host. An empty answer stands for an end that has no owner here or
 * that can't be told apart from another. Several tests refuse netlink sockets, so that the answer
 * has to come from the table of connections instead. Tests with fixed ports first enter a network
 * namespace of their own.
 */
#include "platform/peer_user.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <netinet/in.h>
#include <pwd.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <system_error>

#include "platform/connection_ends.h"
#include "platform/unique_fd.h"
#include "support/child.h"
#include "support/neighbour_host.h"
#include "support/refuse_call.h"
#include "support/short_of_memory.h"

namespace qvx {
namespace {

/// A server on 127.0.0.1 or ::1 and a client of it that runs as another user. The client of an IPv4 server
/// may have an IPv6 socket. It may end its sending side before it is accepted.
std::optional<uid_t> user_of_tcp_client(int family, bool has_ipv6_socket = false, bool ends_early = false) {
  const UniqueFd server(::socket(family, SOCK_STREAM, 0));
  sockaddr_storage address{};
  // The port stays 0, so the kernel picks a free one, and getsockname puts it into address for the
  // client to use.
  address.ss_family = sa_family_t(family);
  if (family == AF_INET) {
    reinterpret_cast<sockaddr_in&>(address).sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  } else {
    reinterpret_cast<sockaddr_in6&>(address).sin6_addr = in6addr_loopback;
  }
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  if (::bind(server.get(), any, size) || ::listen(server.get(), 1) || ::getsockname(server.get(), any, &size))
    return {};
  Child client(
      [&] {
        if (has_ipv6_socket) {
          // Must be read first: mapped is the same storage, which the next line clears.
          const in_port_t port = reinterpret_cast<sockaddr_in&>(address).sin_port;
          auto& mapped = reinterpret_cast<sockaddr_in6&>(address) = {};
          mapped.sin6_family = AF_INET6;
          mapped.sin6_port = port;
          ::inet_pton(AF_INET6, "::ffff:127.0.0.1", &mapped.sin6_addr);
          size = sizeof mapped;
        }
        // The family comes from address, since it is AF_INET6 by now for a mapped client, whatever
        // the parameter says.
        const UniqueFd socket(::socket(address.ss_family, SOCK_STREAM, 0));
        if (::connect(socket.get(), any, size)) return 1;
        if (ends_early) ::shutdown(socket.get(), SHUT_WR);
        ::pause();
        return 0;
      },
      ::getuid() == 0 ? "nobody" : nullptr);
  const UniqueFd connection(::accept(server.get(), nullptr, nullptr));
  // Receiving 0 bytes shows that the client's end of sending has arrived, so the lookup sees the
  // half-closed connection.
  char byte;
  while (ends_early && ::recv(connection.get(), &byte, 1, 0) != 0) continue;
  // The client pauses with its socket open until it is killed, so this lookup finds a living
  // owner. Waiting for the child afterwards makes sure that its socket is closed before the second
  // lookup.
  const auto user = peer_user(connection.get());
  client.kill(SIGKILL);
  client.wait();
  EXPECT_EQ(peer_user(connection.get()), std::nullopt) << "a closed end belongs to nobody";
  return user;
}

// Listens on a loopback port that the kernel picks, and connects clients to it. A connection is
// complete without accept, as the kernel queues it, so a test can decide whether anybody holds the
// server's end. The socket belongs to the effective user at the time of construction.
class TcpServer {
 public:
  TcpServer() {
    address_.sin_family = AF_INET;
    address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* const any = reinterpret_cast<sockaddr*>(&address_);
    socklen_t size = sizeof address_;
    EXPECT_TRUE(::bind(fd(), any, size) == 0 && ::listen(fd(), 1) == 0 &&
                ::getsockname(fd(), any, &size) == 0);
  }

  int fd() const { return socket_.get(); }

  UniqueFd connect() const {
    UniqueFd client(::socket(AF_INET, SOCK_STREAM, 0));
    EXPECT_EQ(::connect(client.get(), reinterpret_cast<const sockaddr*>(&address_), sizeof address_), 0);
    return client;
  }

 private:
  const UniqueFd socket_{::socket(AF_INET, SOCK_STREAM, 0)};
  sockaddr_in address_{};
};

void expect_owners_of_tcp_clients() {
  const uid_t expected = ::getuid() == 0 ? ::getpwnam("nobody")->pw_uid : ::getuid();
  EXPECT_EQ(user_of_tcp_client(AF_INET), expected);
  EXPECT_EQ(user_of_tcp_client(AF_INET, false, true), expected);
  const UniqueFd ipv6(::socket(AF_INET6, SOCK_STREAM, 0));
  sockaddr_in6 loopback{};
  loopback.sin6_family = AF_INET6;
  loopback.sin6_addr = in6addr_loopback;
  // The bind only tries whether ::1 exists here; without it, both IPv6 cases are left out.
  if (!::bind(ipv6.get(), reinterpret_cast<sockaddr*>(&loopback), sizeof loopback)) {
    EXPECT_EQ(user_of_tcp_client(AF_INET6), expected);
    EXPECT_EQ(user_of_tcp_client(AF_INET, true), expected);
  }
}

TEST(PeerUser, IsFoundWithoutSocketDiagnosticsToo) {
  if (!refuse_call(SYS_socket, EPERM, AF_NETLINK)) GTEST_SKIP() << "this machine has no system call filters";
  expect_owners_of_tcp_clients();
  const TcpServer server;
  // The temporary client lives until the end of this statement, so its descriptor is still open
  // during the lookup.
  EXPECT_EQ(server_user(server.connect().get()), ::getuid()) << "before the server has accepted";
}

/// This is how older kernels show a client's end that is closed, but still sends over MPTCP.
TEST(PeerUser, OfAnEndThatNobodyHasIsNotTheListener) {
  const TcpServer server;
  const UniqueFd client = server.connect();
  // Nobody has accepted, so no process has the server's end, though there is a listener on its
  // port. peer_user answers for the end, server_user for whoever listens.
  EXPECT_EQ(peer_user(client.get()), std::nullopt);
  EXPECT_EQ(server_user(client.get()), ::getuid());
  // Accepts and closes at once; afterwards the end has had an owner and lost him.
  UniqueFd(::accept(server.fd(), nullptr, nullptr)).reset();
  EXPECT_EQ(server_user(client.get()), std::nullopt) << "has left, and another may listen by now";
}

/// As with sockets of the family AF_SMC, for which the kernel accepts.
TEST(ServerUser, IsWhoListensAlsoWhereRootAccepts) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can listen under another account";
  const uid_t nobody = ::getpwnam("nobody")->pw_uid;
  // Only the effective user changes, so the process can become root again. The listener made in
  // between belongs to nobody.
  ASSERT_EQ(::seteuid(nobody), 0);
  const TcpServer server;
  ASSERT_EQ(::seteuid(0), 0);
  const UniqueFd client = server.connect();
  const UniqueFd connection(::accept(server.fd(), nullptr, nullptr));
  // Root holds the accepted end, yet the listener's account is wanted, and wanted again below
  // without socket diagnostics.
  EXPECT_EQ(server_user(client.get()), nobody);
  if (!refuse_call(SYS_socket, EPERM, AF_NETLINK)) GTEST_SKIP() << "this machine has no system call filters";
  EXPECT_EQ(server_user(client.get()), nobody);
}

/// The table doesn't show which of two listeners takes IPv4, too.
TEST(ServerUser, IsNotWhoListensForIpv6Only) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const auto listen_for = [](const char* address, int takes_only_ipv6) {
    sockaddr_in6 place{AF_INET6, htons(5000), 0, {}, 0};
    ::inet_pton(AF_INET6, address, &place.sin6_addr);
    UniqueFd socket(::socket(AF_INET6, SOCK_STREAM, 0));
    ::setsockopt(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY, &takes_only_ipv6, sizeof takes_only_ipv6);
    EXPECT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
    EXPECT_EQ(::listen(socket.get(), 1), 0);
    return socket;
  };
  const UniqueFd roots = listen_for("::", 1);
  ASSERT_EQ(::seteuid(::getpwnam("nobody")->pw_uid), 0);
  const UniqueFd strangers = listen_for("::ffff:0.0.0.0", 0);
  ASSERT_EQ(::seteuid(0), 0);
  const UniqueFd client(::socket(AF_INET, SOCK_STREAM, 0));
  const sockaddr_in server{AF_INET, htons(5000), {htonl(INADDR_LOOPBACK)}, {}};
  ASSERT_EQ(::connect(client.get(), reinterpret_cast<const sockaddr*>(&server), sizeof server), 0);
  if (!refuse_call(SYS_socket, EPERM, AF_NETLINK)) GTEST_SKIP() << "this machine has no system call filters";
  EXPECT_EQ(server_user(client.get()), std::nullopt);
}

TEST(PeerUser, IsFoundInTheTableOrNotWithoutMemory) {
  const TcpServer server;
  const UniqueFd client = server.connect();
  const UniqueFd connection(::accept(server.fd(), nullptr, nullptr));
  if (!refuse_call(SYS_socket, EPERM, AF_NETLINK)) GTEST_SKIP() << "this machine has no system call filters";
  run_short_of_memory([&] {
    try {
      // Either the right user or an exception; an empty answer would pass a shortage off as an end
      // without owner.
      EXPECT_EQ(peer_user(connection.get()), ::getuid());
    } catch (const std::bad_alloc&) {
    }
  });
}

TEST(PeerUser, OfAClosedEndIsNotSearchedFor) {
  const TcpServer server;
  UniqueFd client = server.connect();
  const UniqueFd connection(::accept(server.fd(), nullptr, nullptr));

  // The table of all connections can't be opened, so whoever looks there throws.
  if (!refuse_call(SYS_openat, EACCES)) GTEST_SKIP() << "this machine has no system call filters";
  // A trial while the client is open: an exception means that the lookup went to the table, so the
  // rest could show nothing.
  try {
    peer_user(connection.get());
  } catch (const std::system_error&) {
    GTEST_SKIP() << "this kernel has no socket diagnostics";
  }
  client.reset();
  // An exception here would mean that the closed end was searched for in the table.
  EXPECT_EQ(peer_user(connection.get()), std::nullopt);
}

TEST(PeerUser, IsTheOwnerOfTheOtherEnd) {
  expect_owners_of_tcp_clients();
  int pair[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
  const UniqueFd one(pair[0]), two(pair[1]);
  EXPECT_EQ(peer_user(pair[0]), ::getuid());
}

sockaddr_in at(const char* address, in_port_t port) {
  return {AF_INET, htons(port), {::inet_addr(address)}, {}};
}

/// A socket whose end may be on a port that others use, too.
UniqueFd socket_at(const sockaddr_in& end, const char* interface = "") {
  // Both options come before bind, which already needs them: without SO_REUSEADDR, root could not
  // listen on the port of a connected stranger.
  UniqueFd socket(::socket(AF_INET, SOCK_STREAM, 0));
  const int on = 1;
  ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  ::setsockopt(socket.get(), SOL_SOCKET, SO_BINDTODEVICE, interface, socklen_t(std::strlen(interface)));
  EXPECT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&end), sizeof end), 0);
  return socket;
}

UniqueFd listen_at(const sockaddr_in& end) {
  UniqueFd listener = socket_at(end);
  EXPECT_EQ(::listen(listener.get(), 5), 0);
  return listener;
}

bool connect(const UniqueFd& socket, const sockaddr_in& to) {
  return ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0;
}

UniqueFd accept(const UniqueFd& listener) { return UniqueFd(::accept(listener.get(), nullptr, nullptr)); }

constexpr in_port_t kPort = 5000, kOther = 5001;

/// Whoever makes a connection chooses its port, and somebody else may listen there.
TEST(PeerUser, IsNotWhoListensOnThePeersPort) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  for (const char* const interface : {"", "lo"}) {
    const UniqueFd listener = listen_at(at("127.0.0.1", kPort));
    Child stranger(
        [&] {
          const UniqueFd socket = socket_at(at("127.0.0.1", kOther), interface);
          if (!connect(socket, at("127.0.0.1", kPort))) return 1;
          ::pause();
          return 0;
        },
        "nobody");
    const UniqueFd connection = accept(listener);
    // Root listens on 5001, the stranger's own port, from now on. A search by port alone would
    // name root, both while the stranger lives and after he has gone.
    const UniqueFd roots = listen_at(at("0.0.0.0", kOther));
    EXPECT_EQ(peer_user(connection.get()), ::getpwnam("nobody")->pw_uid) << interface;
    stranger.kill(SIGKILL);
    stranger.wait();
    EXPECT_EQ(peer_user(connection.get()), std::nullopt) << interface;
  }
}

/// The kernel binds both ends of such a connection to the interface.
TEST(PeerUser, IsFoundBehindAnAddressOfOneInterface) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  ip("link add own0 type veth peer name own1");
  ip("link set own0 up");
  if (std::system("ip addr add fe80::5/64 dev own0 nodad") != 0) GTEST_SKIP() << "this machine has no IPv6";
  // A link-local address needs the index of its interface, or bind and connect don't know the
  // link.
  sockaddr_in6 address{AF_INET6, htons(kPort), 0, {}, ::if_nametoindex("own0")};
  ::inet_pton(AF_INET6, "fe80::5", &address.sin6_addr);
  const auto* const any = reinterpret_cast<const sockaddr*>(&address);
  const UniqueFd listener(::socket(AF_INET6, SOCK_STREAM, 0));
  ASSERT_EQ(::bind(listener.get(), any, sizeof address), 0);
  ASSERT_EQ(::listen(listener.get(), 1), 0);
  const Child client(
      [&] {
        const UniqueFd socket(::socket(AF_INET6, SOCK_STREAM, 0));
        if (::connect(socket.get(), any, sizeof address)) return 1;
        ::pause();
        return 0;
      },
      "nobody");
  const UniqueFd connection = accept(listener);
  EXPECT_EQ(peer_user(connection.get()), ::getpwnam("nobody")->pw_uid);
}

/// An end on one link. Other links may have the same address.
sockaddr_in6 on_link(const char* interface, const char* address, in_port_t port) {
  sockaddr_in6 end{AF_INET6, htons(port), 0, {}, ::if_nametoindex(interface)};
  ::inet_pton(AF_INET6, address, &end.sin6_addr);
  return end;
}

// Tries until the other side has its address and listens. Each attempt takes a new socket and
// closes the failed one, which frees the port in from for the next bind.
UniqueFd connect_on_link(const sockaddr_in6& from, const sockaddr_in6& to) {
  for (;;) {
    UniqueFd socket(::socket(AF_INET6, SOCK_STREAM, 0));
    EXPECT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&from), sizeof from), 0);
    if (!::connect(socket.get(), reinterpret_cast<const sockaddr*>(&to), sizeof to)) return socket;
    ::usleep(1000);
  }
}

UniqueFd listen_on_all_links() {
  UniqueFd listener(::socket(AF_INET6, SOCK_STREAM, 0));
  const sockaddr_in6 any{AF_INET6, htons(kPort), 0, {}, 0};
  EXPECT_EQ(::bind(listener.get(), reinterpret_cast<const sockaddr*>(&any), sizeof any), 0);
  EXPECT_EQ(::listen(listener.get(), 5), 0);
  return listener;
}

/// A host on two links can have the address on each that this host has on the other one. Its connection then
/// has the same ends as one of this host's to it.
TEST(PeerUser, IsNobodyHereWhoHasTheSameAddressOnAnotherLink) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  // On the first link this host is fe80::1 and the neighbour fe80::2, on the second the other way
  // round. Root's connection runs from fe80::1 port 5001 to fe80::2 port 5000 over eth0; the
  // neighbour's comes in over eth1 with the same addresses and ports. Mistaking one for the other
  // would make root the owner of the neighbour's end.
  const NeighbourHost neighbour([&](const auto& ready) {
    const UniqueFd listener = listen_on_all_links();
    ready();
    ip("addr add fe80::2/64 dev peer0 nodad");
    ip("addr add fe80::1/64 dev peer1 nodad");
    const UniqueFd roots = accept(listener);
    const UniqueFd imitation =
        connect_on_link(on_link("peer1", "fe80::1", kOther), on_link("peer1", "fe80::2", kPort));
    ::pause();
    return 0;
  });
  if (std::system("ip addr add fe80::1/64 dev eth0 nodad") != 0) GTEST_SKIP() << "this machine has no IPv6";
  ip("addr add fe80::2/64 dev eth1 nodad");
  const UniqueFd listener = listen_on_all_links();
  const UniqueFd roots =
      connect_on_link(on_link("eth0", "fe80::1", kOther), on_link("eth0", "fe80::2", kPort));
  const UniqueFd connection = accept(listener);
  // Addresses and ports are equal once the ends are swapped, so the link must make the difference.
  EXPECT_NE(ConnectionEnds(connection.get()).seen_from_there().bytes(), ConnectionEnds(roots.get()).bytes());
  EXPECT_EQ(peer_user(connection.get()), std::nullopt);
  if (!refuse_call(SYS_socket, EAFNOSUPPORT, AF_NETLINK)) GTEST_SKIP() << "there are no system call filters";
  EXPECT_EQ(peer_user(connection.get()), std::nullopt);
  EXPECT_FALSE(peer_is_on_this_host(connection.get()));
}

/// VLANs of one card all have its address.
TEST(PeerUser, IsNotWhoHasTheSameEndsOnAnotherLink) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  for (const std::string link : {"own0", "own1"}) {
    ip("link add " + link + " type veth peer name peer_" + link);
    ip("link set " + link + " up");
    if (std::system(("ip addr add fe80::5/64 dev " + link + " nodad").c_str()) != 0)
      GTEST_SKIP() << "no IPv6";
  }
  const UniqueFd listener = listen_on_all_links();
  const auto connect = [](const char* link) {
    return connect_on_link(on_link(link, "fe80::5", kOther), on_link(link, "fe80::5", kPort));
  };
  // The accept follows the connect within the same declaration, so it takes root's connection
  // before the stranger makes his.
  const UniqueFd roots = connect("own0"), roots_end = accept(listener);
  // The socket is a temporary of the whole return expression, so it stays open as long as pause
  // lasts.
  Child stranger([&] { return connect("own1").get() >= 0 ? ::pause() : 1; }, "nobody");
  const UniqueFd connection = accept(listener);
  EXPECT_EQ(peer_user(connection.get()), ::getpwnam("nobody")->pw_uid);
  if (!refuse_call(SYS_socket, EAFNOSUPPORT, AF_NETLINK)) GTEST_SKIP() << "there are no system call filters";
  // Two connections in the table look alike, so without diagnostics there is no telling whose this
  // is.
  EXPECT_EQ(peer_user(connection.get()), std::nullopt);
  stranger.kill(SIGKILL);
  stranger.wait();
  EXPECT_EQ(peer_user(connection.get()), std::nullopt) << "not root's either when his own is closed";
}

TEST(PeerUser, IsNobodyHereWhenThePeerIsOnAnotherHost) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour([](const auto& ready) {
    const UniqueFd listener = listen_at(at("0.0.0.0", kOther));
    ready();
    const UniqueFd connection = socket_at(at("10.1.0.9", kPort));
    while (!connect(connection, at("10.1.0.1", kPort))) ::usleep(1000);
    ::pause();
    return 0;
  });
  const UniqueFd listener = listen_at(at("0.0.0.0", kPort)), other = listen_at(at("0.0.0.0", kOther));
  const UniqueFd client = accept(listener), server(::socket(AF_INET, SOCK_STREAM, 0));
  ASSERT_TRUE(connect(server, at("10.1.0.9", kOther)));
  // Nobody reads the table of all connections meanwhile.
  if (!refuse_call(SYS_openat, EACCES)) GTEST_SKIP() << "this machine has no system call filters";
  for (const UniqueFd* const connection : {&client, &server}) {
    EXPECT_EQ(peer_user(connection->get()), std::nullopt);
    EXPECT_FALSE(peer_is_on_this_host(connection->get()));
  }
}

/// The address of a service that moves leaves its connections behind.
TEST(PeerUser, IsNotWhoHadTheAddressBefore) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour([](const auto& ready) {
    ready();
    // It has the address before this host has given it up, and is heard only then.
    ip("addr add 10.1.0.5/24 dev peer0");
    const UniqueFd connection = socket_at(at("10.1.0.5", kOther));
    while (!connect(connection, at("10.1.0.1", kPort))) ::usleep(1000);
    ::pause();
    return 0;
  });
  ip("addr add 10.1.0.5/24 dev eth0");
  const UniqueFd listener = listen_at(at("10.1.0.1", kPort)), roots = socket_at(at("10.1.0.5", kOther));
  ASSERT_TRUE(connect(roots, at("10.1.0.1", kPort)));
  UniqueFd connection = accept(listener);
  EXPECT_EQ(peer_user(connection.get()), 0u);
  ip("addr del 10.1.0.5/24 dev eth0");
  // With a linger time of 0, close resets the connection and forgets it at once, so the
  // neighbour's can take the same ends on this port.
  const linger at_once{1, 0};
  ::setsockopt(connection.get(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
  connection.reset();
  connection = accept(listener);
  EXPECT_EQ(peer_user(connection.get()), std::nullopt);
}

}  // namespace
}  // namespace qvx

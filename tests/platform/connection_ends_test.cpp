/*
 * Makes connected pairs of sockets, over TCP and locally, and compares the bytes that stand for
 * each connection. Both sides must arrive at the same bytes once one of them takes the other's
 * view, and different connections must never share them. `over_tcp` and `locally` produce a
 * `Connected`, whose `expect_same_ends` compares the sides and returns the bytes, so that tests
 * can compare connections with one another. Network namespaces serve to repeat names that would be
 * taken otherwise.
 */
#include "platform/connection_ends.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/un.h>

#include <set>

#include "platform/stream.h"
#include "platform/unique_fd.h"
#include "support/network_namespace.h"

namespace qvx {
namespace {

struct Connected {
  UniqueFd client, server;

  std::string expect_same_ends() const {
    const ConnectionEnds here(client.get()), there(server.get());
    EXPECT_EQ(here.bytes(), there.seen_from_there().bytes());
    // Without the change of view the two must differ, so the bytes also tell which side they were
    // taken from.
    EXPECT_NE(here.bytes(), there.bytes());
    return here.bytes();
  }
};

// The first address is the one to listen on, the second the one to connect to. With "::" the
// listener also takes IPv4 clients, which it sees under mapped addresses.
Connected over_tcp(const char* server, const char* client) {
  const auto address = [](const char* text) {
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    EXPECT_EQ(::inet_pton(AF_INET6, text, &address.sin6_addr), 1);
    return address;
  };
  sockaddr_in6 place = address(server);
  socklen_t size = sizeof place;
  auto* const any = reinterpret_cast<sockaddr*>(&place);
  const UniqueFd listener(::socket(AF_INET6, SOCK_STREAM, 0));
  EXPECT_EQ(::bind(listener.get(), any, size), 0);
  EXPECT_EQ(::listen(listener.get(), 1), 0);
  // The port was bound as 0, so the kernel chose one. This writes it into `place`, from which both
  // kinds of client take it.
  EXPECT_EQ(::getsockname(listener.get(), any, &size), 0);
  Connected made;
  if (std::string_view(client).starts_with("::")) {
    place.sin6_addr = address(client).sin6_addr;
    made.client = UniqueFd(::socket(AF_INET6, SOCK_STREAM, 0));
    EXPECT_EQ(::connect(made.client.get(), any, sizeof place), 0);
  } else {
    const sockaddr_in ipv4{AF_INET, place.sin6_port, {::inet_addr(client)}, {}};
    made.client = UniqueFd(::socket(AF_INET, SOCK_STREAM, 0));
    EXPECT_EQ(::connect(made.client.get(), reinterpret_cast<const sockaddr*>(&ipv4), sizeof ipv4), 0);
  }
  // Connecting has succeeded before anyone accepts, because the kernel queues the connection. So
  // one thread can play both sides.
  made.server = UniqueFd(::accept(listener.get(), nullptr, nullptr));
  return made;
}

Connected locally(Stream& listener) {
  bool is_pending;
  const Stream client = Stream::connect(Endpoint::local("ends"), Deadline::never(), is_pending);
  // Duplicates keep both sockets open when the streams, one of them a temporary, are gone.
  return {UniqueFd(::dup(client.fd())), UniqueFd(::dup(listener.accept()->fd()))};
}

bool has_ipv6() {
  sockaddr_in6 loopback{};
  loopback.sin6_family = AF_INET6;
  loopback.sin6_addr = in6addr_loopback;
  const UniqueFd socket(::socket(AF_INET6, SOCK_STREAM, 0));
  // Without IPv6 the socket is -1 or the address can't be bound, and either makes `bind` fail.
  return ::bind(socket.get(), reinterpret_cast<const sockaddr*>(&loopback), sizeof loopback) == 0;
}

TEST(ConnectionEnds, AreTheSameFromBothSides) {
  if (!has_ipv6()) GTEST_SKIP() << "this machine has no IPv6";
  if (enter_network_namespace()) ip("addr add 10.1.0.1/24 dev lo");
  std::set<std::string> seen;
  for (const auto& [server, client] :
       {std::pair("::1", "::1"), std::pair("::", "127.0.0.1"), std::pair("::", "::ffff:127.0.0.1"),
        std::pair("::", ::getuid() == 0 ? "10.1.0.1" : "127.0.0.2")}) {
    EXPECT_TRUE(seen.insert(over_tcp(server, client).expect_same_ends()).second) << client;
  }
  Stream listener = Stream::listen(Endpoint::local("ends"));
  // Two clients of one listener share the server's name, so the bytes must depend on more than
  // that.
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(seen.insert(locally(listener).expect_same_ends()).second);
  // As a program in a container, which has the state directory but a network of its own.
  if (::unshare(CLONE_NEWNET) != 0) return;
  // The listener stays in the former namespace, while the new client socket belongs to the new
  // one.
  EXPECT_TRUE(seen.insert(locally(listener).expect_same_ends()).second);
}

/// Anybody can bind sockets to the names that both ends of another local connection have.
TEST(ConnectionEnds, CannotBeImitated) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can make a network namespace";
  Stream listener = Stream::listen(Endpoint::local("ends"));
  const Connected genuine = locally(listener);
  sockaddr_un names[2]{};
  socklen_t sizes[] = {sizeof names[0], sizeof names[1]};
  // Asked from the server's side, so the first name is the server's own and the second the
  // client's.
  ASSERT_EQ(::getsockname(genuine.server.get(), reinterpret_cast<sockaddr*>(&names[0]), &sizes[0]), 0);
  ASSERT_EQ(::getpeername(genuine.server.get(), reinterpret_cast<sockaddr*>(&names[1]), &sizes[1]), 0);

  const UniqueFd here(::socket(AF_UNIX, SOCK_STREAM, 0));
  // While the genuine connection lives, its client's name is taken here. In the new namespace the
  // same name can be bound again.
  EXPECT_NE(::bind(here.get(), reinterpret_cast<const sockaddr*>(&names[1]), sizes[1]), 0);
  ASSERT_EQ(::unshare(CLONE_NEWNET), 0);
  const UniqueFd forged(::socket(AF_UNIX, SOCK_STREAM, 0));
  Connected imitation{UniqueFd(::socket(AF_UNIX, SOCK_STREAM, 0)), {}};
  ASSERT_EQ(::bind(forged.get(), reinterpret_cast<const sockaddr*>(&names[0]), sizes[0]), 0);
  ASSERT_EQ(::listen(forged.get(), 1), 0);
  ASSERT_EQ(::bind(imitation.client.get(), reinterpret_cast<const sockaddr*>(&names[1]), sizes[1]), 0);
  ASSERT_EQ(::connect(imitation.client.get(), reinterpret_cast<const sockaddr*>(&names[0]), sizes[0]), 0);
  imitation.server = UniqueFd(::accept(forged.get(), nullptr, nullptr));
  // Both names now equal the genuine ones, so only something besides names can make the
  // difference.
  EXPECT_NE(imitation.expect_same_ends(), genuine.expect_same_ends());
}

/// Sockets without a name would all look the same.
TEST(ConnectionEnds, OfNamelessSocketsAreNobodyElses) {
  int pair[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
  const UniqueFd one(pair[0]), two(pair[1]);
  // Even the same socket, asked twice, gives different bytes, so a nameless or invalid one never
  // matches anything.
  EXPECT_NE(ConnectionEnds(pair[0]).bytes(), ConnectionEnds(pair[0]).bytes());
  EXPECT_NE(ConnectionEnds(-1).bytes(), ConnectionEnds(-1).bytes());
}

}  // namespace
}  // namespace qvx

/*
 * Checks whom a client takes for a rightful server, judged by the account behind its connection.
 * ServerOf forks a server under a chosen account and connects to it, and the cases then ask
 * ServerIdentity from different accounts, after changes to the state directory or the
 * administrators, and from inside a user namespace. Others cover servers that have left, haven't
 * accepted yet, or are on another host. Most cases need root to become somebody else; the account
 * asking matters as much as the one serving.
 */
#include "platform/trust.h"

#include <arpa/inet.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "platform/local_socket.h"
#include "platform/peer_user.h"
#include "platform/registry/key_store.h"
#include "platform/state_dir.h"
#include "platform/unique_fd.h"
#include "support/child.h"
#include "support/neighbour_host.h"
#include "support/refuse_call.h"
#include "support/temp_dir.h"
#include "support/user_namespace.h"

namespace qvx {
namespace {

/// A connection to a server that belongs to `user`, or to the caller's account.
class ServerOf {
 public:
  ServerOf(const char* user, int family) {
    sockaddr_storage address{};
    socklen_t size = sizeof(sockaddr_in);
    if (family == AF_UNIX) {
      reinterpret_cast<sockaddr_un&>(address) = address_of_socket(local_socket_path(user));
      size = sizeof(sockaddr_un);
    } else {
      reinterpret_cast<sockaddr_in&>(address) = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    }
    // The child works on its own copy of `address`, so the port that the kernel chose has to come
    // back through this pipe.
    int ready[2];
    EXPECT_EQ(::pipe(ready), 0);
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    process_.emplace(
        [&] {
          const UniqueFd listener(::socket(family, SOCK_STREAM, 0));
          if (::bind(listener.get(), any, size) || ::listen(listener.get(), 1)) return 1;
          if (::getsockname(listener.get(), any, &size)) return 2;
          if (::write(ready[1], &address, sizeof address) < 0) return 3;
          const UniqueFd accepted(::accept(listener.get(), nullptr, nullptr));
          // This byte tells the constructor that the connection has been accepted and now belongs
          // to the server's process.
          if (::write(accepted.get(), "", 1) < 0) return 4;
          ::pause();
          return 0;
        },
        user);
    // Both ends are closed when the constructor returns; the child has its own copies.
    const UniqueFd told(ready[0]), unused(ready[1]);
    EXPECT_EQ(::read(ready[0], &address, sizeof address), ssize_t(sizeof address));
    connection_ = UniqueFd(::socket(family, SOCK_STREAM, 0));
    char accepted;
    EXPECT_EQ(::connect(connection_.get(), any, size), 0);
    EXPECT_EQ(::read(connection_.get(), &accepted, 1), 1);
  }

  bool is_trusted() const { return ServerIdentity(connection_.get()).is_trusted(); }
  void leave() {
    // The signal alone isn't enough: only after the wait has the process surely gone, and its
    // sockets with it.
    process_->kill(SIGKILL);
    process_->wait();
  }

 private:
  std::optional<Child> process_;
  UniqueFd connection_;
};

class TrustedServer : public testing::TestWithParam<int> {};

TEST_P(TrustedServer, BelongsToSomebodyWhoMayServe) {
  if (::getuid() != 0) GTEST_SKIP() << "needs a second account";
  const passwd nobody = *::getpwnam("nobody");
  const std::string state = std::getenv("QVX_STATE_DIR");
  KeyStore::machine();  // makes the folders while root owns them
  local_socket_path("");

  ServerOf stranger("nobody", GetParam());
  EXPECT_FALSE(stranger.is_trusted());
  // Here 0 means trusted. Added to setuid's own 0 for success, the sum is 0 only if both went
  // well.
  const auto nobodys_own = [&] { return stranger.is_trusted() ? 0 : 1; };
  EXPECT_EQ(Child([&] { return ::setuid(nobody.pw_uid) + nobodys_own(); }).wait(), 0);

  // Whoever owns this directory may serve other accounts, but root doesn't rely on a directory
  // that isn't its own.
  ASSERT_EQ(::chown(state.c_str(), nobody.pw_uid, gid_t(-1)), 0);
  EXPECT_FALSE(stranger.is_trusted()) << "root uses nobody's directory";
  const auto for_daemon = [&] { return stranger.is_trusted() ? 0 : 1; };
  EXPECT_EQ(Child(for_daemon, "daemon").wait(), 0) << "owns the state directory";
  ASSERT_EQ(::chown(state.c_str(), 0, gid_t(-1)), 0);

  const std::string administrators = "SOFTWARE\\QUARVEX\\administrators";
  // The value is the name of nobody's own group, which makes that account an administrator until
  // the key is removed again.
  KeyStore::machine().set(administrators, KeyValue::text(::getgrgid(nobody.pw_gid)->gr_name));
  EXPECT_TRUE(stranger.is_trusted()) << "administers the stack";
  KeyStore::machine().remove(administrators);
  EXPECT_FALSE(stranger.is_trusted());

  ServerOf root("root", GetParam());
  // Root may serve anybody, even an account without any rights.
  EXPECT_EQ(Child([&] { return root.is_trusted() ? 0 : 1; }, "nobody").wait(), 0);
}

/// There the owner of the state directory and all strangers have one number.
TEST_P(TrustedServer, IsNobodyWhomAUserNamespaceDoesNotKnow) {
  if (::getuid() != 0) GTEST_SKIP() << "needs a second account";
  KeyStore::machine();
  ServerOf stranger("daemon", GetParam());
  for (const uid_t inside : {0, 1000}) {
    // Answers 0 for not trusted, 1 for trusted and 2 when there is no namespace to be had, so a
    // missing feature isn't taken for a result.
    Child client([&] { return enter_user_namespace(inside) ? int(stranger.is_trusted()) : 2; }, "nobody");
    const int answer = client.wait();
    if (answer == 2) GTEST_SKIP() << "this machine has no user namespaces for ordinary accounts";
    EXPECT_EQ(answer, 0) << inside;
  }
}

INSTANTIATE_TEST_SUITE_P(Transports, TrustedServer, testing::Values(AF_INET, AF_UNIX));

/// Root listened for somebody, as systemd does, who gives the socket's file the name of a daemon.
TEST(TrustedServer, HasNotMovedItsSocketHere) {
  const std::string daemon = local_socket_path("daemon");
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = ""};
  (state_dir() + "/strangers").copy(address.sun_path, sizeof address.sun_path - 1);
  const UniqueFd listener(::socket(AF_UNIX, SOCK_STREAM, 0)), client(::socket(AF_UNIX, SOCK_STREAM, 0));
  ASSERT_EQ(::bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(::listen(listener.get(), 1), 0);
  // Renaming moves the file, but the socket keeps the address it was bound to, and the two now
  // differ.
  ASSERT_EQ(::rename(address.sun_path, daemon.c_str()), 0);
  ASSERT_TRUE(connect_to_itself(client.get(), daemon));
  // The account alone looks right, since it is the caller's own. Trust has to be refused for
  // another reason, the name.
  EXPECT_EQ(peer_user(client.get()), ::getuid());
  EXPECT_FALSE(ServerIdentity(client.get()).is_trusted());
}

TEST(TrustedServer, HasNotLeftYet) {
  ServerOf server(nullptr, AF_INET);
  EXPECT_TRUE(server.is_trusted());
  // The client's end stays open, yet nobody is left on the other side to vouch for.
  server.leave();
  EXPECT_FALSE(server.is_trusted());
}

/// A new connection belongs to whoever listens, until it is accepted.
TEST(TrustedServer, MayBeSlowToAccept) {
  // Without root the server can only run under the caller's account, and the expected number
  // follows that.
  const char* const user = ::getuid() == 0 ? "nobody" : nullptr;
  const uid_t expected = user ? ::getpwnam(user)->pw_uid : ::getuid();
  int ready[2];
  ASSERT_EQ(::pipe(ready), 0);
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_ANY)}, {}};
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  Child server(
      [&] {
        const UniqueFd listener(::socket(AF_INET, SOCK_STREAM, 0));
        if (::bind(listener.get(), any, size) || ::listen(listener.get(), 1)) return 1;
        if (::getsockname(listener.get(), any, &size)) return 2;
        if (::write(ready[1], &address, sizeof address) < 0) return 3;
        ::pause();
        return 0;
      },
      user);
  ASSERT_EQ(::read(ready[0], &address, sizeof address), ssize_t(sizeof address));
  // The server listens on all addresses, so what it reported names none in particular. Only the
  // port is taken from it.
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  const UniqueFd connection(::socket(AF_INET, SOCK_STREAM, 0));
  // The kernel completes the connection for the listener's queue, so this succeeds although the
  // child never accepts.
  ASSERT_EQ(::connect(connection.get(), any, sizeof address), 0);
  EXPECT_EQ(server_user(connection.get()), expected);
  server.kill(SIGKILL);
  server.wait();
  // The same connection loses its trust when its listener dies.
  EXPECT_FALSE(ServerIdentity(connection.get()).is_trusted());
}

/// The kernel doesn't know who serves elsewhere. Datagram sockets stand in for connections: they have ends,
/// and nothing is sent.
TEST(TrustedServer, MayBeOnAnotherHost) {
  // Answers -1 when there is no way to the address, which the caller must tell from 0 for not
  // trusted.
  const auto is_trusted = [](in_addr address) {
    const UniqueFd socket(::socket(AF_INET, SOCK_DGRAM, 0));
    const sockaddr_in peer{AF_INET, htons(9), address, {}};
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&peer), sizeof peer)) return -1;
    return int(ServerIdentity(socket.get()).is_trusted());
  };
  for (const bool has_netlink : {true, false}) {  // some service managers allow none
    // The second round makes netlink sockets fail, and the answers must be the same without them.
    if (!has_netlink && !refuse_call(SYS_socket, EAFNOSUPPORT, AF_NETLINK)) continue;
    EXPECT_EQ(is_trusted({htonl(0x7f010203)}), 0) << "127.1.2.3 is here, but belongs to no interface";
    // This address comes from a block reserved for documentation, so no interface here should have
    // it.
    const int elsewhere = is_trusted({htonl(0xc0000201)});
    if (elsewhere < 0) GTEST_SKIP() << "this machine has no route to other hosts";
    EXPECT_EQ(elsewhere, 1) << has_netlink;
  }
}

/// Anybody may listen here on the port of a server elsewhere.
TEST(TrustedServer, IsNotWhoListensHereOnItsPort) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const sockaddr_in anywhere{AF_INET, htons(5000), {htonl(INADDR_ANY)}, {}};
  // Serves on both hosts, and calls `ready` only once connections can arrive.
  const auto listen = [&](const std::function<void()>& ready) {
    const UniqueFd listener(::socket(AF_INET, SOCK_STREAM, 0));
    if (::bind(listener.get(), reinterpret_cast<const sockaddr*>(&anywhere), sizeof anywhere)) return 1;
    if (::listen(listener.get(), 5)) return 2;
    ready();
    ::pause();
    return 0;
  };
  const NeighbourHost server(listen);
  int ready[2];
  ASSERT_EQ(::pipe(ready), 0);
  // The stranger listens on port 5000 of every address here, the same port as the server on the
  // neighbour.
  const Child stranger([&] { return listen([&] { EXPECT_EQ(::write(ready[1], "", 1), 1); }); }, "nobody");
  char byte;
  // The client connects only when the stranger is listening, or the case would prove nothing.
  ASSERT_EQ(::read(ready[0], &byte, 1), 1);
  const sockaddr_in there{AF_INET, htons(5000), {::inet_addr("10.1.0.9")}, {}};
  const UniqueFd connection(::socket(AF_INET, SOCK_STREAM, 0));
  ASSERT_EQ(::connect(connection.get(), reinterpret_cast<const sockaddr*>(&there), sizeof there), 0);
  // A search for the port alone would find nobody's listener. The address must count as well, and
  // it belongs to the other host.
  EXPECT_TRUE(ServerIdentity(connection.get()).is_trusted());
}

}  // namespace
}  // namespace qvx

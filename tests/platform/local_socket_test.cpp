#include "platform/local_socket.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <pwd.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <set>
#include <string>
#include <system_error>

#include "platform/folder.h"
#include "platform/peer_socket.h"
#include "platform/peer_user.h"
#include "platform/state_dir.h"
#include "platform/unique_fd.h"
#include "support/child.h"
#include "support/refuse_call.h"
#include "support/short_of_memory.h"

namespace qvx {
namespace {

TEST(LocalSocket, NoNameLeadsOutOfTheFolder) {
  const std::string folder = state_dir() + "/sockets/";
  std::set<std::string> paths;
  for (const std::string name : {"a", "A", "", ".", "..", "../a", "/etc/passwd", "a b", "a%20b", "=a"}) {
    const std::string path = local_socket_address(name).sun_path;
    ASSERT_EQ(path.substr(0, folder.size()), folder);
    EXPECT_EQ(path.find_first_of("/.", folder.size()), path.npos) << path;
    EXPECT_TRUE(paths.insert(path).second) << path;
  }
  EXPECT_STRNE(local_socket_address(std::string(300, 'x')).sun_path,
               local_socket_address(std::string(301, 'x')).sun_path);
}

/// A server on 127.0.0.1 or ::1 and a client of it that runs as another user. The client of an IPv4 server
/// may have an IPv6 socket. It may end its sending side before it is accepted.
std::optional<uid_t> user_of_tcp_client(int family, bool has_ipv6_socket = false, bool ends_early = false) {
  const UniqueFd server(::socket(family, SOCK_STREAM, 0));
  sockaddr_storage address{};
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
          const in_port_t port = reinterpret_cast<sockaddr_in&>(address).sin_port;
          auto& mapped = reinterpret_cast<sockaddr_in6&>(address) = {};
          mapped.sin6_family = AF_INET6;
          mapped.sin6_port = port;
          ::inet_pton(AF_INET6, "::ffff:127.0.0.1", &mapped.sin6_addr);
          size = sizeof mapped;
        }
        const UniqueFd socket(::socket(address.ss_family, SOCK_STREAM, 0));
        if (::connect(socket.get(), any, size)) return 1;
        if (ends_early) ::shutdown(socket.get(), SHUT_WR);
        ::pause();
        return 0;
      },
      ::getuid() == 0 ? "nobody" : nullptr);
  const UniqueFd connection(::accept(server.get(), nullptr, nullptr));
  char byte;
  while (ends_early && ::recv(connection.get(), &byte, 1, 0) != 0) continue;
  const auto user = peer_user(connection.get());
  client.kill(SIGKILL);
  client.wait();
  EXPECT_EQ(peer_user(connection.get()), std::nullopt) << "a closed end belongs to nobody";
  return user;
}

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
  if (!::bind(ipv6.get(), reinterpret_cast<sockaddr*>(&loopback), sizeof loopback)) {
    EXPECT_EQ(user_of_tcp_client(AF_INET6), expected);
    EXPECT_EQ(user_of_tcp_client(AF_INET, true), expected);
  }
}

TEST(PeerUser, IsFoundWithoutSocketDiagnosticsToo) {
  if (!refuse_call(SYS_socket, EPERM, AF_NETLINK)) GTEST_SKIP() << "this machine has no system call filters";
  expect_owners_of_tcp_clients();
}

TEST(PeerUser, IsFoundInTheTableOrNotWithoutMemory) {
  const TcpServer server;
  const UniqueFd client = server.connect();
  const UniqueFd connection(::accept(server.fd(), nullptr, nullptr));
  if (!refuse_call(SYS_socket, EPERM, AF_NETLINK)) GTEST_SKIP() << "this machine has no system call filters";
  run_short_of_memory([&] {
    try {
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
  try {
    peer_user(connection.get());
  } catch (const std::system_error&) {
    GTEST_SKIP() << "this kernel has no socket diagnostics";
  }
  client.reset();
  EXPECT_EQ(peer_user(connection.get()), std::nullopt);
}

TEST(PeerUser, IsTheOwnerOfTheOtherEnd) {
  expect_owners_of_tcp_clients();
  int pair[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
  const UniqueFd one(pair[0]), two(pair[1]);
  EXPECT_EQ(peer_user(pair[0]), ::getuid());
}

TEST(LocalSocket, LeavesNoFileWithoutDescriptors) {
  local_socket_address("any");  // makes the folders
  const std::string folder = state_dir() + "/sockets";
  const auto before = names_in(folder);
  Child server([] {
    const PeerSocket socket = PeerSocket::open_locally(0);
    if (refuse_call(SYS_openat, EMFILE)) SocketFile::bind(socket.get());
    return 0;
  });
  EXPECT_EQ(server.wait(), 0);
  EXPECT_EQ(names_in(folder), before);
}

}  // namespace
}  // namespace qvx

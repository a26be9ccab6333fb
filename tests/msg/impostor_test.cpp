#include "support/impostor.h"

#include <gtest/gtest.h>

#include <future>
#include <mutex>
#include <thread>
#include <vector>

#include "msg/message_layer.h"

namespace qvx {
namespace {

/// A daemon of root's that takes a few clients, and the accounts that these have proved.
class Daemon {
 public:
  Daemon(const char* address, size_t clients) : threads_(clients) {
    EXPECT_EQ(clsclisten(user_.block(), address, nullptr, &listener_, 0), 0u);
    for (std::thread& thread : threads_) thread = std::thread([this] { answer(); });
  }

  std::vector<std::string> clients() {
    for (std::thread& thread : threads_) thread.join();
    return clients_;
  }

 private:
  void answer() {
    clsccon* connection = nullptr;
    char user[161] = "";
    const uint32_t status = clscanswer(listener_, nullptr, &connection, "/auth", nullptr, user, sizeof user,
                                       2, CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
    const std::lock_guard lock(mutex_);
    if (status == 0) clients_.emplace_back(user);
  }

  LayerUser user_{2};
  clsccon* listener_ = nullptr;
  std::mutex mutex_;
  std::vector<std::string> clients_;
  std::vector<std::thread> threads_;
};

const std::vector<std::string> kNobody;

/// Whether a client of root's that wants to know its server believes the one at an address.
bool is_believed(const char* address) {
  const LayerUser client(1);
  clsccon* connection = nullptr;
  char user[161] = "";
  return clscconnect(client.block(), address, nullptr, &connection, "/auth", nullptr, user, sizeof user, 3,
                     CLSC_CON_AUTHENTICATE) == 0;
}

TEST(Impostor, IsNoClientOfRoots) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  for (const Deception& deception : kDeceptions) {
    Daemon daemon(deception.daemon, 2);
    deception();
    EXPECT_EQ(daemon.clients(), kNobody) << deception.what;
  }
}

TEST(Impostor, IsNoClientOfRootsFromAnotherHost) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour(deceive_from_another_host);
  EXPECT_EQ(Daemon(kDaemon, 2).clients(), kNobody);
}

/// He has got an address of this host, from which root's old client still believes to be connected.
TEST(Impostor, IsNoClientOfRootsFromAnAddressThatHasMoved) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const sockaddr_in moving = place("10.1.0.5", 6000), daemons = place("10.1.0.1", kDaemonsPort);
  int moved[2];
  ASSERT_EQ(::pipe(moved), 0);
  const NeighbourHost neighbour([&](const auto& ready) {
    ready();
    char byte;
    if (::read(moved[0], &byte, 1) != 1) return 1;
    ip("addr add 10.1.0.5/24 dev peer0");
    deceive(ImpostorsConnection(connect(socket_at(moving), daemons)), ImpostorsConnection(connect(daemons)));
    return 0;
  });
  ip("addr add 10.1.0.5/24 dev eth0");
  UniqueFd listener = socket_at(daemons);
  ASSERT_EQ(::listen(listener.get(), 1), 0);
  const UniqueFd client = connect(socket_at(moving), daemons);
  UniqueFd served(::accept(listener.get(), nullptr, nullptr));
  ip("addr del 10.1.0.5/24 dev eth0");
  const linger at_once{1, 0};
  ASSERT_EQ(::setsockopt(served.get(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once), 0);
  served.reset();
  listener.reset();

  Daemon daemon(kDaemon, 2);
  ASSERT_EQ(::write(moved[1], "", 1), 1);
  EXPECT_EQ(daemon.clients(), kNobody);
  sockaddr_in peer;
  socklen_t size = sizeof peer;
  EXPECT_EQ(::getpeername(client.get(), reinterpret_cast<sockaddr*>(&peer), &size), 0) << "it has noticed";
}

/// Root listened for him, as systemd does, and he gave the socket's file the name of a daemon.
TEST(Impostor, IsNoServerOfRoots) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  Daemon daemon(kDaemon, 1);
  Stream listener = Stream::listen(*Endpoint::parse(kLocalDaemon));
  auto client = std::async(std::launch::async, [] { return is_believed(kLocalDaemon); });
  std::optional<Stream> accepted;
  while (!(accepted = listener.accept())) std::this_thread::yield();
  deceive(ImpostorsConnection(UniqueFd(::dup(accepted->fd()))), ImpostorsConnection(connect_to_daemon()));
  accepted->shut_down();
  EXPECT_FALSE(client.get());
  EXPECT_EQ(daemon.clients(), kNobody);
}

/// He serves on the port that the daemon has here.
TEST(Impostor, IsNoServerOfRootsOnAnotherHost) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour([](const auto& ready) {
    const UniqueFd listener = socket_at(place("0.0.0.0", kDaemonsPort));
    EXPECT_EQ(::listen(listener.get(), 1), 0);
    ready();
    const ImpostorsConnection client(UniqueFd(::accept(listener.get(), nullptr, nullptr)));
    deceive(client, ImpostorsConnection(connect(place("10.1.0.1", kDaemonsPort))));
    return 0;
  });
  Daemon daemon(kDaemon, 1);
  EXPECT_FALSE(is_believed("(ADDRESS=(PROTOCOL=tcp)(HOST=10.1.0.9)(PORT=5000))"));
  EXPECT_EQ(daemon.clients(), kNobody);
}

}  // namespace
}  // namespace qvx

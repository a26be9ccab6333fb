#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <pwd.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "diag/service_fixture.h"
#include "msg/command_messages.h"
#include "msg/daemon_ports.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "qvx/clsdm.h"
#include "qvx/clsu_level.h"
#include "support/child.h"
#include "support/silent_directory.h"
#include "support/silent_neighbour.h"

namespace qvx {
namespace {

void set_most_descriptors(rlim_t count) {
  rlimit limit;
  ::getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = std::min(count, limit.rlim_max);
  ::setrlimit(RLIMIT_NOFILE, &limit);
}

/// A daemon of root that takes commands and has few descriptors, and an ordinary user who is up to no good.
class Strangers : public ServiceTest {
 protected:
  void SetUp() override {
    if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
    ServiceTest::start();
    clsdcompreg("Pump of the test", "pump", 0, 0, 0, 0);
    choose_daemon_ports();
    set_most_descriptors(120);
    int32_t error = 0;
    const clsdmcallbacks callbacks{};
    daemon_ = clsdms_init(nullptr, nullptr, nullptr, CLSDM_TEST, 0, &callbacks, nullptr, &error);
    ASSERT_NE(daemon_, nullptr) << error;
  }
  ~Strangers() override {
    if (daemon_) clsdms_term(daemon_);
  }

  clsdmctx* daemon_ = nullptr;
};

TEST_F(Strangers, HoldUpNoCommandsOfOthers) {
  const std::string address = command_address(*command_daemon(CLSDM_TEST));
  const std::string introduction = frame(48, 1, 1);
  const struct {
    const char* trick;
    std::string bytes;  ///< what each of his connections sends, before it falls silent
  } rows[] = {{"silence", ""},
              {"only introductions", introduction},
              {"half a header", introduction + frame(100, 2, 0).substr(0, 20)},
              {"half a message", introduction + frame(100, 2, 0).substr(0, 99)},
              {"long messages", introduction + frame((16 << 20) - 1, 2, 0) + std::string(60'000, 'x')}};
  for (const auto& row : rows) {
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    Child stranger(
        [&] {
          set_most_descriptors(1000);
          std::vector<Stream> connections;
          for (int i = 0; i < 400; ++i) {
            try {
              connections.push_back(connect_to(address));
              connections.back().send(row.bytes.data(), row.bytes.size());
            } catch (const std::system_error&) {  // he tries again
            }
          }
          if (::write(ready[1], "", 1) == 1) ::pause();
          return 0;
        },
        "nobody");
    char byte;
    ASSERT_EQ(::read(ready[0], &byte, 1), 1);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(clsu_set_daemon_levels(nullptr, CLSDM_TEST, 1, "pump=3"), 0) << row.trick;
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << row.trick;
    ::close(ready[0]);
    ::close(ready[1]);
  }
}

#ifndef __SANITIZE_THREAD__  // it lets no forked process start threads
/// Who asks for a stranger's name and groups may have to wait for long.
TEST_F(Strangers, HoldUpNobodyWithASilentDirectory) {
  int start[2];
  ASSERT_EQ(::pipe(start), 0);
  char byte;
  Child stranger(
      [&] {
        return ::read(start[0], &byte, 1) == 1 ? clsu_set_daemon_levels(nullptr, CLSDM_TEST, 1, "pump=3") : 2;
      },
      "nobody");
  const SilentDirectory directory(::getpwnam("nobody")->pw_uid);
  ASSERT_EQ(::write(start[1], "", 1), 1);
  SilentDirectory::wait_until_asked();
  EXPECT_EQ(clsu_set_daemon_levels(nullptr, CLSDM_TEST, 1, "pump=3"), 0);
}
#endif

/// Connects, introduces itself and stays; says whether the server has greeted it.
bool is_greeted(const sockaddr_in& server, const char* interface = "") {
  const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
  const timeval patience{5, 0};
  ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  const std::string introduction = frame(48, 1, 1);
  char greeting[48];
  return ::setsockopt(socket, SOL_SOCKET, SO_BINDTODEVICE, interface, socklen_t(std::strlen(interface))) ==
             0 &&
         ::connect(socket, reinterpret_cast<const sockaddr*>(&server), sizeof server) == 0 &&
         ::send(socket, introduction.data(), introduction.size(), MSG_NOSIGNAL) > 0 &&
         ::recv(socket, greeting, sizeof greeting, MSG_WAITALL) == sizeof greeting;
}

/// The kernel must know whose a connection is, however it was made.
TEST_F(Strangers, HoldNoMoreThanTheirShare) {
  const in_port_t port = htons(Endpoint::parse(command_address(*command_daemon(CLSDM_TEST)))->port);
  const sockaddr_in daemon{AF_INET, port, {htonl(INADDR_LOOPBACK)}, {}};
  Child stranger(
      [&] {
        set_most_descriptors(1000);
        int greeted = 0;
        while (greeted < 100 && is_greeted(daemon, "lo")) ++greeted;
        return greeted;
      },
      "nobody");
  const int greeted = stranger.wait();
  EXPECT_GT(greeted, 50);
  EXPECT_LE(greeted, 60) << "more than half of the descriptors";
}

TEST_F(Strangers, HaveFewHandles) {
  HandwritingPeer peer(command_address(*command_daemon(CLSDM_TEST)));
  std::string all;  // at once, since the daemon ends each that it looks at
  for (uint16_t id = 2; id <= 17; ++id) all += frame(48, 2, 1, id);
  peer.write(all);
  while (!peer.take().empty()) continue;
}

/// The kernel knows no accounts on other hosts.
TEST(Neighbours, LeaveRoomForOthersWhileTheyAreUnknown) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  constexpr const char* kAddress = "(ADDRESS=(PROTOCOL=tcp)(HOST=10.1.0.1)(PORT=7777))";
  const SilentNeighbour neighbour;
  set_most_descriptors(100);
  const LayerUser server(2), client(1);
  clsccon* listener = nullptr;
  ASSERT_EQ(clsclisten(server.block(), kAddress, nullptr, &listener, 0), 0u);
  neighbour.wait();
  EXPECT_TRUE(client.connect(kAddress));
}

/// Behind a gateway there may be hundreds of honest clients.
TEST(Neighbours, MayBeManyAtOneAddressAndLeaveRoomForRoot) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  constexpr const char* kAddress = "(ADDRESS=(PROTOCOL=tcp)(HOST=10.1.0.1)(PORT=7777))";
  int end[2];
  ASSERT_EQ(::pipe(end), 0);
  const NeighbourHost gateway([&](const auto& ready) {
    ready();
    const sockaddr_in server{AF_INET, htons(7777), {::inet_addr("10.1.0.1")}, {}};
    for (int clients = 0; clients < 150;) clients += is_greeted(server);
    while (is_greeted(server)) continue;
    if (::write(end[1], "", 1) == 1) ::pause();
    return 0;
  });
  set_most_descriptors(200);
  const LayerUser server(2), client(1);
  clsccon* listener = nullptr;
  ASSERT_EQ(clsclisten(server.block(), kAddress, nullptr, &listener, 0), 0u);
  for (int i = 0; i < 150; ++i) LayerUser::answer(listener);
  char byte;
  ASSERT_EQ(::read(end[0], &byte, 1), 1);
  EXPECT_TRUE(client.connect(kAddress));
}

}  // namespace
}  // namespace qvx

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>
#include <vector>

#include "platform/endpoint.h"
#include "platform/stream.h"
#include "support/child.h"
#include "support/silent_neighbour.h"
#include "zelk/transport/peer.h"
#include "zelk/zelk_fixture.h"

// Ordinary users of the host beside a daemon that runs as root.

namespace qvx::zelk {
namespace {

/// A listener's name, and the flags of endpoints.
class Strangers : public testing::TestWithParam<std::tuple<std::string, uint32_t>> {
 protected:
  void SetUp() override {
    if (::getuid() != 0) GTEST_SKIP() << "only root can become another user";
  }

  /// Where a plain socket finds the listener.
  static qvx::Endpoint place_of(const std::string& name) {
    if (name.starts_with("ipc://")) return qvx::Endpoint::local("qvx_zelk_" + name.substr(6));
    return qvx::Endpoint::tcp("127.0.0.1", uint16_t(std::stoi(name.substr(name.rfind(':') + 1))));
  }
};
INSTANTIATE_TEST_SUITE_P(All, Strangers,
                         testing::Combine(testing::Values("tcp://127.0.0.1", "ipc://daemon"),
                                          testing::Values(0, ZELK_FRAMED | ZELK_AUTHENTICATED)));

/// Takes connections as fast as it can: silent ones, ones with a little data, and ones that are reset.
int crowd(const qvx::Endpoint& place, int ready) {
  std::vector<Stream> held;
  for (int i = 0; i < 200; ++i) {
    try {
      bool is_pending = false;
      Stream stream = Stream::connect(place, Deadline::after(std::chrono::seconds(1)), is_pending);
      if (i % 3 == 1) stream.send("hal", 3);
      if (i % 3 == 2) {
        const linger at_once{1, 0};
        ::setsockopt(stream.fd(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
      } else {
        held.push_back(std::move(stream));
      }
    } catch (const std::system_error&) {
    }
  }
  if (::write(ready, "x", 1) != 1) return 1;
  ::pause();
  return 0;
}

TEST_P(Strangers, LeaveRoomForOthers) {
  constexpr rlim_t kDescriptors = 100;
  const Started library;
  const auto [kind, flags] = GetParam();
  const Handle context = make_context(), listener = make_listener(context, kind.c_str(), flags);
  if (flags) zelkSetAttributeStringF(ZELK_HERE, listener, "authRepository", "/auth", 5, 0);
  const std::string name = text_of(listener, "name");
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  Child stranger([&] { return crowd(place_of(name), ends[1]); }, "nobody");
  const rlimit few{kDescriptors, kDescriptors};
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);

  // A server that keeps whom it has accepted, and answers all who speak.
  std::jthread server([&](const std::stop_token& stop) {
    std::vector<Handle> clients;
    Handle container;
    zelkContainerF(ZELK_HERE, context, container.place(), 0);
    zelkAssociateF(ZELK_HERE, container, listener, 0);
    while (!stop.stop_requested()) {
      zelkreqinfo record;
      uint32_t count = 0;
      if (zelkWaitF(ZELK_HERE, container, &record, 1, &count, 20, 0)) continue;
      if (record.type == zelkreqtypeAccept && record.ret == 0) {
        clients.emplace_back(record.endpA);
        zelkAssociateF(ZELK_HERE, container, record.endpA, 0);
      } else if (record.type == zelkreqtypeRecv) {
        send(record.endp, "answer");
        zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
      } else if (record.type == zelkreqtypeDisconnect) {
        std::erase_if(clients, [&](const Handle& client) { return client == record.endp; });
      }
    }
    EXPECT_LE(clients.size(), kDescriptors / 2 + 1);
  });
  char byte;
  ASSERT_EQ(::read(ends[0], &byte, 1), 1);
  const Handle client = make_endpoint(context, nullptr, flags), address = make_address(context, name);
  set_number(client, "timeout.syncRecv", 5000);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  EXPECT_EQ(send(client, "hello"), 0u);
  EXPECT_EQ(receive(client, 6), "answer");
}

/// The flags of endpoints. Those without authentication get it by attribute: on a shared connection each
/// logical one proves itself then.
class Neighbours : public testing::TestWithParam<uint32_t> {
 protected:
  static void secure(uint64_t endpoint) {
    if (GetParam() & ZELK_AUTHENTICATED) return;
    EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, endpoint, "security", "clsa", 4, 0), 0u);
  }
};
INSTANTIATE_TEST_SUITE_P(All, Neighbours,
                         testing::Values(ZELK_FRAMED | ZELK_AUTHENTICATED, ZELK_SHARED | ZELK_AUTHENTICATED,
                                         ZELK_SHARED));

/// The kernel knows no accounts on other hosts.
TEST_P(Neighbours, LeaveRoomForOthersWhileTheyAreUnknown) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const SilentNeighbour neighbour;
  const rlimit few{100, 100};
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
  const Started library;
  const Handle context = make_context(), address = make_address(context, "tcp://10.1.0.1:7777");
  const Handle client = make_endpoint(context, nullptr, GetParam());
  const Handle listener = make_endpoint(context, nullptr, GetParam());
  secure(client);
  secure(listener);
  ASSERT_EQ(zelkBindF(ZELK_HERE, listener, address, 0), 0u);
  ASSERT_EQ(zelkListenF(ZELK_HERE, listener, 0), 0u);
  const Bystander serving(context);
  neighbour.wait();
  set_number(client, "timeout.syncConnect", 5000);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
}

/// Anybody can take the name of a daemon that isn't running.
TEST_P(Strangers, AreNoTrustedServers) {
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  const auto [kind, flags] = GetParam();
  const auto serve = [&, kind = kind, flags = flags] {
    const Started library;
    const Handle context = make_context(), listener = make_listener(context, kind.c_str(), flags);
    const std::string name = text_of(listener, "name");
    uint64_t client;
    if (::write(ends[1], name.c_str(), name.size() + 1) < 0) return 1;
    return int(zelkAcceptSyncF(ZELK_HERE, listener, &client, 0) || receive(client, 1) != "");
  };
  for (const char* const user : {"root", "nobody"}) {
    Child server(serve, user);
    char name[256] = "";
    ASSERT_GT(::read(ends[0], name, sizeof name), 0);
    const Started started;
    const Handle context = make_context(), address = make_address(context, name);
    Handle client = make_endpoint(context, nullptr, flags);
    EXPECT_FALSE(is_trusted_server(client));
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    EXPECT_EQ(is_trusted_server(client), user == std::string_view("root"));
    client.reset();
    EXPECT_EQ(server.wait(), 0);
  }
}

}  // namespace
}  // namespace qvx::zelk

/*
 * Pings addresses inside a network namespace of its own and checks the result codes: from many
 * threads at once, with unusable arguments, and with two interfaces in one subnet, where the
 * source address must decide which one is used.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <thread>
#include <vector>

#include "qvx/clsicmp.h"
#include "support/neighbour_host.h"

namespace qvx {
namespace {

struct Ping : testing::Test {
  void SetUp() override {
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  }
};

TEST_F(Ping, FromManyThreadsReachesThisHost) {
  EXPECT_EQ(clsicmp_ping("127.0.0.1", "127.0.0.1"), 0u);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([] {
      // Eight threads make 160 failing and 160 successful calls in all. A reply or result that
      // reached the wrong thread would show as a wrong code. The threads are joined when the
      // vector goes out of scope.
      for (int k = 0; k < 20; ++k) EXPECT_EQ(clsicmp_ping("127.0.0.1", "localhost"), 7u);
      for (int k = 0; k < 20; ++k) EXPECT_EQ(clsicmp_ping("127.0.0.1", "127.0.0.1"), 0u);
    });
  }
}

TEST_F(Ping, SaysWhatIsWrong) {
  // A bad source gives 2, and it is noticed first: with both arguments null the answer is 2 as
  // well.
  EXPECT_EQ(clsicmp_ping("10.9.9.9", "127.0.0.1"), 2u);
  EXPECT_EQ(clsicmp_ping("here", "127.0.0.1"), 2u);
  EXPECT_EQ(clsicmp_ping(nullptr, nullptr), 2u);
  EXPECT_EQ(clsicmp_ping("127.0.0.1", "no..name"), 4u);
  EXPECT_EQ(clsicmp_ping("127.0.0.1", "255.255.255.255"), 5u);  // a broadcast is refused
}

TEST_F(Ping, LeavesThroughTheInterfaceOfItsSource) {
  // Both interfaces are in one subnet, and the neighbour has its address on the second one only.
  for (const char* const interface : {"all", "default"})
    std::ofstream("/proc/sys/net/ipv4/conf/" + std::string(interface) + "/rp_filter") << 0;
  const NeighbourHost neighbour(
      [](const auto& ready) { return ready(), ::pause(); },
      {.eth0 = "10.1.0.1/24", .peer0 = "10.3.0.9/24", .eth1 = "10.1.0.2/24", .peer1 = "10.1.0.9/24"});
  EXPECT_EQ(clsicmp_ping("10.1.0.2", "10.1.0.9"), 0u);
  EXPECT_EQ(clsicmp_ping("10.1.0.1", "10.1.0.2"), 0u);  // an address of this host

  const auto start = std::chrono::steady_clock::now();
  // Nobody has this address, so the call waits for its full time, about a second. The lower bound
  // leaves 10 milliseconds for rounding, the upper one much more for a busy machine.
  EXPECT_EQ(clsicmp_ping("10.1.0.1", "10.1.0.77"), 1u);
  const auto time = std::chrono::steady_clock::now() - start;
  EXPECT_GE(time, std::chrono::milliseconds(990));
  EXPECT_LT(time, std::chrono::seconds(10));
}

}  // namespace
}  // namespace qvx

/*
 * Asks for the private addresses of an interface that the fixture makes in a network namespace,
 * with the network class given through the environment. The tests shrink the number of buffers and
 * their length step by step and check what is still copied and which needs are reported back.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "qvx/clsu_private_ip.h"
#include "support/network_namespace.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

struct PrivateAddresses : testing::Test {
  void SetUp() override {
    // The skip also returns from here, so the commands below never touch the machine's own
    // network.
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    ip("link add eth1 type veth peer name eth1p");
    ip("link set eth1 up");
    ip("addr add 10.1.0.1/24 dev eth1");
    ip("addr add 10.1.0.200/24 dev eth1");
    ::setenv("RUVO_DEVELOPMENT_ENVIRONMENT", "True", 1);
    ::setenv("QVX_NETWORK_CLASS", "eth1:10.1.0.0,cluster_interconnect", 1);
  }

  const TempDir folder;
  // Sixteen bytes hold the longest IPv4 text, 15 characters and the final zero. The length and
  // count below are changed by the calls, so each step starts with what the one before left unless
  // it sets them.
  char first[16] = "", second[16] = "";
  char* buffers[2] = {first, second};
  uint64_t length = sizeof first;
  uint32_t count = 2;
};

TEST_F(PrivateAddresses, AreCopiedAsFarAsThereIsRoom) {
  EXPECT_EQ(clsu_get_private_ip_addresses(nullptr, nullptr, buffers, &length, &count), 0u);
  EXPECT_EQ(first + std::string(" ") + second, "10.1.0.1 10.1.0.200");

  // With room for one, the first address is still copied; the 8 tells that there are more, and
  // count becomes the number needed.
  count = 1, first[0] = 0;
  EXPECT_EQ(clsu_get_private_ip_addresses(nullptr, nullptr, buffers, &length, &count), 8u);
  EXPECT_STREQ(first, "10.1.0.1");
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(clsu_get_private_ip_addr(nullptr, nullptr, second, &length), 0u);
  EXPECT_STREQ(second, "10.1.0.1");

  count = 0;
  EXPECT_EQ(clsu_get_private_ip_addresses(nullptr, nullptr, buffers, &length, &count), 8u);
  EXPECT_EQ(count, 2u);

  length = 10, second[0] = 0;  // the first one fits, the second one is longer
  EXPECT_EQ(clsu_get_private_ip_addresses(nullptr, nullptr, buffers, &length, &count), 6u);
  EXPECT_STREQ(first, "10.1.0.1");
  EXPECT_STREQ(second, "");
  EXPECT_EQ(length, sizeof "10.1.0.200");
}

TEST_F(PrivateAddresses, SayWhyThereAreNone) {
  ::setenv("QVX_NETWORK_CLASS", "eth1:10.1.0.0,public", 1);
  EXPECT_EQ(clsu_get_private_ip_addresses(nullptr, nullptr, buffers, &length, &count), 7u);

  // The class still names no private network, so the 3 shows that null pointers are noticed before
  // the 7 is reached.
  buffers[1] = nullptr;
  EXPECT_EQ(clsu_get_private_ip_addresses(nullptr, nullptr, buffers, &length, &count), 3u);
  EXPECT_EQ(clsu_get_private_ip_addresses(nullptr, nullptr, nullptr, &length, &count), 3u);
  EXPECT_EQ(clsu_get_private_ip_addr(nullptr, nullptr, nullptr, &length), 3u);
  EXPECT_EQ(clsu_get_private_ip_addr(nullptr, nullptr, first, nullptr), 3u);
}

}  // namespace
}  // namespace qvx

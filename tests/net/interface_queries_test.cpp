#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "qvx/sclsi.h"
#include "support/network_namespace.h"

namespace qvx {
namespace {

using Lines = std::vector<std::string>;

struct Interfaces : testing::Test {
  void SetUp() override {
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    ip("link add eth0 type veth peer name peer0");
    ip("link set eth0 mtu 1400 address 02:00:00:00:00:0a up");
    ip("link set peer0 up");
    ip("addr add 10.1.2.3/24 dev eth0");
    ip("addr add 172.32.0.1/16 dev eth0 label eth0:1");
    ip("addr add 192.168.5.5/32 dev eth0");  // not listed
    ip("addr add 192.168.7.7/24 dev peer0");
  }

  /// A line for each address of the host.
  Lines list() {
    uint64_t count = 0;
    const int answer = sclsinodequery(&error, nullptr, nullptr, &count);
    if (answer != 2) return {"answer " + std::to_string(answer)};
    std::vector<sclsinodeinfo> records(count);
    EXPECT_EQ(sclsinodequery(&error, nullptr, records.data(), &count), 0);
    Lines lines;
    for (const auto& one : records) {
      lines.push_back(std::string(one.name) + " " + one.address + " " + one.mask + " " + one.subnet +
                      " via " + one.route_gateway + " out " + one.default_gateway +
                      (one.network == SCLSI_PRIVATE ? " private" : " public"));
    }
    std::ranges::sort(lines);
    return lines;
  }

  slosError error = {};
};

TEST_F(Interfaces, AreListedWithTheirNetworks) {
  const Lines expected = {
      "eth0 10.1.2.3 255.255.255.0 10.1.2.0 via 10.1.2.3 out UNKNOWN private",
      "eth0:1 172.32.0.1 255.255.0.0 172.32.0.0 via 172.32.0.1 out UNKNOWN public",
      "peer0 192.168.7.7 255.255.255.0 192.168.7.0 via 192.168.7.7 out UNKNOWN private",
  };
  EXPECT_EQ(list(), expected);
  ip("route add default via 192.168.7.1");  // the way out of the host is a public network
  EXPECT_EQ(list()[2], "peer0 192.168.7.7 255.255.255.0 192.168.7.0 via 192.168.7.7 out 192.168.7.1 public");

  sclsinodeinfo one = {};
  uint64_t count = 1;
  EXPECT_EQ(sclsinodequery(&error, nullptr, &one, &count), 2);
  EXPECT_EQ(count, 3u);
  EXPECT_EQ(one.filled, 0u);
  EXPECT_EQ(sclsiquery(&error, nullptr, &count), 3);
  sclsinodeinfo all[3];
  ASSERT_EQ(sclsinodequery(&error, nullptr, all, &count), 0);
  const auto eth0 =
      std::ranges::find_if(all, [](const auto& info) { return info.name == std::string("eth0"); });
  EXPECT_EQ(eth0->mtu, 1400u);
  EXPECT_EQ(eth0->interface_type, 6u);
  EXPECT_STREQ(eth0->mac, "02:00:00:00:00:0A");
}

TEST_F(Interfaces, HaveAddressesWithAnyLabelAndThoseOfTunnels) {
  ip("addr add 10.4.0.1/24 dev eth0 label eth0-backup");
  ip("addr add 10.5.0.1/24 dev peer0 label peer01");
  EXPECT_EQ(sclsistatip(&error, nullptr, "10.4.0.1", nullptr), 0);
  const Lines lines = list();
  ASSERT_EQ(lines.size(), 5u);
  EXPECT_TRUE(lines[1].starts_with("eth0 10.4.0.1 ")) << lines[1];
  EXPECT_TRUE(lines[3].starts_with("peer0 10.5.0.1 ")) << lines[3];

  if (std::system("ip tuntap add tun0 mode tun") != 0) GTEST_SKIP() << "the kernel has no tunnels";
  ip("addr add 10.6.0.1/24 dev tun0");
  EXPECT_EQ(sclsistatip(&error, nullptr, "10.6.0.1", nullptr), 0);
}

TEST_F(Interfaces, AnAddressIsFoundByNameAndSubnet) {
  sclsiifinfo wanted = {SCLSI_IPV4_TEXT, "ETH0:1", "172.32.0.0"};
  char address[16] = "";
  uint64_t length = 10;
  EXPECT_EQ(sclsitranslate(&error, &wanted, address, &length), 2);
  EXPECT_EQ(length, 11u);
  EXPECT_EQ(sclsitranslate(&error, &wanted, address, &length), 0);
  EXPECT_STREQ(address, "172.32.0.1");
  std::strcpy(wanted.subnet, "172.33.0.0");
  EXPECT_EQ(sclsitranslate(&error, &wanted, address, &length), 1);
  std::memset(wanted.name, 'x', sizeof wanted.name);
  std::memset(wanted.subnet, 'x', sizeof wanted.subnet);
  EXPECT_EQ(sclsitranslate(&error, &wanted, address, &length), 1);
  wanted.kind = 9;
  EXPECT_EQ(sclsitranslate(&error, &wanted, address, &length), 4);
}

TEST_F(Interfaces, AddressesComeAndGo) {
  EXPECT_EQ(sclsistatip(&error, nullptr, "10.9.9.9", nullptr), 1);
  ASSERT_EQ(sclsiaddaddrs(&error, "eth0", "10.9.9.9", nullptr, "255.255.255.0"), 0) << error.other;
  EXPECT_EQ(sclsistatip(&error, nullptr, "10.9.9.9", nullptr), 0);
  EXPECT_EQ(std::system("ip -4 -o addr show dev eth0 | grep -q '10.9.9.9/24 brd 10.9.9.255 scope global'"),
            0);

  EXPECT_EQ(sclsiaddaddrs(&error, "eth0", "10.9.9.9", nullptr, "255.255.255.0"), 1);
  EXPECT_EQ(error.oserr, uint32_t(EEXIST));
  EXPECT_STREQ(error.operation, "AddIPAddress");
  EXPECT_EQ(sclsiaddaddrs(&error, "eth9", "10.9.9.9", nullptr, "255.255.255.0"), 1);
  EXPECT_EQ(sclsiaddaddrs(&error, "eth0", "10.9.9.8", nullptr, "255.0.255.0"), 1);
  EXPECT_EQ(sclsiaddaddrs(&error, "eth0", "10.9.9", nullptr, "no mask"), 1);
  EXPECT_STREQ(error.location, "sclsiaddaddr");  // cut to its field

  EXPECT_EQ(sclsideladdrs(&error, nullptr, "10.9.9.9"), 0);
  EXPECT_EQ(sclsistatip(&error, nullptr, "10.9.9.9", nullptr), 1);
  EXPECT_EQ(sclsiaddaddrs(&error, "eth0:1", "10.9.9.9", nullptr, "255.255.255.0"), 0) << "as it is listed";
  EXPECT_EQ(sclsiaddaddrs(&error, "lo", "10.9.9.10", nullptr, "255.255.255.0"), 1) << "it is not listed";
  EXPECT_EQ(sclsideladdrs(&error, nullptr, "10.9.9.9"), 0);
  EXPECT_EQ(sclsideladdrs(&error, nullptr, "10.9.9.9"), 1);
}

TEST(Names, BecomeDottedTexts) {
  slosError error = {};
  char address[16] = "";
  uint64_t length = 8;
  EXPECT_EQ(sclsitranslatename(&error, "10.0.0.1", SCLSI_IPV4_TEXT, address, &length), 1);
  EXPECT_EQ(length, 9u);
  EXPECT_EQ(sclsitranslatename(&error, "10.0.0.1", SCLSI_IPV4_TEXT, address, &length), 0);
  EXPECT_STREQ(address, "10.0.0.1");
  length = sizeof address;
  EXPECT_EQ(sclsitranslatename(&error, "localhost", SCLSI_IPV4_TEXT, address, &length), 0);
  EXPECT_STREQ(address, "127.0.0.1");
  EXPECT_EQ(sclsitranslatename(&error, "no..name", SCLSI_IPV4_TEXT, address, &length), 1);
  EXPECT_STREQ(error.operation, "unrecognized_host");
  EXPECT_EQ(sclsitranslatename(&error, "255.255.255.255", SCLSI_IPV4_TEXT, address, &length), 1);
  EXPECT_EQ(sclsitranslatename(&error, "localhost", 2, address, &length), 1);
  EXPECT_EQ(sclsitranslatename(&error, "localhost", 7, address, &length), 4);
  EXPECT_EQ(sclsivalidate(&error, "10.0.0.1", SCLSI_IPV4_TEXT), 0);
  EXPECT_EQ(sclsivalidate(&error, "255.255.255.255", SCLSI_IPV4_TEXT), 1);
  EXPECT_EQ(sclsivalidate(nullptr, "10.0.0.1", SCLSI_IPV4_TEXT), 1);
}

}  // namespace
}  // namespace qvx

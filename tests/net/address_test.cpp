#include "net/address.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <cstring>

namespace qvx::net {
namespace {

std::string printed(const clsinet_addr& record, uint32_t flags = 0) {
  char text[80];
  return clsinet_AddrToStr(&record, text, sizeof text, nullptr, flags) == clsretSuccess ? text : "-";
}

clsinet_addr address(const char* text) {
  clsinet_addr record;
  EXPECT_EQ(clsinet_StrToAddr(text, &record, 0), 0u) << text;
  return record;
}

TEST(Address, TextsReadAndPrint) {
  const struct {
    const char* text;
    const char* printed;  // null: refused
  } rows[] = {
      {"10.1.2.3", "10.1.2.3"},
      {"255.255.255.255:65535", "255.255.255.255:65535"},
      {"10", "10.0.0.0"},
      {"10.1", "10.1.0.0"},
      {"012.0.0.1", "10.0.0.1"},  // octal
      {"08.0.0.1", nullptr},
      {"1.2.3.4:65536", nullptr},
      {"1.2.3.4:", nullptr},
      {"1.2.3.4:4294967376", nullptr},
      {"1.2.3.256", nullptr},
      {"1.2.3.4294967300", nullptr},
      {"1.2.3.4.5", nullptr},
      {"1..2.3", nullptr},
      {"1.2.3.-4", nullptr},
      {"a.b.c.d", nullptr},
      {"10.0.0.0/8", "10.0.0.0/8"},
      {"10.0.0.1/8", nullptr},
      {"10.0.0.1/32", "10.0.0.1/32"},
      {"10.0.0.1/0", "10.0.0.1/0"},
      {"1.2.3.0/33", nullptr},
      {"10.0.0.0/65544", nullptr},
      {"10.0.0.0/-1", nullptr},
      {"10.0.0.0/", nullptr},
      {"::", "0:0:0:0:0:0:0:0"},
      {"::1", "0:0:0:0:0:0:0:1"},
      {"1::", "1:0:0:0:0:0:0:0"},
      {"fe80::1:2", "fe80:0:0:0:0:0:1:2"},
      {"1:2:3:4:5:6:7:8", "1:2:3:4:5:6:7:8"},
      {"1::2:3:4:5:6:7:8", "1:2:3:4:5:6:7:8"},
      {":2:3:4:5:6:7:8", "0:2:3:4:5:6:7:8"},
      {"1:2:3:4:5:6:7", nullptr},
      {"1:2:3:4:5:6:7:8:9", nullptr},
      {"1::2:3:4:5:6:7:8:9", nullptr},
      {":::1", nullptr},
      {"1::2::3", nullptr},
      {"12345::1", nullptr},
      {"g::1", nullptr},
      {"[::1]:8080", "[0:0:0:0:0:0:0:1]:8080"},
      {"[1:2:3:4:5:6:7:8]:80", "[1:2:3:4:5:6:7:8]:80"},
      {"[::1]", "0:0:0:0:0:0:0:1"},
      {"[::1", nullptr},
      {"[::1]:65536", nullptr},
      {"::ffff:1.2.3.4", "0:0:0:0:0:ffff:102:304"},
      {"::1.2.3.4", "0:0:0:0:0:0:102:304"},
      {"1:2:3:4:5:6:1.2.3.4", "1:2:3:4:5:6:102:304"},
      {"1:2:3:4:5:1.2.3.4", nullptr},
      {"::1.2.3", nullptr},
      {"::/0", "0:0:0:0:0:0:0:0/0"},
      {"1::/0", nullptr},
      {"::/128", "0:0:0:0:0:0:0:0/128"},
      {"fe80::/10", "fe80:0:0:0:0:0:0:0/10"},
      {"fe80::/129", nullptr},
  };
  for (const auto& row : rows) {
    clsinet_addr record;
    const uint32_t code = clsinet_StrToAddr(row.text, &record, 0);
    EXPECT_EQ(code, row.printed ? 0u : 5u) << row.text;
    if (code != 0 || !row.printed) continue;
    EXPECT_EQ(printed(record, record.flags), row.printed) << row.text;
    const clsinet_addr again = address(printed(record, record.flags).c_str());
    EXPECT_EQ(std::memcmp(&again, &record, sizeof record), 0) << row.text;

    in6_addr bytes = {};  // where the system's reader takes a text too, both agree
    const int family = record.type == CLSINET_IPV4 ? AF_INET : AF_INET6;
    if (::inet_pton(family, row.text, &bytes) == 1) {
      EXPECT_EQ(std::memcmp(record.address, &bytes, sizeof bytes), 0) << row.text;
    }
  }
  clsinet_addr empty;
  std::memset(&empty, 1, sizeof empty);
  EXPECT_EQ(clsinet_StrToAddr("", &empty, 0), 0u);
  EXPECT_EQ(empty.type, uint32_t(CLSINET_UNKNOWN));
  EXPECT_EQ(clsinet_StrToAddr(std::string(256, '1').c_str(), &empty, 0), 5u);
}

TEST(Address, BuffersThatAreTooSmallTellTheLength) {
  const clsinet_addr record = address("10.1.2.3:80");
  char text[12];
  uint64_t length = 0;
  EXPECT_EQ(clsinet_AddrToStr(&record, text, 11, &length, 0), 3u);
  EXPECT_EQ(length, 11u);
  EXPECT_EQ(clsinet_AddrToStr(&record, nullptr, 0, &length, 0), 0u);
  EXPECT_EQ(clsinet_AddrToStr(&record, text, 12, &length, 0), 0u);
  EXPECT_STREQ(text, "10.1.2.3:80");
  EXPECT_EQ(clsinet_AddrToStr(&record, text, 12, &length, CLSINET_SHOW_PREFIX), 5u);
}

TEST(Address, SubnetsTakeTheirAddresses) {
  const struct {
    const char* address;
    uint16_t prefix;
    const char* subnet;  // null: refused
    const char* inside;
    const char* outside;
  } rows[] = {
      {"192.168.1.77", 24, "192.168.1.0/24", "192.168.1.255", "192.168.2.1"},
      {"192.168.1.77", 0, "0.0.0.0/0", "8.8.8.8", nullptr},
      {"192.168.1.77", 31, "192.168.1.76/31", "192.168.1.77", "192.168.1.78"},
      {"192.168.1.77", 32, nullptr, nullptr, nullptr},
      {"fe80::1:2", 10, "fe80:0:0:0:0:0:0:0/10", "febf::1", "fec0::1"},
      {"1::2", 127, "1:0:0:0:0:0:0:2/127", "1::3", "1::4"},
      {"1::2", 128, nullptr, nullptr, nullptr},
  };
  for (const auto& row : rows) {
    clsinet_addr subnet = address(row.address);
    ASSERT_EQ(clsinet_AddrToSubnet(&subnet, row.prefix), row.subnet ? 0u : 5u) << row.address;
    if (!row.subnet) continue;
    EXPECT_EQ(printed(subnet, CLSINET_SHOW_PREFIX), row.subnet);
    const clsinet_addr inside = address(row.inside);
    EXPECT_EQ(clsinet_AddrInSubnet(&inside, &subnet), 0u) << row.inside;
    if (!row.outside) continue;
    const clsinet_addr outside = address(row.outside);
    EXPECT_EQ(clsinet_AddrInSubnet(&outside, &subnet), 1u) << row.outside;
  }
  const clsinet_addr plain = address("192.168.1.0");
  clsinet_addr other = address("::/128");
  EXPECT_EQ(clsinet_AddrInSubnet(&plain, &plain), 5u) << "no subnet";
  EXPECT_EQ(clsinet_AddrInSubnet(&plain, &other), 5u) << "of another type";
  other.prefix = 129;
  EXPECT_EQ(clsinet_AddrInSubnet(&other, &other), 5u);
}

TEST(Address, MasksAndBroadcasts) {
  const std::pair<const char*, int> masks[] = {
      {"255.255.255.0", 24}, {"255.255.255.255", 32},       {"0.0.0.0", 0},
      {"255.255.254.0", 23}, {"ffff:ffff:ffff:ffff::", 64}, {"::", 0}};
  for (const auto& [text, prefix] : masks) {
    clsinet_addr mask = address(text);
    EXPECT_EQ(clsinet_CalculateSubnetPrefix(&mask), 0u);
    EXPECT_EQ(mask.prefix, prefix) << text;
    EXPECT_EQ(mask.flags, 0u);
  }
  const clsinet_addr own = address("192.168.1.77:80"), mask = address("255.255.255.0"), other = address("::");
  clsinet_addr broadcast;
  EXPECT_EQ(clsinet_CalculateBroadcastAddr(&broadcast, &own, &mask), 0u);
  EXPECT_EQ(printed(broadcast), "192.168.1.255");
  EXPECT_EQ(clsinet_CalculateBroadcastAddr(&broadcast, &own, &other), 5u);
}

TEST(Address, Comparison) {
  const clsinet_addr a = address("10.0.0.1:80"), b = address("10.0.0.1:81"), c = address("::1"),
                     d = address("::2");
  EXPECT_EQ(clsinet_addr_compare(&a, &b, 0), 1);
  EXPECT_EQ(clsinet_addr_compare(&a, &b, CLSINET_IGNORE_PORT), 0);
  EXPECT_EQ(clsinet_addr_compare(&a, &c, 0), 1);
  EXPECT_LT(clsinet_addr_compare(&c, &d, 0), 0);
  EXPECT_EQ(clsinet_addr_compare(nullptr, nullptr, 0), 0);
  EXPECT_EQ(clsinet_addr_compare(&a, nullptr, 0), 1);
  clsinet_addr copy;
  EXPECT_EQ(clsinet_addr_copy(&copy, &a), 0u);
  EXPECT_EQ(clsinet_addr_compare(&a, &copy, 0), 0);
  EXPECT_EQ(clsinet_addr_copy(&copy, nullptr), 5u);
}

}  // namespace
}  // namespace qvx::net

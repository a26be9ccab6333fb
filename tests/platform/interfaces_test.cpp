#include "platform/interfaces.h"

#include <gtest/gtest.h>
#include <net/if.h>

#include <atomic>
#include <cstdio>
#include <thread>

#include "support/network_namespace.h"

namespace qvx {
namespace {

/// The kernel tells a long list in pieces, and an address that goes in between moves all behind it.
TEST(InterfaceAddresses, AreCompleteWhileOthersComeAndGo) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  ip("link add eth0 type veth peer name peer0");
  constexpr uint32_t kFirst = 10u << 24 | 1, kCount = 1000;
  for (uint32_t i = 0; i < kCount; ++i)
    add_address(::if_nametoindex("eth0"), {htonl(kFirst + (i << 8))}, {htonl(IN_CLASSC_NET)});

  std::atomic<bool> has_ended = false;
  std::thread others([&] {
    FILE* const changes = ::popen("ip -batch -", "w");
    for (int i = 0; i < 2000; ++i) {  // those of a narrower scope come first
      std::fputs("addr add 11.0.0.1/32 dev eth0 scope link\naddr del 11.0.0.1/32 dev eth0\n", changes);
    }
    EXPECT_EQ(::pclose(changes), 0);
    has_ended = true;
  });
  int incomplete = 0;
  while (!has_ended) {
    uint32_t found = 0;
    for (const Interface& interface : interfaces()) {
      for (const InterfaceAddress& address : interface.addresses)
        found += ntohl(address.ip.s_addr) >> 24 == 10;
    }
    incomplete += found != kCount;
  }
  others.join();
  EXPECT_EQ(incomplete, 0);
}

}  // namespace
}  // namespace qvx

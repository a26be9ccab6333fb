/*
 * Limits the process to 100 descriptors and counts how many connections of one host Guest::admit()
 * lets in before it gives nothing. The guests are kept in one vector, since each holds its place
 * as long as it exists. Every step starts from what the steps before it left, so their order
 * matters.
 */
#include "platform/guest.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <vector>

#include "platform/unique_fd.h"
#include "support/network_namespace.h"

namespace qvx {
namespace {

/// A datagram socket stands in for a connection: it has a peer, and nothing is sent.
UniqueFd connect_to(const char* address) {
  sockaddr_in6 peer{AF_INET6, htons(9), 0, {}, 0};
  EXPECT_EQ(::inet_pton(AF_INET6, address, &peer.sin6_addr), 1);
  UniqueFd socket(::socket(AF_INET6, SOCK_DGRAM, 0));
  EXPECT_EQ(::connect(socket.get(), reinterpret_cast<const sockaddr*>(&peer), sizeof peer), 0) << address;
  return socket;
}

TEST(Guest, OfAHostCountsForItUntilItIsAccepted) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  ip("route add default dev lo");
  ip("-6 route add default dev lo");
  const rlimit few{100, 100};
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
  const UniqueFd first = connect_to("2001:db8::1"), same = connect_to("2001:db8::2:1"),
                 other = connect_to("2001:db8:1::1"), ipv4 = connect_to("::ffff:192.0.2.1");
  std::vector<Guest> guests;
  // Admits guests of one peer until one is refused, and returns how many came in.
  const auto fill = [&](const UniqueFd& socket) {
    const size_t before = guests.size();
    while (auto guest = Guest::admit({std::nullopt, socket.get()})) guests.push_back(std::move(*guest));
    return guests.size() - before;
  };
  EXPECT_EQ(fill(first), 50u);
  EXPECT_EQ(fill(same), 0u) << "a host has many addresses in its network";
  // Half of what the hosts before have left: 50 of 100, 25 of 50, then 12 of 25.
  EXPECT_EQ(fill(other), 25u);
  EXPECT_EQ(fill(ipv4), 12u);
  EXPECT_EQ(fill(connect_to("::ffff:192.0.2.2")), 1u) << "some stay free";
  EXPECT_TRUE(Guest::admit(0));
  for (Guest& guest : guests) guest.accept();
  EXPECT_EQ(fill(same), 0u) << "those who were accepted leave nothing free";
  guests.resize(45);
  // There were 50 + 25 + 12 + 1 = 88 guests; the 43 that resize() dropped make room for 43 of this
  // host.
  EXPECT_EQ(fill(same), 43u) << "one address may stand for many";
  guests.clear();
  EXPECT_EQ(fill(connect_to("::ffff:127.0.0.1")), 50u);
  EXPECT_EQ(fill(connect_to("::ffff:127.1.2.3")), 0u) << "this host has many addresses, too";
}

}  // namespace
}  // namespace qvx

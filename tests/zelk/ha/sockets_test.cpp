#include "zelk/ha/sockets.h"

#include <gtest/gtest.h>

#include <cstring>

#include "net/address.h"
#include "support/network_namespace.h"

namespace qvx::zelk::ha {
namespace {

Address address(const char* text) { return *net::parse_address(text); }

/// Takes the place where peers meet, as any user can.
Socket squat(const char* place) {
  Socket socket = Socket::open(SOCK_DGRAM);
  const Address at = address(place);
  sockaddr_in name{AF_INET, htons(42424), {}, {}};
  std::memcpy(&name.sin_addr, at.address, sizeof name.sin_addr);
  socket.bind(name);
  return socket;
}

TEST(InterfaceSocketsTest, DoWithoutPlacesThatOthersHaveTaken) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const Work work(LibraryContext::silent());
  const Interface loopback{address("127.0.0.1"), address("127.0.0.0"), address("255.0.0.0"), "lo", {}};
  InterfaceSockets sockets({{address("224.0.0.251")}, true});
  const Socket group = squat("224.0.0.251");
  EXPECT_TRUE(sockets.open(work, 1, loopback));
  sockets.close(1);
  {
    const Socket broadcast = squat("127.255.255.255");
    EXPECT_FALSE(sockets.open(work, 2, loopback));
  }
  EXPECT_TRUE(sockets.open(work, 3, loopback));
}

}  // namespace
}  // namespace qvx::zelk::ha

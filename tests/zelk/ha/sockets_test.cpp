#include "zelk/ha/sockets.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstring>

#include "net/address.h"
#include "support/network_namespace.h"
#include "support/waiter.h"

namespace qvx::zelk::ha {
namespace {

Address address(const char* text) { return *net::parse_address(text); }

const Interface kLoopback{address("127.0.0.1"), address("127.0.0.0"), address("255.0.0.0"), "lo", {}};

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
  InterfaceSockets sockets({{address("224.0.0.251")}, true});
  const Socket group = squat("224.0.0.251");
  EXPECT_TRUE(sockets.open(work, 1, kLoopback));
  sockets.close(1);
  {
    const Socket broadcast = squat("127.255.255.255");
    EXPECT_FALSE(sockets.open(work, 2, kLoopback));
  }
  EXPECT_TRUE(sockets.open(work, 3, kLoopback));
}

// Or the interface would never hear peers that look for it.
TEST(InterfaceSocketsTest, OpenWholeOrNotAtAll) {
  const Work work(LibraryContext::silent());
  InterfaceSockets sockets({{address("224.0.0.251")}, true});
  const int next = Socket::open(SOCK_DGRAM).fd();
  rlimit usual;
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
  for (rlim_t free = 0; free < 3; ++free) {
    const rlimit few{next + free, usual.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    EXPECT_FALSE(sockets.open(work, 1, kLoopback)) << free;
  }
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_TRUE(sockets.open(work, 1, kLoopback));
}

/// Or a forked process, which closes them all, might find them half changed.
TEST(InterfaceSocketsTest, ChangeOnlyWithTheLayersLock) {
  const Work work(LibraryContext::silent());
  InterfaceSockets sockets({{}, false});
  ASSERT_TRUE(sockets.open(work, 1, kLoopback));
  const int next = Socket::open(SOCK_DGRAM).fd();
  std::optional<LayerLock> lock(std::in_place);
  {
    const Waiter worker([&] { sockets.close(1); });
    EXPECT_EQ(Socket::open(SOCK_DGRAM).fd(), next);
    lock.reset();
  }
  lock.emplace();
  {
    const Waiter worker([&] { sockets.open(work, 2, kLoopback); });
    sockets.close_all();
    lock.reset();
  }
  EXPECT_TRUE(sockets.send(2, kLoopback.address, "a", "b"));
}

// The kernel may move several with one call, or refuse to: where it has to split even one.
TEST(PacketSocketTest, PacketsComeAsTheyWereSent) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  for (const char* const mtu : {"65536", "1500", "1000"}) {
    ip(std::string("link set lo mtu ") + mtu);
    Socket bound = Socket::open(SOCK_DGRAM);
    bound.make_room(4 << 20);
    bound.bind({AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}});
    const sockaddr_in place = bound.local_address();
    PacketSocket sender(Socket::open(SOCK_DGRAM)), receiver(std::move(bound));
    std::vector<std::string> sent, came;
    for (int i = 0; i < 120; ++i) {
      sent.push_back(std::string(i % 50 == 49 ? 100 : i == 60 ? 5000 : kWholePacket, char('a' + i % 26)));
      EXPECT_TRUE(sender.send(place, sent.back().substr(0, 80), std::string_view(sent.back()).substr(80)));
    }
    sender.flush();
    std::vector<char> buffer(65536);
    for (auto all = receiver.receive(buffer); all.packets.data(); all = receiver.receive(buffer)) {
      for (size_t begin = 0; begin < all.packets.size(); begin += all.each)
        came.emplace_back(all.packets.substr(begin, all.each));
    }
    EXPECT_EQ(came.size(), sent.size()) << mtu;
    EXPECT_TRUE(came == sent) << mtu;
  }
}

}  // namespace
}  // namespace qvx::zelk::ha

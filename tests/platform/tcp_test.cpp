/*
 * Checks when the kernel gives a TCP connection up and how that is read from the socket. The long
 * case sets `tcp_patience` before it connects, then brings three connections into different
 * states, loses the packets and asks end_of() for the outcome of each. The other case connects a
 * socket to itself.
 */
#include "platform/tcp.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>
#include <fstream>
#include <string>

#include "platform/clock.h"
#include "platform/unique_fd.h"
#include "support/lost_packets.h"
#include "support/neighbour_host.h"

namespace qvx {
namespace {

using std::chrono::seconds;

/// A server in the neighbour that takes connections, but reads nothing.
int take_connections(const std::function<void()>& ready) {
  const UniqueFd listener(::socket(AF_INET, SOCK_STREAM, 0));
  const sockaddr_in address{AF_INET, htons(7777), {htonl(INADDR_ANY)}, {}};
  if (::bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address)) return 1;
  if (::listen(listener.get(), 5)) return 2;
  // Told only after listen(), so that whoever connects next isn't refused.
  ready();
  ::pause();
  return 0;
}

UniqueFd connect_to_neighbour() {
  UniqueFd socket(::socket(AF_INET, SOCK_STREAM, 0));
  prepare_tcp(socket.get());
  const sockaddr_in address{AF_INET, htons(7777), {::inet_addr("10.1.0.9")}, {}};
  EXPECT_EQ(::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  return socket;
}

/// Why the kernel has given the connection up; 0 when it hasn't within the time.
int end_of(const UniqueFd& socket, seconds limit) {
  pollfd ended{socket.get(), POLLERR, 0};
  // No answer in time means that the connection still stands. A limit of 0 only looks and doesn't
  // wait.
  if (::poll(&ended, 1, int(std::chrono::milliseconds(limit).count())) == 0) return 0;
  int error = 0;
  socklen_t size = sizeof error;
  ::getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
  return error;
}

TEST(TcpConnection, EndsWhenTheOtherHostIsGoneButNotWhileItLives) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  tcp_patience = {seconds(1), seconds(1), 2};
  std::ofstream("/proc/sys/net/ipv4/tcp_retries2") << 8;  // 102 seconds with the usual pauses
  const NeighbourHost neighbour(take_connections);
  // One has nothing under way, one will have data that nobody acknowledges, and one faces a full
  // peer.
  const UniqueFd resting = connect_to_neighbour(), sending = connect_to_neighbour(),
                 waiting = connect_to_neighbour();
  const std::string bytes(1 << 20, 'x');
  while (::send(waiting.get(), bytes.data(), bytes.size(), MSG_DONTWAIT) > 0) continue;
  EXPECT_EQ(end_of(waiting, seconds(6)), 0) << "a peer that lives need not read";
  EXPECT_EQ(end_of(resting, seconds(0)), 0);

  const LostPackets gone;
  EXPECT_EQ(::send(sending.get(), "request", 7, 0), 7);
  // Nothing was sent on this one, so only the kernel's own probes can find out that the host is
  // gone.
  EXPECT_EQ(end_of(resting, seconds(20)), ETIMEDOUT);
  int longest_pause = 0;
  socklen_t size = sizeof longest_pause;
  // The value isn't used: asking for it shows whether the kernel knows the option. Without it the
  // pauses keep growing, and 20 seconds may not be enough.
  if (::getsockopt(sending.get(), IPPROTO_TCP, TCP_RTO_MAX_MS, &longest_pause, &size))
    GTEST_SKIP() << "this kernel chooses the pauses between repetitions by itself";
  EXPECT_EQ(end_of(sending, seconds(20)), ETIMEDOUT);
}

/// As when the kernel chooses that port for a client.
TEST(TcpConnection, WithItselfIsRefused) {
  sockaddr_in own{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  socklen_t size = sizeof own;
  auto* const address = reinterpret_cast<sockaddr*>(&own);
  const UniqueFd socket(::socket(AF_INET, SOCK_STREAM, 0));
  ASSERT_EQ(::bind(socket.get(), address, size), 0);
  ASSERT_EQ(::getsockname(socket.get(), address, &size), 0);
  // The socket calls the very port it is bound to, and TCP allows that: connect succeeds although
  // nobody listens. The next line must turn this into a refusal.
  ASSERT_EQ(::connect(socket.get(), address, size), 0);
  EXPECT_EQ(outcome_of_connect(socket.get()), ECONNREFUSED);
}

}  // namespace
}  // namespace qvx

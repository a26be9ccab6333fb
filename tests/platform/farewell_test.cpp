/*
 * Ends connections whose peers have not read everything yet, and counts what reaches them. TCP
 * answers data that arrives at a closed socket with a reset, which can destroy an answer still on
 * its way, so the clients here send at just that moment. One test has many connections end at
 * once, one runs on a small stack, and one loses packets between two hosts. `read_all` makes a
 * reset visible as a count that is too low.
 */
#include "platform/farewell.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <pthread.h>
#include <sys/socket.h>

#include <string>
#include <vector>

#include "platform/endpoint.h"
#include "platform/stream.h"
#include "platform/unique_fd.h"
#include "support/lost_packets.h"
#include "support/neighbour_host.h"

namespace qvx {
namespace {

/// Reads up to the end. Fewer bytes than were sent when the connection was reset.
size_t read_all(int socket) {
  std::string buffer(1 << 20, '\0');
  size_t received = 0;
  // `recv` gives 0 at an orderly end and -1 after a reset. Both end the loop, so only the count
  // tells them apart.
  for (ssize_t size; (size = ::recv(socket, buffer.data(), buffer.size(), 0)) > 0;) received += size_t(size);
  return received;
}

/// Each client has something to say before it reads its answer, for which there is no room until then.
TEST(Farewell, OfManyAtOnceLosesNothing) {
  constexpr size_t kClients = 60;
  Stream listener = Stream::listen(Endpoint::tcp("127.0.0.1", 0));
  const Endpoint server = listener.local_end();
  const std::string bytes(1 << 20, 'x');
  std::vector<UniqueFd> clients;
  std::vector<size_t> answered(kClients);
  for (size_t& sent : answered) {
    const sockaddr_in address{AF_INET, htons(server.port), {htonl(INADDR_LOOPBACK)}, {}};
    clients.emplace_back(::socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(::connect(clients.back().get(), reinterpret_cast<const sockaddr*>(&address), sizeof address),
              0);
    std::optional<Stream> stream;
    while (!stream) stream = listener.accept();
    // Sends until nothing more fits, when `send` reports 0 bytes. `more` starts at 1 only to enter
    // the loop and is overwritten before it is added.
    for (size_t more = 1; more > 0; sent += more) more = stream->send(bytes.data(), bytes.size()).bytes;
    stream->shut_down();
  }
  // By now all 60 streams have been destroyed with their answers unread, so these bytes meet
  // connections that are still ending.
  for (const UniqueFd& client : clients) ASSERT_EQ(::send(client.get(), "more", 4, MSG_NOSIGNAL), 4);
  for (size_t i = 0; i < kClients; ++i) EXPECT_EQ(read_all(clients[i].get()), answered[i]) << i;
}

TEST(Farewell, NeedsLittleStack) {
  int ends[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
  const UniqueFd own(ends[0]), peer(ends[1]);
  // Captures nothing, because `pthread_create` takes a plain function pointer.
  const auto end = [](void* socket) -> void* {
    end_connection(*static_cast<int*>(socket), receive_pieces, {});
    return nullptr;
  };
  pthread_attr_t small;
  ::pthread_attr_init(&small);
  // With 64 KiB, large buffers on the stack would overflow it and crash the test program.
  ASSERT_EQ(::pthread_attr_setstacksize(&small, 64 * 1024), 0);
  pthread_t thread;
  ASSERT_EQ(::pthread_create(&thread, &small, end, &ends[0]), 0);
  EXPECT_EQ(::pthread_join(thread, nullptr), 0);
}

/// The packet is sent again, but a connection that is closed by then answers what comes with a reset.
TEST(Farewell, LastsUntilLostPacketsHaveArrived) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  int result[2];
  ASSERT_EQ(::pipe(result), 0);
  const NeighbourHost client([&](const auto& ready) {
    ready();
    const sockaddr_in server{AF_INET, htons(7777), {::inet_addr("10.1.0.1")}, {}};
    UniqueFd socket;
    // The listener is made only after this host was started, so the first tries may fail. Each
    // takes a new socket.
    do socket = UniqueFd(::socket(AF_INET, SOCK_STREAM, 0));
    while (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&server), sizeof server));
    // Sends a byte every 5 ms until there is something to read, so that a connection closed too
    // early would answer with a reset.
    for (pollfd readable{socket.get(), POLLIN, 0}; ::poll(&readable, 1, 5) == 0;)
      ::send(socket.get(), "x", 1, MSG_NOSIGNAL);
    const size_t received = read_all(socket.get());
    return ::write(result[1], &received, sizeof received) > 0 ? 0 : 1;
  });
  Stream listener = Stream::listen(Endpoint::tcp("10.1.0.1", 7777));
  {
    std::optional<Stream> stream;
    while (!stream) stream = listener.accept();
    // Declared after the stream and so destroyed before it: packets pass again by the time the
    // stream ends, and the words can be sent anew.
    const LostPackets lost;
    EXPECT_EQ(stream->send("last words", 10).bytes, 10u);
    stream->shut_down();
  }
  size_t received = 0;
  // Blocks until the client has read up to the end and written its count.
  ASSERT_EQ(::read(result[0], &received, sizeof received), ssize_t(sizeof received));
  EXPECT_EQ(received, 10u);
}

}  // namespace
}  // namespace qvx

#include "platform/stream.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>
#include <vector>

#include "platform/local_socket.h"
#include "platform/poller.h"
#include "support/child.h"

namespace qvx {
namespace {

TEST(Endpoint, ReadsNestedPairsInAnyCase) {
  struct {
    const char* text;
    const char* written;  // null: no address
  } const cases[] = {
      {"(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61003))",
       "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61003))"},
      {" ( address = ( protocol = TCP ) (host=Node1) (port= 0 ) ) ",
       "(ADDRESS=(PROTOCOL=tcp)(HOST=Node1)(PORT=0))"},
      {"(ADDRESS=(PROTOCOL=ipc)(KEY=A_b))", "(ADDRESS=(PROTOCOL=IPC)(KEY=A_b))"},
      {"(ADDRESS=(PROTOCOL=tcp)(HOST=a)(PORT=65536))", nullptr},
      {"(ADDRESS=(PROTOCOL=tcp)(HOST=a)(PORT=1)", nullptr},
      {"(ADDRESS=(PROTOCOL=IPC))", nullptr},
      {"", nullptr},
  };
  for (const auto& row : cases) {
    const auto endpoint = Endpoint::parse(row.text);
    ASSERT_EQ(endpoint.has_value(), row.written != nullptr) << row.text;
    if (endpoint) {
      EXPECT_EQ(endpoint->text(), row.written);
    }
  }
  EXPECT_FALSE(Endpoint::parse(std::string(1'000'000, '(') + "A=")) << "deep nesting ends";
}

class Streams : public testing::TestWithParam<const char*> {};

TEST_P(Streams, CarryBytesBothWaysAndTellTheEnd) {
  Stream listener = Stream::listen(*Endpoint::parse(GetParam()));
  bool pending;
  Stream client = Stream::connect(listener.local_end(), Deadline::never(), pending);
  Poller poller;
  Poller::Event events[4];
  poller.watch(listener.fd(), 7, true, false);
  ASSERT_EQ(poller.wait(events, Deadline::never()), 1u);
  EXPECT_EQ(events[0].number, 7u);
  std::optional<Stream> server = listener.accept();
  ASSERT_TRUE(server);
  EXPECT_FALSE(listener.accept());
  EXPECT_EQ(client.connect_result(), 0);
  EXPECT_EQ(client.peers_end().text(), server->local_end().text());

  char buffer[8];
  EXPECT_EQ(server->receive(buffer, sizeof buffer).error, EAGAIN);
  EXPECT_EQ(client.send("last", 4).bytes, 4u);
  EXPECT_EQ(server->send("unread", 6).bytes, 6u);
  client.shut_down();
  poller.forget(listener.fd());
  poller.watch(server->fd(), 8, true, false);
  ASSERT_EQ(poller.wait(events, Deadline::never()), 1u);
  EXPECT_TRUE(events[0].readable);
  EXPECT_EQ(server->receive(buffer, sizeof buffer).bytes, 4u);
  const Stream::Moved end = server->receive(buffer, sizeof buffer);
  EXPECT_EQ(end.bytes + size_t(end.error), 0u);
}

INSTANTIATE_TEST_SUITE_P(Transports, Streams,
                         testing::Values("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))",
                                         "(ADDRESS=(PROTOCOL=ipc)(KEY=a/../b))"));

TEST(LocalStream, TakesTheNameOfADeadServerButNotOfALivingOne) {
  const Endpoint name = Endpoint::local("server");
  Child dead([&] {
    const Stream listener = Stream::listen(name);
    ::raise(SIGKILL);
    return 0;
  });
  EXPECT_EQ(dead.wait(), 128 + SIGKILL);
  ASSERT_TRUE(std::filesystem::exists(local_socket_address("server").sun_path));
  {
    const Stream listener = Stream::listen(name);
    EXPECT_THROW(Stream::listen(name), std::system_error);
    bool pending;
    EXPECT_TRUE(Stream::connect(name, Deadline::never(), pending));
  }
  EXPECT_FALSE(std::filesystem::exists(local_socket_address("server").sun_path));
}

TEST(Poller, AWakeIsNotLost) {
  Poller poller;
  poller.wake();
  Poller::Event events[1];
  EXPECT_EQ(poller.wait(events, Deadline::never()), 0u);
  EXPECT_EQ(poller.wait(events, Deadline::after(std::chrono::milliseconds(1))), 0u);
}

}  // namespace
}  // namespace qvx

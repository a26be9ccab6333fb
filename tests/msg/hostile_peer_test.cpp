#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/socket.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <string>
#include <thread>

#include "diag/service_fixture.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "platform/local_socket.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"

namespace qvx {
namespace {

/// Sockets that this process has open.
size_t sockets() {
  size_t count = 0;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code gone;  // the iterator's own descriptor
    count += std::filesystem::read_symlink(entry, gone).native().starts_with("socket:");
  }
  return count;
}

class HostilePeer : public testing::TestWithParam<const char*> {
 protected:
  HostilePeer() : listener_(server_.listen(GetParam(), address_)) {}

  Stream connect() const { return connect_to(address_); }

  /// The last byte of his message is missing, and may come for a second.
  Stream connect_and_stop() const {
    EXPECT_EQ(qvx_limit_messages(listener_, 1000, 1), 0u);
    Stream peer = connect();
    const std::string most = frame(48, 1, 1) + frame(1000, 7, 0).substr(0, 999);
    EXPECT_EQ(peer.send(most.data(), most.size()).bytes, most.size());
    return peer;
  }

  void look_at_the_network() {
    const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
    clscselect(server_.block(), ignore, 5, 0, 0);
  }

  LayerUser server_{1};
  std::string address_;
  clsccon* listener_;
};

TEST_P(HostilePeer, WhoLeavesAtOnceLeavesNoDescriptorBehind) {
  const size_t before = sockets();
  for (int i = 0; i < 20; ++i) connect();
  look_at_the_network();
  look_at_the_network();
  EXPECT_EQ(sockets(), before);
}

TEST_P(HostilePeer, AFailedAuthenticationEndsFurtherHandlesToo) {
  const size_t before = sockets();
  Stream peer = connect();
  const std::string all = frame(48, 1, 1) + frame(60, 7, 1, 5);
  ASSERT_EQ(peer.send(all.data(), all.size()).bytes, all.size());
  clsccon* connection = nullptr;
  char user[161];
  EXPECT_EQ(clscanswer(listener_, nullptr, &connection, "/auth", nullptr, user, sizeof user, 1,
                       CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
            CLSC_TIMEOUT);
  EXPECT_EQ(clscanswer(listener_, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, 0), CLSC_NOT_READY);
  peer = Stream();
  EXPECT_EQ(sockets(), before);
}

TEST_P(HostilePeer, NoHandleHasTheNumberZero) {
  Stream peer = connect();
  const std::string all = frame(48, 1, 1) + frame(60, 7, 1, 0) + frame(60, 8, 0);
  ASSERT_EQ(peer.send(all.data(), all.size()).bytes, all.size());
  clsccon* const connection = LayerUser::answer(listener_);
  std::string bytes;
  EXPECT_EQ(receive(connection, bytes), 0u);
  clsccon* further = nullptr;
  EXPECT_EQ(clscanswer(listener_, nullptr, &further, nullptr, nullptr, nullptr, 0, 0, 0), CLSC_NOT_READY);
}

TEST_P(HostilePeer, IsCutOffByTheHeaderOfALongMessage) {
  ASSERT_EQ(qvx_limit_messages(listener_, 1000, 0), 0u);
  Stream peer = connect();
  const std::string most = frame(48, 1, 1) + frame(1000, 7, 0);
  ASSERT_EQ(peer.send(most.data(), most.size()).bytes, most.size());
  clsccon* const connection = LayerUser::answer(listener_);
  std::string bytes;
  EXPECT_EQ(receive(connection, bytes), 0u);
  const std::string more = frame(1001, 7, 0).substr(0, kHeaderSize);
  ASSERT_EQ(peer.send(more.data(), more.size()).bytes, more.size());
  EXPECT_EQ(receive(connection, bytes), CLSC_FAILED);
  EXPECT_EQ(qvx_limit_messages(connection, 1000, 0), CLSC_BAD_ARGUMENT);
}

TEST_P(HostilePeer, IsCutOffWhenAMessageDoesNotEnd) {
  const Stream peer = connect_and_stop();
  clsccon* const connection = LayerUser::answer(listener_);
  std::string bytes;
  EXPECT_EQ(receive(connection, bytes), CLSC_FAILED);
}

/// The peer could send no more while the server was busy.
TEST_P(HostilePeer, MayEndHisMessageWhenTheServerWasBusy) {
  Stream peer = connect_and_stop();
  clsccon* const connection = LayerUser::answer(listener_);
  look_at_the_network();
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  look_at_the_network();
  ASSERT_EQ(peer.send("b", 1).bytes, 1u);
  std::string bytes;
  EXPECT_EQ(receive(connection, bytes), 0u);
}

TEST_P(HostilePeer, WhoSaysNothingDoesNotHoldUpAnAuthentication) {
  const Stream silent[] = {connect(), connect(), connect()};
  const std::string introduction = frame(48, 1, 1);
  for (const Stream& peer : silent) {
    ASSERT_EQ(::send(peer.fd(), introduction.data(), introduction.size(), 0), ssize_t(introduction.size()));
  }
  look_at_the_network();
  std::thread client([&] { LayerUser(1).connect(address_, CLSC_CON_AUTHENTICATE); });
  clsccon* connection = nullptr;
  char user[161];
  int calls = 0;
  while (!connection && ++calls <= 4) {
    clscanswer(listener_, nullptr, &connection, "/auth", nullptr, user, sizeof user, 1,
               CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
  }
  EXPECT_LE(calls, 2) << "the first call may find nobody but them";
  client.join();
}

INSTANTIATE_TEST_SUITE_P(Transports, HostilePeer, testing::Values("tcp", "IPC"));

/// A server whose monitor thread reads, whatever its caller does.
class ReadingServer : public testing::TestWithParam<const char*> {
 protected:
  ReadingServer() : listener_(server_.listen(GetParam(), address_)) {}

  LayerUser server_{2};
  std::string address_;
  clsccon* listener_;
};

TEST_P(ReadingServer, KeepsLittleOfWhomNobodyHasAnswered) {
  const std::string large = frame(5000, 7, 0);
  std::string messages;
  while (messages.size() < 64'000'000) messages += large;
  HandwritingPeer peer(address_);
  EXPECT_LT(peer.offer(messages), 32'000'000u) << "what the kernel keeps counts, too";
}

/// What the server waits for may come behind much that it takes later.
TEST_P(ReadingServer, ReadsOnForWhoWaitsForAnotherHandle) {
  HandwritingPeer peer(address_);
  peer.write(frame(60, 7, 1, 2));
  clsccon* const first = LayerUser::answer(listener_);
  clsccon* const second = LayerUser::answer(listener_);
  std::string bytes;
  ASSERT_EQ(receive(second, bytes), 0u);
  std::string messages;
  while (messages.size() < 8'000'000) messages += frame(5000, 7, 0);
  const std::jthread writer([&] { peer.write(messages + frame(60, 8, 0, 2)); });
  EXPECT_EQ(receive(second, bytes), 0u);
  EXPECT_EQ(receive(first, bytes), 0u);
}

/// Its peer reads the answers when it has sent all its questions.
TEST_P(ReadingServer, ReadsOnWhileItWaitsForRoom) {
  constexpr int kQuestions = 1'500;
  std::jthread answering([&] {
    clsccon* const connection = LayerUser::answer(listener_);
    std::string bytes;
    for (int i = 0; i < kQuestions; ++i) {
      ASSERT_EQ(receive(connection, bytes), 0u);
      ASSERT_EQ(send(connection, message(20'000)), 0u);
    }
  });
  HandwritingPeer peer(address_);
  std::string questions;
  for (int i = 0; i < kQuestions; ++i) questions += frame(5000, 7, 0);
  EXPECT_TRUE(peer.write(questions));
  for (int i = 0; i < kQuestions; ++i) ASSERT_EQ(peer.take().size(), 20'000u);
}

/// A thread of the server with a small stack ends a connection that nobody has answered.
TEST_P(ReadingServer, EndsManyHandlesOnASmallStack) {
  std::string messages;
  for (uint16_t id = 2; id < 1'900; ++id) messages += frame(48, 7, 1, id);
  while (messages.size() < 20'000'000) messages += frame(5000, 7, 0);
  HandwritingPeer peer(address_);
  EXPECT_LT(peer.offer(messages), messages.size()) << "it has not read all that it takes";
  pthread_attr_t attributes;
  ::pthread_attr_init(&attributes);
  ::pthread_attr_setstacksize(&attributes, 128 << 10);
  pthread_t thread;
  const auto end = [](void* user) -> void* { return static_cast<LayerUser*>(user)->end_block(), nullptr; };
  ASSERT_EQ(::pthread_create(&thread, &attributes, end, &server_), 0);
  ::pthread_join(thread, nullptr);
  ::pthread_attr_destroy(&attributes);
}

INSTANTIATE_TEST_SUITE_P(Transports, ReadingServer, testing::Values("tcp", "IPC"));

class WithLog : public ServiceTest {};

/// Anybody may connect, and the log is shared.
TEST_F(WithLog, HostilePeersLeaveRoomInIt) {
  start();
  {
    const LayerUser server(2);
    std::string address;
    server.listen("IPC", address);
    for (int i = 0; i < 100; ++i) {
      Stream peer = connect_to(address);
      peer.send(frame(48, 3, 1).data(), 48);
      read_to_the_end(peer);
    }
  }
  clsdterm();
  std::ifstream file(this->file("test.log"));
  int lines = 0;
  for (std::string line; std::getline(file, line);) lines += line.find("clsc_receive") != line.npos;
  EXPECT_EQ(lines, 1);
}

/// The busiest server has clients that leave before their answers. What is wrong with others stays in sight.
TEST_F(WithLog, ClientsThatLeaveHideNothing) {
  start();
  {
    const LayerUser server(2);
    std::string address;
    clsccon* const listener = server.listen("IPC", address);
    Stream peer = connect_to(address);
    peer.send(frame(48, 1, 1).data(), 48);
    clsccon* const client = LayerUser::answer(listener);
    peer = {};
    std::string request;
    EXPECT_NE(receive(client, request), CLSC_DONE);
    for (int i = 0; i < 100; ++i) EXPECT_NE(send(client, message(100)), CLSC_DONE);
    Stream wrong = connect_to(address);
    wrong.send(frame(48, 3, 1).data(), 48);
    read_to_the_end(wrong);
  }
  clsdterm();
  const std::string log = read_file(file("test.log"));
  const auto count = [&log](const char* part) {
    int found = 0;
    for (size_t at = log.find(part); at != log.npos; at = log.find(part, at + 1)) ++found;
    return found;
  };
  EXPECT_EQ(count("clscsendx: "), 1) << log;
  EXPECT_EQ(count("protocol violation"), 1) << log;
}

/// A server of another program, whose line has one place.
class ShortLine {
 public:
  ShortLine() {
    const sockaddr_un address = address_of_socket(local_socket_path("short line"));
    const auto* const any = reinterpret_cast<const sockaddr*>(&address);
    EXPECT_EQ(::bind(server_.get(), any, sizeof address), 0);
    EXPECT_EQ(::listen(server_.get(), 0), 0);
    EXPECT_EQ(::connect(first_.get(), any, sizeof address), 0);
  }
  UniqueFd accept() const { return UniqueFd(::accept(server_.get(), nullptr, nullptr)); }

 private:
  UniqueFd server_{::socket(AF_UNIX, SOCK_STREAM, 0)}, first_{::socket(AF_UNIX, SOCK_STREAM, 0)};
};

TEST(AsynchronousConnect, WaitsForAPlaceBesideItsCaller) {
  const ShortLine server;
  const LayerUser user(2);
  clsccon* const connection =
      user.connect("(ADDRESS=(PROTOCOL=IPC)(KEY=short line))", CLSC_CON_ASYNC_CONNECT);
  EXPECT_EQ(clscwaitconnectcompl(connection, 50, 0), CLSC_TIMEOUT);
  server.accept();
  const UniqueFd accepted = server.accept();
  const std::string introduction = frame(48, 1, 1);
  ASSERT_EQ(::send(accepted.get(), introduction.data(), introduction.size(), 0),
            ssize_t(introduction.size()));
  EXPECT_EQ(clscwaitconnectcompl(connection, 20'000, 0), 0u);
}

TEST(AuthenticatedConnect, HasOneLimitForAllItsSteps) {
  Stream listener = Stream::listen(*Endpoint::parse("(ADDRESS=(PROTOCOL=IPC)(KEY=slow))"));
  std::promise<void> end;
  std::thread slow([&] {
    std::this_thread::sleep_for(std::chrono::seconds(4));
    const std::optional<Stream> peer = listener.accept();
    const std::string introduction = frame(48, 1, 1);
    ::send(peer->fd(), introduction.data(), introduction.size(), 0);
    end.get_future().wait();
  });
  const LayerUser user(1);
  const auto start = std::chrono::steady_clock::now();
  clsccon* connection = nullptr;
  EXPECT_EQ(clscconnect(user.block(), "(ADDRESS=(PROTOCOL=IPC)(KEY=slow))", nullptr, &connection, nullptr,
                        nullptr, nullptr, 0, 5, CLSC_CON_AUTHENTICATE),
            CLSC_FAILED);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(8900));
  end.set_value();
  slow.join();
}

/// The monitor thread sits in the kernel without a limit when the request comes.
TEST(TimedSend, EndsAlsoWhenNobodyWaits) {
  const LayerUser server(1), client(2);
  std::string address;
  clsccon* const listener = server.listen("tcp", address);
  std::thread answering([&] { LayerUser::answer(listener); });
  clsccon* const connection = client.connect(address, CLSC_CON_ASYNC_SEND);
  answering.join();
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // the monitor thread takes its place meanwhile
  std::string bytes = message(50'000'000);
  clscsendrqh *request = nullptr, *complete = nullptr;
  ASSERT_EQ(clscsendx(connection, bytes.data(), uint32_t(bytes.size()), &request, 1, 0), 0u);
  const auto start = std::chrono::steady_clock::now();
  while (!complete && std::chrono::steady_clock::now() - start < std::chrono::seconds(20)) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ASSERT_EQ(clscsendcompl(connection, &complete, 0), 0u);
  }
  ASSERT_EQ(complete, request);
  uint32_t state;
  void* message;
  EXPECT_EQ(clscsendstatus(request, &state, &message, nullptr), CLSC_TIMEOUT);
}

}  // namespace
}  // namespace qvx

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "msg/connection.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "qvx/clsc_select.h"
#include "support/neighbour_host.h"
#include "support/other_account.h"
#include "support/room_for.h"

// What peers leave unread. Nobody may fill a server's memory, and no honest program may notice that.

namespace qvx {
namespace {

constexpr int kEvents = 40'000, kBeats = 12;

/// A client that has much to tell, and wants an answer to each of its heartbeats meanwhile.
int send_events_and_beats(const std::string& address) {
  HandwritingPeer peer(address);
  std::string events = frame(64, 8, 1, 2);
  for (int i = 0; i < kEvents; ++i) events += frame(64, 7, 0);
  peer.write(events);
  for (int i = 0; i < kBeats; ++i) {
    peer.write(frame(64, 8, 0, 2));
    if (peer.take().empty()) return 1;
  }
  return 0;
}

/// All ways to look for a message.
uint32_t look(const LayerUser& server, clsccon* connection, int way, std::string& bytes) {
  if (way == 0) return receive(connection, bytes);
  bytes.resize(100);
  const Deadline deadline = Deadline::after(std::chrono::seconds(20));
  uint32_t status = CLSC_NO_MESSAGE;
  while (status == CLSC_NO_MESSAGE && !deadline.passed()) {
    if (way == 2) clscselect(server.block(), nullptr, 0, 0, 0);
    status = clscreceive(connection, bytes.data(), uint32_t(bytes.size()), 0, 0, 0);
  }
  return status;
}

/// Who the client is.
class Burst : public testing::TestWithParam<const char*> {};

TEST_P(Burst, HoldsUpNoOtherHandles) {
  const std::string who = GetParam();
  if (who != "ThisAccount" && !enter_network_namespace()) GTEST_SKIP() << "needs root";
  const LayerUser server(2);
  clsccon* listener = nullptr;
  ASSERT_EQ(
      clsclisten(server.block(), "(ADDRESS=(PROTOCOL=tcp)(HOST=0.0.0.0)(PORT=0))", nullptr, &listener, 0),
      0u);
  char address[512];
  ASSERT_EQ(clscgetaddr(listener, address, sizeof address, 0), 0u);
  const uint16_t port = Endpoint::parse(address)->port;
  std::unique_ptr<NeighbourHost> host;
  std::unique_ptr<Child> client;
  if (who == "AnotherHost") {
    host = std::make_unique<NeighbourHost>([port](const std::function<void()>& ready) {
      ready();
      return send_events_and_beats(Endpoint::tcp("10.1.0.1", port).text());
    });
  } else {
    client = std::make_unique<Child>(
        [port] { return send_events_and_beats(Endpoint::tcp("127.0.0.1", port).text()); },
        who == "AnotherAccount" ? "nobody" : nullptr);
  }
  clsccon *const events = LayerUser::answer(listener), *const beats = LayerUser::answer(listener);
  std::string bytes;
  ASSERT_EQ(receive(beats, bytes), 0u);
  for (int i = 0; i < kBeats; ++i) {
    ASSERT_EQ(look(server, beats, i % 3, bytes), 0u) << i;
    ASSERT_EQ(send(beats, message(64)), 0u);
  }
  for (int i = 0; i < kEvents; ++i) ASSERT_EQ(receive(events, bytes, 100), 0u) << i;
  EXPECT_EQ(client ? client->wait() : 0, 0);
}

INSTANTIATE_TEST_SUITE_P(Of, Burst, testing::Values("ThisAccount", "AnotherAccount", "AnotherHost"),
                         [](const auto& param) { return std::string(param.param); });

/// A server whose monitor thread reads, whatever its caller does, and peers of other accounts.
class FloodedServer : public testing::TestWithParam<const char*> {
 protected:
  struct Peer {
    std::unique_ptr<HandwritingPeer> peer;
    clsccon* connection = nullptr;  ///< the server's end
  };

  void SetUp() override {
    if (!OtherAccount::is_possible()) GTEST_SKIP() << "needs root, to become another account";
  }

  Peer connect(uid_t user) {
    const OtherAccount other(user);
    Peer made{std::make_unique<HandwritingPeer>(address_)};
    made.connection = LayerUser::answer(listener_);
    return made;
  }

  static size_t unread(const Peer& peer) {
    const auto connection = handles().find(peer.connection)->connection;
    const Lock lock = connection->block->lock();
    return connection->unread.bytes();
  }
  static bool rests(const Peer& peer) {
    return handles().find(peer.connection)->connection->unread.is_too_much();
  }

  /// Sends it until the server has enough, however long a loaded machine takes. Returns how much went out.
  static size_t flood(const Peer& peer, std::string_view bytes) {
    size_t taken = 0;
    do taken += peer.peer->offer(bytes.substr(taken));
    while (taken < bytes.size() && !rests(peer));
    return taken;
  }

  LayerUser server_{2};
  std::string address_;
  clsccon* listener_ = server_.listen(GetParam(), address_);
};
INSTANTIATE_TEST_SUITE_P(Transports, FloodedServer, testing::Values("tcp", "IPC"));

TEST_P(FloodedServer, StopsWhoLeavesTooMuchAndServesOthers) {
  const std::string large = frame(5000, 7, 0);
  std::string messages;
  while (messages.size() < 5'000'000) messages += large;
  for (const uid_t sender : {70'001, 0}) {
    const Crowd crowd(sender, 3);
    const Peer peer = connect(sender);
    size_t taken = messages.size();
    while (taken == messages.size() && unread(peer) < 500'000'000) taken = flood(peer, messages);
    EXPECT_GT(unread(peer), 134'000'000u);
    EXPECT_LT(unread(peer), 136'000'000u);

    // He himself can go on elsewhere, and others may also have much that nobody reads yet.
    for (const uid_t user : {70'001, 70'002, 0}) {
      const Peer other = connect(user);
      EXPECT_TRUE(other.peer->write(messages + frame(60, 8, 1, 2)));
      std::string bytes;
      EXPECT_EQ(receive(LayerUser::answer(listener_), bytes), 0u) << user;
      for (size_t i = 0; i < messages.size() / large.size(); ++i)
        ASSERT_EQ(receive(other.connection, bytes, 5000), 0u);
      EXPECT_EQ(clscdisc(other.connection), 0u);
    }
    EXPECT_EQ(clscdisc(peer.connection), 0u);
  }
}

/// Each handle takes much more than the message that opens it.
TEST_P(FloodedServer, GetsFewHandlesThatItDoesNotAnswer) {
  const Crowd crowd(70'001, 49);
  std::string messages;
  for (uint16_t id = 2; id < 65'000; ++id) messages += frame(48, 7, 1, id);
  const Peer peer = connect(70'001);
  peer.peer->offer(messages);
  while (!rests(peer)) std::this_thread::yield();
  const auto connection = handles().find(peer.connection)->connection;
  const Lock lock = connection->block->lock();
  EXPECT_GT(connection->handles.size(), 9000u);
  EXPECT_LT(connection->handles.size(), 11'000u);
}

/// Each tells much, and wants an answer before anybody has read that.
TEST_P(FloodedServer, HearsManyClientsOfOneAccount) {
  std::string events;
  while (events.size() < 5'000'000) events += frame(5000, 7, 0);
  Unread huge;  // one message of somebody else
  huge.count_for(70'002);
  for (const size_t clients : {100, 50}) {
    std::vector<Peer> peers;
    while (peers.size() < clients) peers.push_back(connect(70'001));
    const std::jthread writer([&] {
      for (const Peer& peer : peers) peer.peer->write(events);
      for (const Peer& peer : peers) peer.peer->write(frame(60, 8, 1, 2));
    });
    std::string bytes;
    for (size_t i = 0; i < clients; ++i) ASSERT_EQ(receive(LayerUser::answer(listener_), bytes), 0u) << i;
    for (const Peer& peer : peers) EXPECT_EQ(clscdisc(peer.connection), 0u);
    huge.add(2'000'000'000);
  }
}

/// They read their answers when they have sent all their questions, and one thread of the server answers them
/// one after the other.
TEST_P(FloodedServer, AnswersManyClientsOfOneAccount) {
  constexpr int kClients = 80, kQuestions = 800;
  std::string questions;
  for (int i = 0; i < kQuestions; ++i) questions += frame(5000, 7, 0);
  std::vector<Peer> peers;
  while (peers.size() < kClients) peers.push_back(connect(70'001));
  std::vector<std::jthread> clients;
  for (const Peer& peer : peers) {
    clients.emplace_back([&] {
      EXPECT_TRUE(peer.peer->write(questions));
      for (int i = 0; i < kQuestions; ++i) ASSERT_EQ(peer.peer->take().size(), 5000u);
    });
  }
  std::string bytes;
  for (const Peer& peer : peers) {
    for (int i = 0; i < kQuestions; ++i) {
      ASSERT_EQ(receive(peer.connection, bytes, 5000), 0u);
      ASSERT_EQ(send(peer.connection, message(5000)), 0u);
    }
  }
}

/// What he sends goes on as soon as somebody takes it.
TEST_P(FloodedServer, LosesNothing) {
  const Crowd crowd(70'001, 9);
  const std::string large = frame(5000, 7, 0);
  std::string messages;
  while (messages.size() < 5'000'000) messages += large;
  const Peer peer = connect(70'001);
  constexpr int kTimes = 60;
  const std::jthread writer([&] {
    for (int i = 0; i < kTimes; ++i) peer.peer->write(messages);
  });
  while (!rests(peer)) std::this_thread::yield();
  std::string bytes;
  for (size_t i = 0; i < kTimes * messages.size() / large.size(); ++i)
    ASSERT_EQ(receive(peer.connection, bytes, 5000), 0u);
}

TEST_P(FloodedServer, ReadsOnWhenOthersHaveGone) {
  auto crowd = std::make_optional<Crowd>(70'001, 1000);
  std::string messages;
  while (messages.size() < 20'000'000) messages += frame(5000, 7, 0);
  const Peer peer = connect(70'001);
  const std::jthread writer([&] { peer.peer->write(messages + frame(60, 8, 1, 2)); });
  while (!rests(peer)) std::this_thread::yield();
  crowd.reset();
  std::string bytes;
  EXPECT_EQ(receive(LayerUser::answer(listener_), bytes), 0u);
}

TEST_P(FloodedServer, ForgetsWhatEndedConnectionsLeft) {
  constexpr uid_t kUser = 70'001;
  std::string messages;
  while (messages.size() < 3'000'000) messages += frame(5000, 7, 0);
  const size_t usual = room_for(kUser);
  const auto has_usual = [&] {  // the thread that reads may still be at one of them
    const Deadline deadline = Deadline::after(std::chrono::seconds(20));
    while (room_for(kUser) != usual && !deadline.passed()) std::this_thread::yield();
    return room_for(kUser) == usual;
  };
  std::vector<const char*> firsts = {"client", "server"};
#ifndef __SANITIZE_THREAD__  // lets no child start threads
  firsts.push_back("child");
#endif
  for (const char* const first : firsts) {
    std::vector<Peer> peers;
    while (peers.size() < 5) peers.push_back(connect(kUser));
    for (const Peer& peer : peers) {
      peer.peer->write(messages);
      while (unread(peer) < messages.size()) std::this_thread::yield();
    }
    EXPECT_LT(room_for(kUser), usual);
    const auto end_all = [&] {
      for (const Peer& peer : peers) EXPECT_EQ(clscdisc(peer.connection), 0u);
      return has_usual();
    };
    if (first == std::string("child")) {
      EXPECT_EQ(Child([&] { return int(!end_all()); }).wait(), 0);
      EXPECT_LT(room_for(kUser), usual) << "the parent still has them";
    }
    if (first == std::string("client")) {
      for (Peer& peer : peers) peer.peer.reset();
    }
    EXPECT_TRUE(end_all()) << first;
  }
}

}  // namespace
}  // namespace qvx

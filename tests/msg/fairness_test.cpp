/*
 * Checks that handles and threads get their turns in the message layer, and that waits end on a
 * post, on the end of a listener or when a request is done. Most tests take a pair of handles from
 * connect(), have let_read() queue messages without taking them, and then look at what a select or
 * a receive makes of the queue. Where a test must reach a certain inner state first, it polls the
 * connection's fields under the lock of its block. Callbacks have no captures, so the state they
 * share with a test is static and outlasts the run with one parameter.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "msg/connection.h"
#include "msg/message_layer.h"
#include "platform/clock.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"
#include "support/waiter.h"

namespace qvx {
namespace {

/// Everybody is served, and every wait ends.
class Fairness : public testing::TestWithParam<uint32_t> {
 protected:
  struct Pair {
    clsccon *client, *server;
  };

  Pair connect(uint32_t flags = 0) const {
    Pair pair;
    // The connect runs beside the answer, so that neither has to return before the other can
    // begin.
    std::jthread connects([&] { pair.client = client_.connect(address_, flags); });
    pair.server = LayerUser::answer(listener_);
    // Joined by hand, since pair.client must be written before the pair is returned.
    connects.join();
    return pair;
  }

  LayerUser server_{GetParam()}, client_{2};
  std::string address_;
  // Members are initialized in the order of their declaration, so server_ and address_ must stand
  // above this one; listen fills in the address.
  clsccon* const listener_ = server_.listen("IPC", address_);
};

/// Until that many messages wait there.
void let_read(clscugblm* block, clsccon* connection, uint32_t messages) {
  const auto handle = handles().find(connection);
  // The lock covers only the look at the queue and is free again before the select, which works on
  // the same block. That select has no callback, so what it reads stays queued.
  const auto has_all = [&] {
    const Lock lock = handle->connection->block->lock();
    return handle->messages.size() >= messages;
  };
  while (!has_all()) clscselect(block, nullptr, 0, 0, 0);
}

void take_one(clsccon* connection) {
  // Neither a limit nor a blocking flag is given, so the message must have come already. The tests
  // send 60 bytes, which fit.
  char bytes[100];
  EXPECT_EQ(clscreceive(connection, bytes, sizeof bytes, 0, 0, 0), 0u);
}

TEST_P(Fairness, ASelectServesEachHandleOnceBeforeItServesOneAgain) {
  static std::vector<clsccon*> served;
  served.clear();
  const Pair busy = connect(), quiet = connect();
  for (int i = 0; i < 200; ++i) EXPECT_EQ(send(busy.client, message(60)), 0u);
  // Both queues are filled before the select starts, so the order of service can't come from the
  // order of arrival.
  let_read(server_.block(), busy.server, 200);
  EXPECT_EQ(send(quiet.client, message(60)), 0u);
  let_read(server_.block(), quiet.server, 1);
  const auto serve = [](clsccon* connection, uint32_t, clscugblm* block, void*) {
    served.push_back(connection);
    take_one(connection);
    // 201 messages wait, so without the post the select could go on past 100.
    if (served.size() == 100) clscpost(block);
  };
  EXPECT_EQ(clscselect(server_.block(), serve, 0, 0, CLSC_SELECT_BLOCK), 0u);
  EXPECT_EQ(served.size(), 100u) << "a post ends it";
  // The second turn goes to the quiet handle, although the busy one had 200 messages queued before
  // it.
  EXPECT_EQ(served[1], quiet.server);
}

TEST_P(Fairness, ASelectEndsThoughMoreComesAllTheTime) {
  static clsccon* client;
  static int served;
  const Pair pair = connect();
  client = pair.client;
  served = 0;
  EXPECT_EQ(send(client, message(60)), 0u);
  const auto serve = [](clsccon* connection, uint32_t, clscugblm* block, void*) {
    take_one(connection);
    // Stops the supply after 100, so that a select which goes on as long as there is more fails
    // the test and doesn't hang it.
    if (++served > 100) return;
    EXPECT_EQ(send(client, message(60)), 0u);
    // Waits until the new message is queued, so that the outer select finds one whenever the
    // callback returns.
    let_read(block, connection, 1);
  };
  EXPECT_EQ(clscselect(server_.block(), serve, 0, 0, CLSC_SELECT_BLOCK), 0u);
  EXPECT_LT(served, 10);
}

TEST_P(Fairness, ThreadsThatSendOnOneConnectionTakeTurns) {
  const Pair pair = connect();
  const auto connection = handles().find(pair.client)->connection;
  const auto wait_until = [&](const auto& holds) {
    const auto look = [&] {
      const Lock lock = connection->block->lock();
      return holds();
    };
    while (!look()) std::this_thread::yield();
  };
  // While the server is muted it reads nothing, so the first long message fills the connection and
  // stays stuck part of the way.
  EXPECT_EQ(clscmute(pair.server, 1), 0u);
  std::jthread sends_long_ones([&] {
    for (const uint16_t type : {1, 3}) EXPECT_EQ(send(pair.client, message(4'000'000, type)), 0u);
  });
  wait_until([&] { return !connection->has_room; });
  std::jthread sends_a_short_one([&] { EXPECT_EQ(send(pair.client, message(60, 2)), 0u); });
  // The server may read again only when the short message is waiting in line. Otherwise the first
  // thread could finish type 1 and start type 3 before the second thread had come.
  wait_until([&] { return connection->waiting_senders == 1; });
  EXPECT_EQ(clscmute(pair.server, 0), 0u);
  // The first thread has type 3 ready as soon as 1 is out, but 2 was waiting by then and goes
  // first.
  for (const uint16_t type : {1, 2, 3}) {
    std::string bytes;
    EXPECT_EQ(receive(pair.server, bytes), 0u);
    EXPECT_EQ(reinterpret_cast<const clscmsghdr*>(bytes.data())->type, type);
  }
}

TEST_P(Fairness, ALongMessageIsReadInPiecesSoThatOthersHaveTheirTurns) {
  if (GetParam() == 2) return;  // the monitor reads as this thread does
  const Pair pair = connect();
  const auto client = handles().find(pair.client)->connection,
             server = handles().find(pair.server)->connection;
  std::jthread sends([&] { EXPECT_EQ(send(pair.client, message(4'000'000)), 0u); });
  const auto has_filled_the_socket = [&] {
    const Lock lock = client->block->lock();
    return !client->has_room;
  };
  while (!has_filled_the_socket()) std::this_thread::yield();
  // If each select stays within 200,000 bytes, three of them read at most 600,000 of the
  // 4,000,000. The message is then still unfinished, and the unsigned difference can't wrap
  // around.
  for (int i = 0; i < 3; ++i) {
    const size_t before = server->inbound.unfinished();
    clscselect(server_.block(), nullptr, 0, 0, 0);
    EXPECT_LE(server->inbound.unfinished() - before, 200'000u);
  }
  std::string bytes;
  // Takes in the rest, without which the sending thread would wait for room and its join wouldn't
  // return.
  EXPECT_EQ(receive(pair.server, bytes), 0u);
}

/// It would fill the connection's share of memory, and no other handle would get anything.
TEST_P(Fairness, WhatComesForAQuiescedHandleIsDropped) {
  const Pair pair = connect();
  clsccon* further = nullptr;
  ASSERT_EQ(clscconnectshr(pair.client, nullptr, &further, 0), 0u);
  EXPECT_EQ(send(further, message(60)), 0u);
  clsccon* const quiesced = LayerUser::answer(listener_);
  EXPECT_EQ(clscconquiesce(quiesced, 1), 0u);
  EXPECT_EQ(send(further, message(60)), 0u);
  EXPECT_EQ(send(pair.client, message(60)), 0u);
  std::string bytes;
  // This message was sent last on the shared connection, so once it is here, the one for the
  // quiesced handle has been read too.
  EXPECT_EQ(receive(pair.server, bytes), 0u);
  // What was sent before the quiesce is still handed out. The second message is gone, so the next
  // receive finds an inactive handle and no data.
  take_one(quiesced);
  EXPECT_EQ(clscreceive(quiesced, bytes.data(), 100, 0, 0, 0), CLSC_NOT_ACTIVE);
}

TEST_P(Fairness, ARequestThatNobodyCollectsHidesNoMessage) {
  static std::string events;
  const auto note = [](clsccon*, uint32_t event, clscugblm*, void*) { events += std::to_string(event); };
  const LayerUser user(GetParam());
  clsccon* client;
  std::jthread connects([&] { client = user.connect(address_, CLSC_CON_ASYNC_SEND); });
  clsccon* const server = LayerUser::answer(listener_);
  connects.join();
  std::string bytes = message(60);
  clscsendrqh* request;
  ASSERT_EQ(clscsendx(client, bytes.data(), 60, &request, 0, 0), 0u);
  // Once the server has the message, the request has been sent, but nobody calls clscsendcompl for
  // it.
  EXPECT_EQ(receive(server, bytes), 0u);
  EXPECT_EQ(send(server, message(60)), 0u);
  let_read(user.block(), client, 1);
  events.clear();
  EXPECT_EQ(clscselect(user.block(), note, 0, 0, 0), 0u);
  EXPECT_EQ(events, "62");
  // The callback takes nothing, so both events stay due. A select that tells one at a time must
  // alternate between them and add 62 again; 66 would mean that the request hides the message.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(clscselect(user.block(), note, 0, 0, CLSC_SELECT_ONE), 0u);
  EXPECT_EQ(events, "6262");
}

TEST_P(Fairness, APostEndsOneWaitOrOneOfTheNext) {
  const auto take = [](clsccon* connection, uint32_t, clscugblm*, void*) { take_one(connection); };
  const auto select = [&](uint32_t limit) {
    // A limit of 0 stands for a wait without end here, any other for that limit.
    return clscselect(server_.block(), take, limit, 0, limit ? 0 : CLSC_SELECT_BLOCK);
  };
  const Pair pair = connect();
  EXPECT_EQ(send(pair.client, message(60)), 0u);
  let_read(server_.block(), pair.server, 1);
  // The posts aren't counted up without bound: of a thousand, fewer than 20 may end a later
  // select.
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(clscpost(server_.block()), 0u);
  EXPECT_EQ(select(0), CLSC_DONE) << "a message leaves the post to the next call";
  int ended = 0;
  while (select(5) == CLSC_NO_EVENT) ++ended;
  EXPECT_GT(ended, 0);
  EXPECT_LT(ended, 20) << "one for each thread of the process";

  for (const bool are_at_work : {false, true}) {
    // With false the latch is open from the start, and the threads can be in their selects when
    // the posts come. With true it holds them back until all four posts are made. Either way four
    // posts must end four waits, and none may be left for the select after them.
    std::latch work(are_at_work);
    std::vector<std::unique_ptr<Waiter>> threads;
    for (int i = 0; i < 4; ++i) {
      threads.push_back(std::make_unique<Waiter>([&] {
        work.wait();
        EXPECT_EQ(select(0), CLSC_NO_EVENT);
      }));
    }
    for (int i = 0; i < 4; ++i) EXPECT_EQ(clscpost(server_.block()), 0u);
    if (are_at_work) work.count_down();
    threads.clear();  // waits for them
    EXPECT_EQ(select(5), CLSC_TIMEOUT);
  }

  // A message that always waits doesn't keep a post back for longer than one call.
  EXPECT_EQ(send(pair.client, message(60)), 0u);
  let_read(server_.block(), pair.server, 1);
  EXPECT_EQ(clscpost(server_.block()), 0u);
  const auto leave = [](clsccon*, uint32_t, clscugblm*, void*) {};
  // The callback leaves the message in the queue, so there is one to tell at each call. The first
  // call tells it, the second ends with the post, and the third tells it again because the post is
  // used up.
  for (const uint32_t expected : {CLSC_DONE, CLSC_NO_EVENT, CLSC_DONE})
    EXPECT_EQ(clscselect(server_.block(), leave, 0, 0, CLSC_SELECT_BLOCK), expected);
}

TEST_P(Fairness, APostHidesNoClientFromWhoOnlyLooksForOne) {
  // This post is still pending when the looking starts. A status other than CLSC_NOT_READY ends
  // the loop below, so an answer that the post broke off would fail the assertion.
  EXPECT_EQ(clscpost(server_.block()), 0u);
  const std::jthread client([&] { client_.connect(address_, 0); });
  clsccon* connection;
  const auto deadline = Deadline::after(std::chrono::seconds(20));
  uint32_t status;
  do {
    status = clscanswer(listener_, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, 0);
  } while (status == CLSC_NOT_READY && !deadline.passed());
  ASSERT_EQ(status, 0u);
}

TEST_P(Fairness, WhoWaitsForAListenerHearsOfItsEnd) {
  for (const bool only_quiesces : {true, false}) {
    std::string address;
    clsccon* const listener = server_.listen("tcp", address);
    // The Waiter is destroyed at the end of each round, so a wait that doesn't end would show as a
    // test that hangs.
    const Waiter accepting([&] {
      clsccon* connection;
      EXPECT_EQ(
          clscanswer(listener, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, CLSC_ANSWER_BLOCK),
          CLSC_NOT_READY);
    });
    EXPECT_EQ(only_quiesces ? clscconquiesce(listener, 0) : clscdisc(listener), 0u);
  }
}

/// Whoever connects and proves nothing would keep a server from its end.
TEST_P(Fairness, WhoWaitsForAProofHearsOfTheEndOfItsListener) {
  for (const bool only_quiesces : {true, false}) {
    std::string address;
    clsccon* const listener = server_.listen("tcp", address);
    // Connects without CLSC_CON_AUTHENTICATE, while the answer below asks for it, so the proof
    // never comes.
    std::jthread connects([&] { client_.connect(address); });
    const Waiter accepting([&] {
      clsccon* connection;
      char user[161];
      EXPECT_NE(clscanswer(listener, nullptr, &connection, "/auth", nullptr, user, sizeof user, 0,
                           CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
                CLSC_DONE);
    });
    connects.join();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // by then it waits for the proof
    EXPECT_EQ(only_quiesces ? clscconquiesce(listener, 0) : clscdisc(listener), 0u);
  }
}

TEST_P(Fairness, ASelectEndsWithTheLastConnectionOfItsBlock) {
  const Waiter selecting([&] {
    const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
    const uint32_t status = clscselect(server_.block(), ignore, 0, 0, CLSC_SELECT_BLOCK);
    // The listener is the block's only connection. When it goes, the status depends on the mode,
    // but the select ends in both.
    EXPECT_EQ(status, GetParam() == 1 ? CLSC_BAD_ARGUMENT : CLSC_NO_EVENT);
  });
  EXPECT_EQ(clscdisc(listener_), 0u);
}

TEST_P(Fairness, AQuiescedListenerTakesNobody) {
  const Pair before = connect();
  EXPECT_EQ(clscconquiesce(listener_, 0), 0u);
  // Asynchronous, so that it returns although nobody is going to answer.
  clsccon* const late = client_.connect(address_, CLSC_CON_ASYNC_CONNECT);
  EXPECT_EQ(send(before.client, message(60)), 0u);
  std::string bytes;
  EXPECT_EQ(receive(before.server, bytes), 0u);
  clsccon* connection;
  EXPECT_EQ(clscanswer(listener_, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, CLSC_ANSWER_BLOCK),
            CLSC_NOT_READY);
  // A quiesced listener leaves the client waiting. Only the disconnect below ends the connect, and
  // the test leaves open with which status, as long as it isn't the timeout.
  EXPECT_EQ(clscwaitconnectcompl(late, 20, 0), CLSC_TIMEOUT);
  EXPECT_EQ(clscdisc(listener_), 0u);
  EXPECT_NE(clscwaitconnectcompl(late, 20'000, 0), CLSC_TIMEOUT);
}

TEST_P(Fairness, AnAsynchronousConnectionIsReceivedFromAtOnce) {
  const LayerUser user(GetParam()), server(2);
  std::string address, bytes(100, '\0');
  clsccon* const listener = server.listen("tcp", address);
  clsccon* const connection = user.connect(address, CLSC_CON_ASYNC_CONNECT);
  std::jthread answers([&] { EXPECT_EQ(send(LayerUser::answer(listener), message(60)), 0u); });
  // Nobody has waited for the connect to complete, so the receive itself must see it through.
  EXPECT_EQ(clscreceive(connection, bytes.data(), 100, 0, 0, CLSC_RECEIVE_BLOCK), 0u);
  static uint32_t told;
  const auto note = [](clsccon*, uint32_t event, clscugblm*, void*) { told = event; };
  // The receive doesn't use up the event: a select still tells of the connection afterwards.
  EXPECT_EQ(clscselect(user.block(), note, 20'000, 0, CLSC_SELECT_ONE), 0u);
  EXPECT_EQ(told, CLSC_EVENT_CONNECTED);
}

/// Without a select, and also when the connection was given up meanwhile.
TEST_P(Fairness, WhoCollectsRequestsSeesThemEnd) {
  const LayerUser user(GetParam());
  clsccon* client;
  std::jthread connects([&] { client = user.connect(address_, CLSC_CON_ASYNC_SEND); });
  clsccon* const server = LayerUser::answer(listener_);
  connects.join();
  int context = 0;
  // The request must give this pointer back at the end, even when its handle no longer exists.
  clscsetpctx(client, &context);
  std::string bytes = message(4'000'000);
  const auto start = [&] {
    clscsendrqh* request = nullptr;
    EXPECT_EQ(clscsendx(client, bytes.data(), uint32_t(bytes.size()), &request, 0, 0), 0u);
    return request;
  };
  const auto collect = [&] {
    clscsendrqh* request = nullptr;
    // A status of 0 with a null request means that none has finished yet. The limit turns a
    // request that never ends into a failed comparison.
    const Deadline limit = Deadline::after(std::chrono::seconds(20));
    while (clscsendcompl(client, &request, 0) == 0 && !request && !limit.passed()) std::this_thread::yield();
    return request;
  };
  clscsendrqh* request = start();
  std::jthread reads([&] {
    std::string received;
    EXPECT_EQ(receive(server, received), 0u);
  });
  // No select runs for this user here, so polling for finished requests must be enough to get all
  // 4,000,000 bytes out.
  EXPECT_EQ(collect(), request);
  reads.join();

  EXPECT_EQ(clscmute(server, 1), 0u);  // or it might all be out too soon
  request = start();
  // The muted server keeps the request unfinished, so it is the disconnect that ends it.
  EXPECT_EQ(clscdisc(client), 0u);
  static uint32_t told;
  told = 0;
  const auto note = [](clsccon*, uint32_t event, clscugblm*, void*) { told = event; };
  // A select that doesn't wait must already tell of the end, though the handle was given up.
  EXPECT_EQ(clscselect(user.block(), note, 0, 0, 0), 0u);
  EXPECT_EQ(told, CLSC_EVENT_SENT);
  EXPECT_EQ(collect(), request);
  uint32_t state;
  void *sent, *pointer;
  // The status says that the message was not sent in full, yet the buffer and the context are
  // still reported, so that the caller can release them.
  EXPECT_EQ(clscsendstatus(request, &state, &sent, &pointer), CLSC_NOT_ACTIVE);
  EXPECT_EQ(sent, bytes.data());
  EXPECT_EQ(pointer, &context);
  EXPECT_EQ(clscsendrqhdest(request, 0), 0u);
}

INSTANTIATE_TEST_SUITE_P(Modes, Fairness, testing::Values(1u, 2u));

}  // namespace
}  // namespace qvx

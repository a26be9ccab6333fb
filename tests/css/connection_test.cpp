#include <gtest/gtest.h>

#include <ctime>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"
#include "support/waiter.h"

namespace qvx::css {
namespace {

constexpr uint16_t kA = 101, kB = 102;

/// The process's own connection, and how requests on it end.
class ConnectionTest : public testing::Test {
 protected:
  uint32_t ask(uint16_t type, uint32_t limit = 0xffffffff) {
    return code_of([&] { answer_ = connection_.call(Request(type), deadline_after(limit)).u32(56); });
  }
  std::string say(uint16_t type, uint32_t number) { return Bytes::reply(type, 60).u32(56, number); }

  ScriptedPeer daemon_;
  const TestContext context_;
  Connection& connection_ = look_up<Context>(context_)->global->daemon();
  uint32_t answer_ = 0;
};

TEST_F(ConnectionTest, KeepsWhatIsWantedLater) {
  daemon_.answer(kA, [&](const auto&) { return std::vector{say(kB, 1), say(kB, 2), say(kA, 3)}; });
  EXPECT_EQ(ask(kA), 0u);
  EXPECT_EQ(answer_, 3u);
  const Deadline at_once = deadline_after(0);
  EXPECT_EQ(connection_.receive(kB, at_once)->u32(56), 1u);
  EXPECT_EQ(connection_.receive_any(at_once)->u32(56), 2u);
  EXPECT_FALSE(connection_.receive_any(at_once));
}

/// Measured by the processor's time, so other programs on the machine don't matter.
TEST_F(ConnectionTest, FindsAReplyBehindManyUnreadEvents) {
  constexpr uint32_t kEvents = 100'000, kMostSeconds = 10;
  for (uint32_t i = 0; i < kEvents; ++i) daemon_.say(0, say(kB, i));
  daemon_.answer(kA, say(kA, 1));
  const std::clock_t start = std::clock();
  EXPECT_EQ(ask(kA), 0u);
  for (uint32_t i = 0; i < kEvents; ++i) ASSERT_EQ(connection_.receive(kB, deadline_after(0))->u32(56), i);
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, kMostSeconds);
}

TEST_F(ConnectionTest, TakesNoLateReplyForAnothersRequest) {
  EXPECT_EQ(ask(kA, 1), uint32_t(CLSSRET_NOMSG));
  EXPECT_EQ(ask(kA, 0), uint32_t(CLSSRET_NOMSG));
  daemon_.say(0, say(kA, 1));  // before the next request
  EXPECT_FALSE(connection_.receive(kB, deadline_after(0)));
  daemon_.answer(kA, [&](const auto&) { return std::vector{say(kA, 2), say(kA, 3)}; });
  EXPECT_EQ(ask(kA), 0u);
  EXPECT_EQ(answer_, 3u);
}

/// Who asks for another type of reply than the daemon sends harms only himself.
TEST_F(ConnectionTest, KeepsRepliesOfTheWrongTypeFromLaterRequests) {
  const auto ask_for = [&](uint16_t reply_type, uint32_t limit) {
    return code_of([&] { connection_.call(Request(kA).take(), reply_type, deadline_after(limit)); });
  };
  uint32_t number = 0;
  daemon_.answer(kA, [&](const auto&) { return std::vector{say(kA, ++number)}; });
  daemon_.answer(kB, say(kB, 7));
  EXPECT_EQ(ask_for(kB, 0xffffffff), uint32_t(CLSSRET_COMM));
  EXPECT_EQ(ask(kB), 0u);
  EXPECT_EQ(ask(kA), 0u);
  EXPECT_EQ(answer_, 2u);

  daemon_.answer(kA, [&](const auto&) { return std::vector<std::string>(); });
  constexpr uint16_t kEvent = 99;
  uint32_t end = 0;
  {
    const Waiter waiter([&] { end = code_of([&] { connection_.receive(kEvent, Deadline::never()); }); });
    EXPECT_EQ(ask_for(kB, 1), uint32_t(CLSSRET_NOMSG));  // it may come as kA or as kB
  }
  EXPECT_EQ(end, uint32_t(CLSSRET_COMM));
  EXPECT_EQ(ask(kB), uint32_t(CLSSRET_COMM));
}

TEST_F(ConnectionTest, AwaitsNoLateReplyWhereThereIsNone) {
  constexpr uint16_t kMaintenance = 17;
  const auto maintain = [&](uint32_t operation, uint32_t limit) {
    return code_of([&] { connection_.call(Request(kMaintenance).u32(operation), deadline_after(limit)); });
  };
  EXPECT_EQ(maintain(3, 1), uint32_t(CLSSRET_NOMSG));
  daemon_.answer(kMaintenance, Bytes::reply(kMaintenance, 56));
  EXPECT_EQ(maintain(4, 10'000), 0u);
}

TEST_F(ConnectionTest, AnswersWhileAnotherThreadWaitsForEvents) {
  uint32_t event = 0;
  {
    const Waiter waiter([&] { event = connection_.receive(kB, Deadline::never())->u32(56); });
    daemon_.answer(kA, say(kA, 1));
    for (int i = 0; i < 100; ++i) EXPECT_EQ(ask(kA), 0u);
    daemon_.say(0, say(kB, 7));
  }
  EXPECT_EQ(event, 7u);
}

/// Requests are given up at the moment when their replies come, to the thread that waits for events.
TEST_F(ConnectionTest, TellsRepliesThatComeAsTheirRequestIsGivenUp) {
  uint32_t number = 0;
  daemon_.answer(kA, [&](const auto&) { return std::vector{say(kA, ++number)}; });
  const Waiter waiter([&] { EXPECT_TRUE(connection_.receive(kB, Deadline::never())); });
  for (int i = 0; i < 3000; ++i) {
    ask(kA, 0);
    ASSERT_EQ(ask(kA), 0u);
    ASSERT_EQ(answer_, number);
  }
  daemon_.say(0, say(kB, 0));
}

TEST_F(ConnectionTest, PostsEndWaitsForEventsOnly) {
  {
    const Waiter waiter([&] { EXPECT_FALSE(connection_.receive(kB, Deadline::never())); });
    const Waiter asker([&] { EXPECT_EQ(ask(kA), 0u); });
    connection_.wake();
    daemon_.say(0, say(kA, 1));
  }
  connection_.wake();  // nobody waits: it ends the next wait
  EXPECT_FALSE(connection_.receive(kB, Deadline::never()));
  daemon_.say(0, say(kB, 1));
  EXPECT_TRUE(connection_.receive(kB, Deadline::never()));
}

TEST_F(ConnectionTest, EndsAllWaitsWithTheDaemon) {
  const auto receive = [&] { return code_of([&] { connection_.receive(kB, Deadline::never()); }); };
  {
    const Waiter waiter([&] { EXPECT_EQ(receive(), uint32_t(CLSSRET_SHUTDOWN)); });
    const Waiter asker([&] { EXPECT_EQ(ask(kA), uint32_t(CLSSRET_SHUTDOWN)); });
    daemon_.say(0, Bytes::reply(45, 56));
  }
  {
    const Waiter waiter([&] { EXPECT_EQ(receive(), uint32_t(CLSSRET_COMM)); });
    const Waiter asker([&] { EXPECT_EQ(ask(kA), uint32_t(CLSSRET_COMM)); });
    daemon_.hang_up(0);
  }
  EXPECT_EQ(receive(), uint32_t(CLSSRET_COMM));
}

TEST_F(ConnectionTest, RefusesAnswersThatAreTooShort) {
  daemon_.answer(kA, Bytes::reply(kA, 57));
  EXPECT_EQ(ask(kA), uint32_t(CLSSRET_COMM));
}

}  // namespace
}  // namespace qvx::css

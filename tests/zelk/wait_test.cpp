#include <functional>
#include <latch>
#include <thread>

#include "support/waiter.h"
#include "zelk/plain_peer.h"

namespace qvx::zelk {
namespace {

class Waits : public testing::Test {
 protected:
  Waits() {
    EXPECT_EQ(zelkContainerF(ZELK_HERE, context_, outer_.place(), ZELK_POSTABLE), 0u);
    EXPECT_EQ(zelkContainerF(ZELK_HERE, context_, inner_.place(), ZELK_POSTABLE), 0u);
    EXPECT_EQ(zelkAssociateF(ZELK_HERE, outer_, inner_, 0), 0u);
    EXPECT_EQ(zelkAssociateF(ZELK_HERE, inner_, pair_.client, 0), 0u);
  }

  /// Waits and tells what came: the code, or "send", "receive abc", "disconnect 12" and so on.
  std::vector<std::string> wait(uint64_t on, uint32_t flags, uint32_t room = 8, uint32_t timeout = 0) {
    zelkreqinfo records[8];
    uint32_t count = 0;
    const uint32_t code = zelkWaitF(ZELK_HERE, on, records, room, &count, timeout, flags);
    std::vector<std::string> told;
    if (code) told.push_back(zelkretTranslate(code));
    for (uint32_t i = 0; i < count; ++i) {
      const zelkreqinfo& record = records[i];
      std::string text = zelkreqtypeTranslate(record.type) + 11;
      if (record.type == zelkreqtypeRecv) {
        text += " " + std::string(static_cast<const char*>(record.buf), record.olen);
        if (!(flags & ZELK_WAIT_PEEK)) zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
      }
      if (record.ret) text += " " + std::to_string(record.ret);
      told.push_back(text);
    }
    return told;
  }

  /// Has `text` arrive at the client in a record of its own.
  void arrive(const std::string& text) {
    EXPECT_EQ(send(pair_.server, text), 0u);
    while (wait(pair_.client, ZELK_WAIT_RECEIVES | ZELK_WAIT_PEEK | ZELK_WAIT_MANY, 8, 10).back() !=
           "Recv " + text)
      continue;
  }
  void start_send() { EXPECT_EQ(zelkSendF(ZELK_HERE, pair_.client, 0, "x", 1, nullptr, 0), 0u); }

  using Told = std::vector<std::string>;

  const Started library_;
  const Handle context_ = make_context();
  Pair pair_{context_, "tcp://127.0.0.1", ZELK_POSTABLE};
  Handle inner_, outer_;
};

constexpr uint32_t kMany = ZELK_WAIT_MANY;

TEST_F(Waits, ReportWhatIsAskedForInItsOrder) {
  EXPECT_EQ(wait(outer_, 0), Told{"zelkretTimeout"});
  start_send();
  arrive("one");
  arrive("two");
  start_send();

  EXPECT_EQ(wait(outer_, kMany | ZELK_WAIT_PEEK), (Told{"Send", "Recv one", "Recv two", "Send"}));
  EXPECT_EQ(wait(outer_, ZELK_WAIT_CONNECTS), Told{"zelkretTimeout"});
  EXPECT_EQ(wait(outer_, ZELK_WAIT_RECEIVES), Told{"Recv one"});  // more than one only on request
  EXPECT_EQ(wait(inner_, kMany | ZELK_WAIT_SENDS), (Told{"Send", "Send"}));
  EXPECT_EQ(wait(pair_.client, kMany, 1), Told{"Recv two"});
  EXPECT_EQ(wait(outer_, kMany), Told{"zelkretTimeout"});
}

TEST_F(Waits, SleepWhileOnlyAnotherKindIsThere) {
  start_send();
  EXPECT_EQ(wait(outer_, ZELK_WAIT_RECEIVES), Told{"zelkretTimeout"});  // loads what only the first one needs
  const auto start = Clock::now();
  const clock_t cpu = std::clock();
  EXPECT_EQ(wait(outer_, ZELK_WAIT_RECEIVES, 1, 200), Told{"zelkretTimeout"});
  EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(199));
  EXPECT_LT(std::clock() - cpu, CLOCKS_PER_SEC / 20);
}

TEST_F(Waits, KeepAPostUntilOneReportsIt) {
  arrive("x");
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(zelkPostF(ZELK_HERE, outer_, 0), 0u);
  EXPECT_EQ(wait(outer_, 0), Told{"Recv x"});  // the post came together with a record
  EXPECT_EQ(wait(outer_, ZELK_WAIT_IGNORE_POSTS), Told{"zelkretTimeout"});
  int ended = 0;
  while (wait(outer_, 0) == Told{"zelkretPosted"}) ++ended;
  EXPECT_GT(ended, 0);
  EXPECT_LT(ended, 20) << "one for each thread of the process";

  for (const bool are_at_work : {false, true}) {
    std::latch work(are_at_work);
    const auto wait_for_post = [&] {
      work.wait();
      EXPECT_EQ(wait(outer_, 0, 1, ZELK_INFINITE), Told{"zelkretPosted"});
    };
    const Waiter threads[]{Waiter(wait_for_post), Waiter(wait_for_post), Waiter(wait_for_post),
                           Waiter(wait_for_post)};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(zelkPostF(ZELK_HERE, outer_, 0), 0u);
    if (are_at_work) work.count_down();
  }
  EXPECT_EQ(wait(outer_, 0), Told{"zelkretTimeout"});
  // A post to a member is one to its container.
  EXPECT_EQ(zelkPostF(ZELK_HERE, pair_.client, 0), 0u);
  EXPECT_EQ(wait(inner_, 0), Told{"zelkretPosted"});
  EXPECT_EQ(zelkPostF(ZELK_HERE, context_, 0), 0u);  // where nobody waits
  for (const uint32_t wakes_only : {0x10000000u, 0x40000000u, 0x80000000u}) {
    EXPECT_EQ(zelkPostF(ZELK_HERE, inner_, wakes_only), 0u);
    EXPECT_EQ(wait(inner_, 0), Told{"zelkretTimeout"});
  }
  const Handle unpostable = make_endpoint(context_);
  EXPECT_EQ(zelkPostF(ZELK_HERE, unpostable, 0), uint32_t(zelkretInvalidObject));
  Handle deaf;
  ASSERT_EQ(zelkContainerF(ZELK_HERE, context_, deaf.place(), 0), 0u);
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, deaf, pair_.server, 0), 0u);
  EXPECT_EQ(zelkPostF(ZELK_HERE, pair_.server, 0), uint32_t(zelkretFail));
}

TEST_F(Waits, EndWithTheirObject) {
  const Told gone{"zelkretInvalidObject"};
  {
    const Waiter waiter([&, on = uint64_t(outer_)] { EXPECT_EQ(wait(on, 0, 1, ZELK_INFINITE), gone); });
    outer_.reset();
  }
  {
    const Waiter waiter([&, on = uint64_t(pair_.client)] { EXPECT_EQ(wait(on, 0, 1, ZELK_INFINITE), gone); });
    pair_.client.reset();
  }
  EXPECT_EQ(wait(inner_, 0), Told{"zelkretTimeout"});  // which lives on, empty
}

/// Who waits on a container learns what a new member has brought along.
TEST_F(Waits, SeeWhoJoinsTheirContainer) {
  arrive("x");
  EXPECT_EQ(zelkDissociateF(ZELK_HERE, pair_.client, 0), 0u);
  const Waiter waiter([&] { EXPECT_EQ(wait(outer_, 0, 1, ZELK_INFINITE), Told{"Recv x"}); });
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, inner_, pair_.client, 0), 0u);
}

TEST_F(Waits, ReportALostConnectionEachTime) {
  arrive("last");
  pair_.server.reset();
  while (wait(inner_, ZELK_WAIT_SENDS) == Told{"zelkretTimeout"}) continue;
  EXPECT_EQ(wait(inner_, ZELK_WAIT_SENDS), Told{"Disconnect 12"});
  EXPECT_EQ(wait(inner_, kMany), (Told{"Recv last", "Disconnect 12"}));
  EXPECT_EQ(wait(outer_, kMany), Told{"Disconnect 12"});
}

/// One that always has something to report keeps nobody else from being heard.
TEST_F(Waits, HearEverybody) {
  const auto wait_for = [&](uint64_t on, const std::string& wanted, const std::function<void()>& between) {
    const Deadline deadline = Deadline::after(std::chrono::seconds(5));
    while (wait(on, 0).front() != wanted && !deadline.passed()) between();
    EXPECT_FALSE(deadline.passed()) << wanted;
  };
  start_send();
  ASSERT_EQ(send(pair_.server, "x"), 0u);
  wait_for(pair_.client, "Recv x", [&] { start_send(); });

  pair_.server.reset();
  wait_for(outer_, "Disconnect 12", [] {});
  const Handle listener = make_listener(context_, "tcp://127.0.0.1");
  const Pair other(context_);
  ASSERT_EQ(zelkAssociateF(ZELK_HERE, outer_, listener, 0), 0u);
  ASSERT_EQ(zelkAssociateF(ZELK_HERE, inner_, other.client, 0), 0u);
  ASSERT_EQ(send(other.server, "y"), 0u);
  wait_for(outer_, "Recv y", [] {});
  auto client = Socket::open(SOCK_STREAM);
  client.connect(place_of(listener));
  wait_for(outer_, "Accept", [] {});
  EXPECT_EQ(zelkPostF(ZELK_HERE, outer_, 0), 0u);
  wait_for(outer_, "zelkretPosted", [] {});
}

/// Who always has something would hold up a crowd, if each of it had to wait for a look at the network.
TEST_F(Waits, TakeACrowdOfClientsByTurnsWithOthers) {
  constexpr int kClients = 50;
  const Handle listener = make_listener(context_, "tcp://127.0.0.1");
  std::vector<Socket> clients(kClients);
  for (Socket& client : clients) {
    client = Socket::open(SOCK_STREAM);
    client.connect(place_of(listener));
  }
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, outer_, listener, 0), 0u);
  while (wait(outer_, ZELK_WAIT_ACCEPTS | ZELK_WAIT_PEEK, 1, 10) != Told{"Accept"}) continue;
  pair_.server.reset();  // the loss is told again and again
  while (wait(inner_, ZELK_WAIT_SENDS) == Told{"zelkretTimeout"}) continue;
  int accepted = 0;
  for (int i = 0; i < 3 * kClients; ++i) accepted += wait(outer_, 0, 1) == Told{"Accept"};
  EXPECT_EQ(accepted, kClients);
}

/// What nobody asks for costs a wait nothing, however many have it.
TEST_F(Waits, PassOverWhatIsNotAskedFor) {
  const auto cost = [&] {
    clock_t least = CLOCKS_PER_SEC;
    for (int i = 0; i < 20; ++i) {
      const clock_t start = std::clock();
      for (int j = 0; j < 50; ++j) wait(outer_, ZELK_WAIT_RECEIVES);
      least = std::min(least, std::clock() - start);
    }
    return least;
  };
  const Pair first(context_, "tcp://127.0.0.1", ZELK_SHARED);
  const Handle share = make_address(context_, text_of(first.client, "shareName"));
  std::vector<Handle> others;
  for (int i = 0; i < 5000; ++i) {
    others.push_back(make_endpoint(context_, nullptr, ZELK_SHARED));
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, others.back(), share, 0), 0u);
    ASSERT_EQ(zelkAssociateF(ZELK_HERE, inner_, others.back(), 0), 0u);
  }
  const clock_t before = cost();
  for (const Handle& other : others) ASSERT_EQ(zelkSendF(ZELK_HERE, other, 0, "x", 1, nullptr, 0), 0u);
  while (wait(others.back(), ZELK_WAIT_SENDS | ZELK_WAIT_PEEK, 1, 10).front() != "Send") continue;
  EXPECT_LT(cost(), 3 * before + CLOCKS_PER_SEC / 1000);
}

TEST_F(Waits, SayWhatIsWrongWithThem) {
  zelkreqinfo record;
  uint32_t count;
  const uint32_t bad = zelkretInvalidObject, failed = zelkretFail;
  EXPECT_EQ(zelkWaitF(ZELK_HERE, context_, &record, 1, &count, 0, 0), bad);
  EXPECT_EQ(zelkWaitF(ZELK_HERE, outer_, nullptr, 1, &count, 0, 0), failed);
  EXPECT_EQ(zelkWaitF(ZELK_HERE, outer_, &record, 0, &count, 0, 0), failed);
  EXPECT_EQ(zelkWaitF(ZELK_HERE, outer_, &record, 1, nullptr, 0, 0), failed);
  // The library's own context is no place to wait.
  uint64_t first = 0;
  ASSERT_EQ(zelkContextF(ZELK_HERE, &first, ZELK_CONTEXT_FIRST), 0u);
  const Handle endpoint = make_endpoint(first);
  EXPECT_EQ(zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 0, 0), failed);
}

TEST_F(Waits, ContainersHoldEachMemberOnceAndNotThemselves) {
  const uint32_t contained = zelkretAlreadyContained, failed = zelkretFail, bad = zelkretInvalidObject;
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, outer_, pair_.client, 0), contained);
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, outer_, outer_, 0), failed);
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, inner_, outer_, 0), failed);
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, outer_, context_, 0), bad);
  const Handle other = make_context(), foreign = make_endpoint(other);
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, outer_, foreign, 0), failed);
  EXPECT_EQ(zelkDissociateF(ZELK_HERE, foreign, 0), failed);
  EXPECT_EQ(zelkDissociateF(ZELK_HERE, pair_.client, 0), 0u);
  EXPECT_EQ(zelkAssociateF(ZELK_HERE, outer_, pair_.client, 0), 0u);

  // Members outlive their container, unless the caller wants otherwise.
  EXPECT_EQ(zelkDestroyF(ZELK_HERE, outer_, ZELK_DESTROY_MEMBERS), 0u);
  EXPECT_EQ(zelkDisconnectF(ZELK_HERE, pair_.client, 0), bad);
}

}  // namespace
}  // namespace qvx::zelk

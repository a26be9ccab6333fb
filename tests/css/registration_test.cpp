/*
 * Exercises Registration, a client's membership in a group or a lock, with ScriptedPeer in place
 * of a daemon. A test makes a registration, which connects at once, joins with message type 6, and
 * then looks at the recorded type 7 messages to see that the daemon hears of the leaving as often
 * as it has let somebody in. The leaving can come from leave(), from the destructor or from the
 * end of the context that holds the registration. The last test repeats joining and terminating
 * while memory runs out.
 */
#include "css/core/registration.h"

#include <gtest/gtest.h>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"
#include "support/short_of_memory.h"
#include "support/waiter.h"

namespace qvx::css {
namespace {

using Kind = Registration::Kind;

class RegistrationTest : public testing::Test {
 protected:
  std::shared_ptr<Registration> make(Kind kind = Kind::group) {
    return std::make_shared<Registration>(look_up<Context>(context_), kind, "name");
  }

  // Declared before the context, so that it is there when the context connects and goes only after
  // the context has ended.
  ScriptedPeer daemon_;
  TestContext context_;
};

TEST_F(RegistrationTest, JoinsAndLeavesOnceOnItsOwnConnection) {
  {
    const auto group = make();
    group->join(Registration::kLocal, std::string(600, 'p'), std::string(600, 'q'));
    EXPECT_EQ(group->member, 4u);
    EXPECT_EQ(group->at_join.incarnation, 5u);
    EXPECT_EQ(group->at_join.members, 2u);
    EXPECT_EQ(group->at_join.master, 3u);
    EXPECT_EQ(group->leave(1), 0u);
  }
  // The two data blocks follow a fixed part of 348 bytes: the second begins at 348 + 600 = 948,
  // and the message ends at 948 + 600 = 1548.
  Bytes join = Bytes::request(6, 1548).u32(56, 2).u32(60, 0x10000).u32(64, 0xffffffff).text(68, "name");
  join.u16(324, 600).u16(326, 600).u32(328, 1);
  join.text(348, std::string(600, 'p')).text(948, std::string(600, 'q'));
  EXPECT_EQ(daemon_.sent(6), (std::vector<std::string>{join}));
  // The 4 is the member number from the scripted answer, and the lowest bit at offset 64 comes
  // from leave(1). The registration has been destroyed by now, so a single entry also shows that
  // the destructor doesn't leave a second time.
  const Bytes exit = Bytes::request(7, 80).u32(56, 2).u32(60, 4).u32(64, 0x10001).u16(68, 80).u16(70, 2);
  EXPECT_EQ(daemon_.sent(7), (std::vector<std::string>{exit}));
}

TEST_F(RegistrationTest, LeavesWhenItIsDestroyed) {
  make(Kind::lock)->join(Registration::kExclusive);
  EXPECT_EQ(daemon_.sent(7).size(), 1u);
  daemon_.answer(6, Bytes::reply(6, 540, -10));  // refused: there is nothing to leave
  EXPECT_EQ(make(Kind::lock)->join(Registration::kExclusive).status(), -10);
  daemon_.answer(6, Bytes::reply(6, 60));  // let in, but with half an answer
  // The reply stops after 60 of 540 bytes, but its status already says that the join succeeded.
  // The exit is therefore due although join() throws, which makes two exits after three attempts.
  EXPECT_THROW(make(Kind::lock)->join(Registration::kExclusive), WireError);
  EXPECT_EQ(daemon_.sent(7).size(), 2u);
}

TEST_F(RegistrationTest, TellsWhatTheDaemonThinksOfLeaving) {
  for (const auto& [status, code] : {std::pair(-8, CLSSRET_NOACCESS), {-1, CLSSRET_COMM}}) {
    daemon_.answer(7, Bytes::reply(7, 56, status));
    const auto group = make();
    group->join(0);
    EXPECT_EQ(group->leave(), uint32_t(code));
  }
}

TEST_F(RegistrationTest, IsNotMadeWithoutTheDaemon) {
  daemon_.set_running(false);
  EXPECT_EQ(code_of([&] { make(); }), uint32_t(CLSSRET_COMM));
}

TEST_F(RegistrationTest, EndsWithItsContext) {
  const auto context = look_up<Context>(context_);
  const auto group = make();
  group->join(0);
  context->add(context->registrations, group);
  // This waits without a deadline, so only the end of the context can release it.
  const Waiter waiter([&] {
    EXPECT_EQ(code_of([&] { group->connection().receive(1, Deadline::never()); }), uint32_t(CLSSRET_COMM));
  });
  context_.end();
  // The test still holds the registration, so this exit comes from ending the context and not from
  // the destructor.
  EXPECT_EQ(daemon_.sent(7).size(), 1u);
  EXPECT_THROW(context->add(context->registrations, group), Failure);
}

/// The process stays connected, so the daemon must hear of it once it listens again.
TEST_F(RegistrationTest, LeavesThoughAnotherRequestWaitsForASilentDaemon) {
  // This needs no resetting, since the peer's destructor restores the surroundings it found.
  surroundings.patience = 1;
  const TestContext other;
  const auto context = look_up<Context>(context_);
  const auto group = make();
  group->join(0);
  context->add(context->registrations, group);
  const Waiter waiter(
      [&] { EXPECT_EQ(code_of([&] { group->connection().call(Request(20)); }), uint32_t(CLSSRET_COMM)); });
  context_.end();
  Bytes exit = Bytes::request(7, 80).u16(50, 1).u32(56, 2).u32(60, 4).u32(64, 0x10000);
  EXPECT_EQ(daemon_.sent(7), (std::vector<std::string>{exit.u16(68, 80).u16(70, 2)}));
}

TEST_F(RegistrationTest, IsFoundByItsMakerNewestFirst) {
  const auto context = look_up<Context>(context_);
  // The group has the same name and is added last, so a search that ignored the kind would return
  // it instead of the newer lock.
  const auto older = make(Kind::lock), newer = make(Kind::lock), group = make();
  for (const auto& registration : {older, newer, group}) context->add(context->registrations, registration);
  const auto find = [&](const char* name) { return context->find_own(Kind::lock, name); };
  std::jthread([&] { EXPECT_EQ(find("name"), nullptr); }).join();
  EXPECT_EQ(find("other"), nullptr);
  EXPECT_EQ(find("name"), newer);
  context->remove(context->registrations, *newer);
  EXPECT_EQ(find("name"), older);
}

/// Whatever the daemon has let in is given back, or at least ten attempts to do so found no memory.
TEST(ShortOfMemory, LeavesNothingJoined) {
  run_short_of_memory([] {
    std::optional<EnoughMemory> enough(std::in_place);
    ScriptedPeer daemon;
    const uint16_t version[] = {2, 1};
    const clsssinitrec record = own_record();
    slosError error{};
    clsssctx* context = nullptr;
    enough.reset();
    if (worked(clsssinit(&error, &context, version, &record, CLSSS_CONNECT), CLSSRET_NOMEM)) {
      const auto join = [&] {
        const auto found = look_up<Context>(context);
        const auto lock = std::make_shared<Registration>(found, Kind::lock, "name");
        // The context knows the lock before it joins, so clsssterm() can find it even if join()
        // fails halfway.
        found->add(found->registrations, lock);
        lock->join(Registration::kExclusive);
      };
      worked(code_of(join), CLSSRET_NOMEM);
      EXPECT_EQ(clsssterm(&error, context), 0u);
    }
    enough.emplace();
    // Ten attempts have nine pauses between them, hence the 9.
    EXPECT_TRUE(daemon.sent(6).size() == daemon.sent(7).size() || daemon.slept().size() == 9);
  });
}

}  // namespace
}  // namespace qvx::css

/*
 * Tests shares, by which a context, a group member or a whole group takes part in another group
 * under a name and a member number. Requests of type 8 begin a share and type 9 ends it; the tests
 * compare these messages byte by byte or check their order against type 7, with which a group is
 * left. Much of the rest is about races: a share may be requested while its group or context ends
 * in another thread. Whoever wins, a share that the daemon may have let in must be ended, and
 * before its group is left.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <optional>
#include <thread>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/groups/group.h"
#include "css/scripted_peer.h"
#include "qvx/clssgs_data.h"
#include "qvx/clssgs_share.h"
#include "support/short_of_memory.h"
#include "support/waiter.h"

namespace qvx::css {
namespace {

constexpr uint32_t kBadArgument = CLSSRET_BADARG;

class ShareTest : public testing::Test {
 protected:
  ShareTest() {
    // The peer's first answers don't cover types 8 and 9, so without these two lines every share
    // would meet silence.
    daemon_.answer(8, Bytes::reply(8, 56));
    daemon_.answer(9, Bytes::reply(9, 56));
    join_group();
  }

  // Also called again by a test whose group has been left, to put a fresh one into group_.
  void join_group() {
    uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
    EXPECT_EQ(clssgsreg(nullptr, context_, &group_, "g", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
  }

  static std::string join(uint32_t kind, bool is_local) {
    // The name starts at 76 and takes three bytes with its closing zero, which gives 79, while the
    // length field at 70 counts only the two letters.
    Bytes bytes = Bytes::request(8, 79).u32(56, kind).u32(60, is_local).u32(64, 7).u16(68, 76);
    return bytes.u16(70, 2).u16(72, 76).text(76, "ab");
  }
  static std::string exit(uint32_t kind, bool is_local) {
    // Again the text ends the message: 80 + 3 = 83. The space for the name is there for kind 1
    // too, but stays zero, because that exit names no group.
    Bytes bytes = Bytes::request(9, 83).u32(60, 7).u32(64, is_local ? 0x10004 : 0x10000).u16(68, 80);
    bytes.u16(70, 2).u32(72, kind);
    return kind == 1 ? bytes : bytes.u16(76, 80).u16(78, 2).text(80, "ab");
  }
  void expect_exchanged(const std::string& join, const std::string& exit) {
    // Compares only the latest message of each type, so it has to follow directly on the share in
    // question.
    EXPECT_EQ(daemon_.sent(8).back(), join);
    EXPECT_EQ(daemon_.sent(9).back(), exit);
  }

  ScriptedPeer daemon_;
  TestContext context_;
  clssgsgrp* group_ = nullptr;
  clssgsshare* share_ = nullptr;
};

TEST_F(ShareTest, TakesPartInThreeWays) {
  const uint32_t local = CLSSGS_REG_LOCAL;
  EXPECT_EQ(clssgsshreg(nullptr, context_, &share_, "ab", 7, local), 0u);
  // The process, the group and this share have one link each.
  EXPECT_EQ(daemon_.links(), 3u);
  EXPECT_EQ(clssgsshdereg(nullptr, share_), 0u);
  expect_exchanged(join(1, true), exit(1, true));
  // Ending a share makes its handle invalid, so using it again is an error and not a second exit.
  EXPECT_EQ(clssgsshdereg(nullptr, share_), kBadArgument);

  EXPECT_EQ(clssgsXgrpSharedMbrReg(group_, &share_, "ab", 7, local), 0u);
  EXPECT_EQ(clssgsXgrpSharedMbrDeReg(share_, 0), 0u);
  expect_exchanged(join(2, true), exit(2, true));

  EXPECT_EQ(clssgsXgrpSharedGrpReg(group_, "ab", 7, local), 0u);
  EXPECT_EQ(clssgsXgrpSharedGrpDeReg(group_, "ab", 7, 0), 0u);
  // The share was begun as local, but its exit doesn't say so: this call finds the share by name
  // and number, and its flags are 0.
  expect_exchanged(join(3, true), exit(3, false));
  // Still three links ever made, so shares of a group use a link that exists.
  EXPECT_EQ(daemon_.links(), 3u);
}

TEST_F(ShareTest, EndsBeforeItsGroupAndItsContext) {
  for (int i = 0; i < 2; ++i) EXPECT_EQ(clssgsXgrpSharedMbrReg(group_, &share_, "ab", 7, 0), 0u);
  EXPECT_EQ(clssgsdereg(nullptr, group_), 0u);
  const std::vector<uint16_t> types = daemon_.types();
  // Both shares end first, then the group.
  EXPECT_EQ(std::vector(types.end() - 3, types.end()), (std::vector<uint16_t>{9, 9, 7}));
  EXPECT_EQ(clssgsXgrpSharedMbrDeReg(share_, 0), kBadArgument);
  EXPECT_EQ(clssgsshreg(nullptr, context_, &share_, "ab", 7, 0), 0u);
  context_.end();
  // Two exits came with the group, and the third comes from the context's end, for the share made
  // directly on it.
  EXPECT_EQ(daemon_.sent(9).size(), 3u);
}

TEST_F(ShareTest, IsNotHandedOutWhenItsContextHasEnded) {
  const TestContext other;  // keeps the connection
  std::optional<Waiter> ending;
  daemon_.answer(8, [&](const auto&) {
    // The context begins to end while the request is still being answered. The peer runs answers
    // without its lock, so the other thread can send meanwhile.
    ending.emplace([&] { context_.end(); });
    return std::vector<std::string>{Bytes::reply(8, 56)};
  });
  EXPECT_EQ(clssgsshreg(nullptr, context_, &share_, "ab", 7, 0), kBadArgument);
  EXPECT_EQ(share_, nullptr);
  ending.reset();
  // The caller never got a handle, so the library itself must end the share that the daemon has
  // let in.
  EXPECT_EQ(daemon_.sent(9).size(), 1u);
}

TEST_F(ShareTest, UnderstandsTheDaemon) {
  const std::pair<int32_t, uint32_t> joins[] = {{-16, CLSSRET_SHUTDOWN},
                                                {-15, CLSSRET_RANGE},
                                                {-11, CLSSRET_NOMEM},
                                                {-7, CLSSRET_NOTFOUND},
                                                {-1, CLSSRET_FAILURE}};
  for (const auto& [status, code] : joins) {
    daemon_.answer(8, Bytes::reply(8, 56, status));
    EXPECT_EQ(clssgsXgrpSharedMbrReg(group_, &share_, "ab", 7, 0), code);
    EXPECT_EQ(share_, nullptr);
  }
  daemon_.answer(8, Bytes::reply(8, 56));
  // The same status can mean different things: -1 is CLSSRET_FAILURE when a share begins but
  // CLSSRET_COMM when it ends.
  for (const auto& [status, code] : {std::pair(-8, CLSSRET_REFUSED), {-1, CLSSRET_COMM}}) {
    EXPECT_EQ(clssgsshreg(nullptr, context_, &share_, "ab", 7, 0), 0u);
    daemon_.answer(9, Bytes::reply(9, 56, status));
    EXPECT_EQ(clssgsshdereg(nullptr, share_), uint32_t(code));
  }
  EXPECT_EQ(daemon_.sent(9).size(), 2u);  // who was not let in has nothing to leave
}

TEST_F(ShareTest, ChecksWhatItIsGiven) {
  // The limits differ by call: a member's share takes names of up to 255 characters, a group's
  // share up to 256.
  const std::string longest(255, 'n'), longer(256, 'n'), too_long(257, 'n');
  const auto share_member = [&](const std::string& name, uint32_t member, uint32_t flags) {
    return clssgsXgrpSharedMbrReg(group_, &share_, name.c_str(), member, flags);
  };
  EXPECT_EQ(share_member(longest, 511, 0), 0u);
  EXPECT_EQ(share_member(longer, 7, 0), uint32_t(CLSSRET_NAMELEN));
  EXPECT_EQ(share_member("ab", 512, 0), uint32_t(CLSSRET_RANGE));
  EXPECT_EQ(share_member("ab", 7, 1), kBadArgument);
  // Member 512 is out of range for a member's share, but a share made on the context accepts it.
  EXPECT_EQ(clssgsshreg(nullptr, context_, &share_, "ab", 512, 0), 0u);
  EXPECT_EQ(clssgsXgrpSharedGrpReg(group_, longer.c_str(), 7, 0), 0u);
  EXPECT_EQ(clssgsXgrpSharedGrpReg(group_, too_long.c_str(), 7, 0), uint32_t(CLSSRET_NAMELEN));
  EXPECT_EQ(clssgsXgrpSharedGrpDeReg(group_, "ab", 7, CLSSGS_REG_LOCAL), kBadArgument);
  clssgsgrp* nodes = nullptr;
  EXPECT_EQ(clssgsregnodegrp(context_, &nodes), 0u);
  // The group of nodes can't be shared, even with arguments that suit an ordinary group.
  EXPECT_EQ(clssgsXgrpSharedGrpReg(nodes, "ab", 7, 0), kBadArgument);
}

/// The daemon lets the share in when the group is already being left. It must hear that the share ends, too.
TEST_F(ShareTest, IsNotMadeWhenItsGroupEndsMeanwhile) {
  std::optional<Waiter> ending;
  daemon_.answer(8, [&](const auto&) {
    ending.emplace([&] { EXPECT_EQ(clssgsdereg(nullptr, group_), 0u); });
    return std::vector<std::string>{Bytes::reply(8, 56)};
  });
  for (int round = 0; round < 200 && !HasFailure(); ++round) {  // the two threads may take any order
    EXPECT_EQ(clssgsXgrpSharedMbrReg(group_, &share_, "ab", 7, 0), kBadArgument);
    EXPECT_EQ(share_, nullptr);
    // Lets the other thread finish first, so that the exit of the group is in the list when it is
    // read.
    ending.reset();
    const std::vector<uint16_t> types = daemon_.types();
    EXPECT_EQ(std::vector(types.end() - 3, types.end()), (std::vector<uint16_t>{8, 9, 7}));
    // The old group is gone, so the next round needs another.
    join_group();
  }
}

/// The process stays connected, so the daemon must hear of it once it listens again.
TEST_F(ShareTest, EndsWithItsContextThoughTheDaemonIsSilent) {
  struct Case {
    uint32_t kind;
    bool lets_in;
    std::function<uint32_t(clsssctx*, clssgsgrp*)> wait;
  };
  // In the first case the share exists and a later request hangs; in the others the request for
  // the share hangs itself. The first must stay first, because the silence set for type 8 lasts
  // through the cases after it.
  const Case cases[] = {
      {2, true,
       [&](clsssctx*, clssgsgrp* group) {
         uint64_t length = 0;
         EXPECT_EQ(clssgsXgrpSharedMbrReg(group, &share_, "ab", 7, 0), 0u);
         return clssgspridata(nullptr, group, 0, nullptr, 0, &length);
       }},
      {2, false, [&](auto, auto* group) { return clssgsXgrpSharedMbrReg(group, &share_, "ab", 7, 0); }},
      {1, false, [&](auto* context, auto) { return clssgsshreg(nullptr, context, &share_, "ab", 7, 0); }}};
  surroundings.patience = 1;
  size_t ended = 0;
  for (const Case& expected : cases) {
    if (!expected.lets_in) daemon_.answer(8, [](const auto&) { return std::vector<std::string>(); });
    TestContext context;
    // The other thread gets a copy of the pointer, since end() clears the one in the TestContext
    // while that thread may still read it.
    clsssctx* const handle = context;
    clssgsgrp* group = nullptr;
    uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
    ASSERT_EQ(clssgsreg(nullptr, handle, &group, "g", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
    {
      const Waiter waiter([&] { EXPECT_EQ(expected.wait(handle, group), uint32_t(CLSSRET_COMM)); });
      context.end();
    }
    // Each case adds exactly one exit, even where no reply to the join ever came: the daemon may
    // have let the share in.
    ASSERT_EQ(daemon_.sent(9).size(), ++ended);
    EXPECT_EQ(daemon_.sent(9).back(), exit(expected.kind, false));
  }
}

/// Neither may leave the group before the daemon has heard of the share's end.
TEST_F(ShareTest, EndsBeforeItsGroupWhenTwoThreadsLeaveThat) {
  surroundings.patience = 20;
  daemon_.answer(8, [](const auto&) { return std::vector<std::string>(); });
  for (int round = 0; round < 10 && !HasFailure(); ++round) {  // the two threads may take any order
    // Messages of earlier rounds stay in the list, so the search below starts after them.
    const size_t before = daemon_.types().size();
    {
      TestContext context;
      clssgsgrp* group = nullptr;
      uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
      ASSERT_EQ(clssgsreg(nullptr, context, &group, "g", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
      // Both waiters are declared after the context and so are gone before it is destroyed.
      const Waiter sharing(
          [&] { EXPECT_EQ(clssgsXgrpSharedMbrReg(group, &share_, "ab", 7, 0), uint32_t(CLSSRET_COMM)); });
      const Waiter ending([&] { context.end(); });
      // The result isn't checked, because the context's end may have taken the group away already.
      clssgsdereg(nullptr, group);
    }
    const std::vector<uint16_t> types = daemon_.types();
    const auto first = [&](uint16_t type) { return std::find(types.begin() + before, types.end(), type); };
    // If no share exit was sent, first(9) is the end of the list and the comparison fails, so this
    // also proves that there was one.
    EXPECT_LT(first(9), first(7));
  }
}

/// The group may be given up while another thread shares it.
TEST_F(ShareTest, GoesWithItsContextWhateverItsGroupDoes) {
  std::vector<std::weak_ptr<Group>> groups;
  for (int round = 0; round < 1000; ++round) {
    const TestContext context;
    clssgsgrp* group = nullptr;
    uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
    ASSERT_EQ(clssgsreg(nullptr, context, &group, "g", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
    // Weak pointers don't keep the groups alive, so at the end they show whether anything else
    // still does.
    groups.push_back(look_up<Group>(group));
    std::atomic<bool> is_ready = false;
    const std::jthread sharing([&] {
      clssgsshare* share = nullptr;
      // Lets the main thread go on only when this one runs, so that the two calls are likely to
      // overlap. The outcome of sharing is left open, as either may come first.
      is_ready = true;
      clssgsXgrpSharedMbrReg(group, &share, "ab", 7, 0);
    });
    while (!is_ready) std::this_thread::yield();
    EXPECT_EQ(clssgsdereg(nullptr, group), 0u);
  }
  EXPECT_TRUE(std::ranges::all_of(groups, &std::weak_ptr<Group>::expired));
}

TEST(ShortOfMemory, LeavesNoShares) {
  run_short_of_memory([] {
    // Memory is plentiful while the group is set up, then short for the two requests alone, and
    // plentiful again for the checks.
    std::optional<EnoughMemory> enough(std::in_place);
    ScriptedPeer daemon;
    daemon.answer(8, Bytes::reply(8, 56));
    daemon.answer(9, Bytes::reply(9, 56));
    TestContext context;
    clssgsgrp* group = nullptr;
    uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
    EXPECT_EQ(clssgsreg(nullptr, context, &group, "g", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
    const std::weak_ptr<Context> watched = look_up<Context>(context);
    clssgsshare* share = nullptr;
    enough.reset();
    worked(clssgsXgrpSharedMbrReg(group, &share, "ab", 7, 0), CLSSRET_NOMEM);
    worked(clssgsshreg(nullptr, context, &share, "ab", 7, 0), CLSSRET_NOMEM);
    enough.emplace();
    context.end();
    // A share left half made would still hold on to its context and show here.
    EXPECT_TRUE(watched.expired());
    // Nine pauses mean that ten attempts to end a share have failed. Two shares are made here and
    // both may get that far, so there can be more than nine.
    EXPECT_TRUE(daemon.sent(8).size() == daemon.sent(9).size() || daemon.slept().size() >= 9);
  });
}

}  // namespace
}  // namespace qvx::css

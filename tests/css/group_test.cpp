#include <gmock/gmock.h>

#include <functional>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"
#include "qvx/clssgs_data.h"
#include "qvx/clsss_config.h"
#include "support/waiter.h"

using testing::ElementsAre;

namespace qvx::css {
namespace {

constexpr uint32_t kAny = CLSSGS_ANY_MEMBER;

/// What a daemon says in its own time on a group's connection; the map has one byte.
std::string event(uint32_t type, uint32_t incarnation, uint32_t members, uint32_t master, char map) {
  return Bytes::reply(1, 144)
      .u32(56, type)
      .u32(68, incarnation)
      .u32(72, members)
      .u32(76, master)
      .text(80, std::string_view(&map, 1));
}

class GroupTest : public testing::Test {
 protected:
  clssgsgrp* join(const char* name, uint32_t flags = 0, uint32_t size = 8) {
    clssgsgrp* group = nullptr;
    uint32_t member = kAny;
    EXPECT_EQ(clssgsreg(nullptr, context_, &group, name, &member, "private", 7, "pub", 3, &size, flags), 0u);
    EXPECT_EQ(member, 4u);
    return group;
  }

  /// The next change as "event: incarnation members master map".
  std::string next(clssgsgrp* group, uint32_t limit = 0, uint32_t expected = CLSSRET_SUCCESS) {
    uint32_t event = 77;
    uint8_t buffer[64] = {}, *map = buffer;
    clssgsstatus status;
    EXPECT_EQ(clssgsgrpstat(nullptr, &event, group, &map, limit, nullptr, nullptr, 0, &status), expected);
    return std::to_string(event) + ": " + std::to_string(status.incarnation) + " " +
           std::to_string(status.members) + " " + std::to_string(status.master) + " " +
           std::to_string(buffer[0]);
  }
  std::string state(clssgsgrp* group, uint32_t type) {
    uint8_t buffer[64] = {}, *map = buffer;
    uint32_t count = 77;
    EXPECT_EQ(clssgsmbrstate(group, type, &map, &count), 0u);
    return std::to_string(buffer[0]) + " " + std::to_string(count);
  }

  ScriptedPeer daemon_;
  const TestContext context_{CLSSS_CONNECT | CLSSS_THREADED};
};

TEST_F(GroupTest, LeavesWithANumberThatNoMapCanHold) {
  daemon_.answer(6, Bytes::reply(6, 540).u32(56, 2).u32(60, 512));
  clssgsgrp* group = nullptr;
  uint32_t member = kAny, size = 0;
  EXPECT_EQ(clssgsreg(nullptr, context_, &group, "a", &member, nullptr, 0, nullptr, 0, &size, 0),
            uint32_t(CLSSRET_COMM));
  EXPECT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), uint32_t(CLSSRET_COMM));
  EXPECT_EQ(daemon_.sent(7).size(), 2u);
}

TEST_F(GroupTest, JoinsAndLeaves) {
  clssgsgrp* const group = join("team", 0x08000000 | 0x100 | 0x20);
  const std::string join_request = Bytes::request(6, 358)
                                       .u32(56, 2)
                                       .u32(60, 0x04010100)
                                       .u32(64, kAny)
                                       .text(68, "team")
                                       .u16(324, 7)
                                       .u16(326, 3)
                                       .u32(328, 1)
                                       .text(348, "privatepub");
  EXPECT_EQ(daemon_.sent(6).back(), join_request);
  EXPECT_EQ(clssgsderegx(nullptr, group, 5), 0u);
  EXPECT_EQ(daemon_.sent(7).back(),
            std::string(Bytes::request(7, 80).u32(56, 2).u32(60, 4).u32(64, 0x10001).u16(68, 80).u16(70, 2)));
  EXPECT_EQ(clssgsdereg(nullptr, group), CLSSRET_BADARG);
  EXPECT_EQ(clssgsdereg(nullptr, nullptr), 0u);
}

TEST_F(GroupTest, ChecksWhatItIsAskedFor) {
  const std::string long_name(256, 'n'), data(601, 'd');
  const struct {
    const char* what;
    std::string name;
    uint32_t member, private_size, public_size, size, flags, code, size_after;
  } kRows[] = {{"name", long_name, kAny, 0, 0, 0, 0, CLSSRET_NAMELEN, 0},
               {"private data", "g", kAny, 601, 0, 0, 0, CLSSRET_BADARG, 0},
               {"public data", "g", kAny, 0, 601, 0, 0, CLSSRET_BADARG, 0},
               {"size", "g", kAny, 0, 0, 513, 0, CLSSRET_LIMIT, 512},
               {"member", "g", 9, 0, 0, 8, 0, CLSSRET_RANGE, 8},
               {"member of any size", "g", 513, 0, 0, 0, 0, CLSSRET_RANGE, 512},
               {"vendor's group", "g", kAny, 0, 0, 0, CLSSGS_REG_VENDOR, CLSSRET_FAILURE, 0},
               {"silent and killable", "g", kAny, 0, 0, 0, CLSSGS_REG_SILENT | CLSSGS_REG_KILLABLE,
                CLSSRET_BADARG, 0}};
  for (const auto& row : kRows) {
    SCOPED_TRACE(row.what);
    clssgsgrp* group = nullptr;
    uint32_t member = row.member, size = row.size;
    EXPECT_EQ(clssgsreg(nullptr, context_, &group, row.name.c_str(), &member, data.data(), row.private_size,
                        data.data(), row.public_size, &size, row.flags),
              row.code);
    EXPECT_EQ(group, nullptr);
    EXPECT_EQ(size, row.size_after);
  }
  EXPECT_TRUE(daemon_.sent(6).empty());
  EXPECT_EQ(daemon_.links(), 1u);
}

TEST_F(GroupTest, FollowsItsMembers) {
  clssgsgrp* const group = join("team");
  EXPECT_EQ(next(group), "0: 5 2 3 0");
  daemon_.say(1, event(4, 6, 0, 0, 0b1010));
  daemon_.say(1, event(5, 7, 0, 0, 0b1100));
  daemon_.say(1, event(1, 8, 2, 1, 0b0110));
  daemon_.say(1, event(19, 9, 9, 2, 0));
  EXPECT_EQ(next(group), "4: 6 0 0 10");
  EXPECT_EQ(next(group), "5: 7 0 0 12");
  EXPECT_EQ(next(group, kAny), "1: 8 2 1 6");
  EXPECT_EQ(next(group), "19: 9 9 2 0");
  EXPECT_EQ(next(group), "0: 8 2 2 6");
  EXPECT_EQ(state(group, 1), "6 2");
  EXPECT_EQ(state(group, 2), "2 1");  // members that are gone are gone there too
  EXPECT_EQ(state(group, 3), "4 1");
  EXPECT_EQ(state(group, 7), "6 0");
  uint32_t master = 0;
  EXPECT_EQ(clssgsmaster(nullptr, group, &master), 0u);
  EXPECT_EQ(master, 2u);
  daemon_.say(1, event(1, 8, 2, 1, 1).substr(0, 80));  // without its map
  next(group, 0, CLSSRET_8);
  daemon_.say(1, Bytes::reply(1, 144, -16));
  next(group, 0, CLSSRET_SHUTDOWN);
}

TEST_F(GroupTest, KeepsItsMembersWhenDataChanges) {
  clssgsgrp* const group = join("team");
  daemon_.say(1, event(1, 8, 2, 1, 0b0110));
  next(group);
  daemon_.say(1, event(CLSSGS_DATA_CHANGED, 0xf, 70, 80, 9));  // flags, values and a length
  EXPECT_EQ(next(group), "14: 8 2 1 6");
}

TEST_F(GroupTest, APostEndsAWait) {
  clssgsgrp* const group = join("team");
  {
    const Waiter waiter([&] { EXPECT_EQ(next(group, kAny), "0: 5 2 3 0"); });
    EXPECT_EQ(clssgspost(group), 0u);
  }
  // Others use the connection while somebody waits there.
  daemon_.answer(14, Bytes::reply(14, 60).u32(56, 99));
  {
    const Waiter waiter([&] { EXPECT_EQ(next(group, kAny), "18: 0 0 0 0"); });
    uint32_t id = 0;
    EXPECT_EQ(clssgsumemid(nullptr, group, 1, &id), 0u);
    EXPECT_EQ(id, 99u);
    daemon_.say(1, event(18, 0, 0, 0, 0));
  }
}

TEST_F(GroupTest, LetsItsCallerWaitBetweenTwoLooks) {
  clssgsgrp* const group = join("team");
  static std::function<void(uint32_t)> slept;
  const auto sleep = [](void*, uint32_t milliseconds) { slept(milliseconds); };
  for (const auto& [interval, time] :
       {std::pair(0u, 100u), std::pair(5u, 50u), std::pair(429'496'730u, 0xffffffffu)}) {
    slept = [&, expected = time](uint32_t milliseconds) {
      EXPECT_EQ(milliseconds, expected);
      daemon_.say(1, event(2, 0, 0, 0, 0));
    };
    uint32_t found = 0;
    clssgsstatus status;
    const uint32_t limit = interval == 0 ? 1'000'000 : CLSSGS_NO_LIMIT;
    EXPECT_EQ(clssgsgrpstat(nullptr, &found, group, nullptr, limit, sleep, nullptr, interval, &status), 0u);
    EXPECT_EQ(found, 2u);
  }
}

TEST_F(GroupTest, KillsOnceAtATime) {
  clssgsgrp* const group = join("team", CLSSGS_REG_KILLABLE);
  uint8_t members[] = {5}, *map = members;
  daemon_.answer(26, Bytes::reply(26, 56, -7));
  EXPECT_EQ(clssgsmbrkill(group, &map, 4, 0x3000), CLSSRET_NOTFOUND);
  EXPECT_EQ(daemon_.sent(26).back(), std::string(Bytes::request(26, 144)
                                                     .u16(56, 144)
                                                     .u32(60, 4)
                                                     .u32(64, 3)
                                                     .u32(68, 5)
                                                     .u16(72, 1)
                                                     .u16(74, 78)
                                                     .u16(76, 64)
                                                     .text(78, "\x05")));
  daemon_.answer(26, Bytes::reply(26, 56));
  EXPECT_EQ(clssgsmbrkill(group, &map, 4, 0), 0u);
  EXPECT_EQ(clssgsmbrkill(group, &map, 4, 0), CLSSRET_BUSY);
  daemon_.say(1, event(CLSSGS_KILL_DONE, 5, 2, 3, 0));
  next(group);
  EXPECT_EQ(clssgsmbrkill(group, &map, 4, 0), 0u);
  EXPECT_EQ(clssgsmbrkill(join("others"), &map, 4, 0), CLSSRET_NOACCESS);
}

TEST_F(GroupTest, StaleAnswersToUnlockingAreDropped) {
  clssgsgrp* const group = join("team");
  const auto request = [](uint32_t member, uint32_t extra, uint32_t waits) {
    return std::string(Bytes::request(42, 84)
                           .u16(56, 84)
                           .u16(58, 1)
                           .u32(60, 2)
                           .u32(64, waits)
                           .u16(68, 76)
                           .u16(70, 8)
                           .u32(72, extra)
                           .u32(76, member)
                           .u32(80, 9));
  };
  EXPECT_EQ(clssgsGroupLock(group, 9, 0), 0u);
  daemon_.answer(42, Bytes::reply(42, 56));
  EXPECT_EQ(clssgsGroupUnlock(group, 9, CLSSGS_WAIT), 0u);
  EXPECT_EQ(clssgsGroupUnlock(group, 9, 0), 0u);
  EXPECT_THAT(daemon_.sent(42),
              ElementsAre(request(4, 0xffffffff, 3), request(0xffffffff, 1, 2), request(0xffffffff, 2, 3)));
  for (const uint32_t number : {1u, 2u, 0xffffffffu}) daemon_.say(1, event(20, number, 0, 0, 0));
  EXPECT_EQ(next(group, kAny), "20: 2 0 0 0");
  EXPECT_EQ(next(group), "20: 4294967295 0 0 0");
}

/// Calls that read or write data: what is sent, and what comes of an answer.
TEST_F(GroupTest, ReadsAndWritesData) {
  clssgsgrp* const group = join("team");
  char buffer[8];
  uint64_t length = 0;
  const auto data = [](uint16_t type, int32_t status = 0) {
    return Bytes::reply(type, 104, status).u16(56, 100).u32(64, 4).text(100, "data");
  };
  const struct {
    const char* what;
    std::function<uint32_t()> call;
    Bytes request, reply;
    uint32_t code = CLSSRET_SUCCESS;
  } kRows[] = {
      {"member's public data",
       [&] { return clssgspubdata(nullptr, context_, "team", 3, buffer, 8, &length, 4); },
       Bytes::request(11, 81).u32(56, 2).u16(60, 3).u16(62, 76).u32(68, 3).u16(72, 76).u16(74, 4).text(
           76, "team"),
       data(11)},
      {"member's private data", [&] { return clssgspridata(nullptr, group, 3, buffer, 3, &length); },
       Bytes::request(10, 72).u32(56, 1).u16(62, 72).u32(64, 5).u32(68, 3), data(10), CLSSRET_TOOSMALL},
      {"group's public data", [&] { return clssgsgrppubdata(context_, "team", buffer, 8, &length, 0); },
       Bytes::request(21, 81).u32(56, 4).u16(60, 1).u16(62, 76).u16(72, 76).u16(74, 4).text(76, "team"),
       data(21, -6), CLSSRET_NOGROUP},
      {"group's private data", [&] { return clssgsgrppridata(group, buffer, 4, &length, 0); },
       Bytes::request(21, 72).u32(56, 3).u16(62, 72), data(21)},
      {"own data", [&] { return clssgsupdatepublic(group, "new", 3, 0); },
       Bytes::request(20, 83).u32(56, 2).u16(64, 3).u16(66, 80).text(80, "new"), Bytes::reply(20, 56, -3),
       CLSSRET_NOTSUPPORTED},
      {"no data", [&] { return clssgsupdateprivate(group, nullptr, 0, 0); },
       Bytes::request(20, 80).u32(56, 1).u16(66, 80), Bytes::reply(20, 56)},
      {"new data of the group", [&] { return clssgsupdategrppublic(group, "new", 3, 0); },
       Bytes::request(42, 87)
           .u16(56, 87)
           .u16(58, 1)
           .u32(60, 4)
           .u32(64, 2)
           .u16(68, 76)
           .u16(70, 11)
           .u16(76, 3)
           .text(78, "new"),
       Bytes::reply(42, 56)},
      {"master", [&] { return clssgsGroupSetMaster(group, 6, 0); },
       Bytes::request(42, 84).u16(56, 84).u16(58, 1).u32(60, 1).u32(64, 2).u16(68, 76).u16(70, 8).u32(76, 6),
       Bytes::reply(42, 56, -7), CLSSRET_NOTFOUND}};
  for (const auto& row : kRows) {
    SCOPED_TRACE(row.what);
    const std::string request = row.request;
    const uint16_t type = uint16_t(uint8_t(request[4]));
    daemon_.answer(type, row.reply);
    length = 0;
    EXPECT_EQ(row.call(), row.code);
    EXPECT_EQ(daemon_.sent(type).back(), request);
    EXPECT_EQ(length, type == 10 || type == 11 || row.what == std::string("group's private data") ? 4u : 0u);
  }
  EXPECT_EQ(std::string(buffer, 4), "data");
  length = 7;
  EXPECT_EQ(clssgspridata(nullptr, nullptr, 3, buffer, 8, &length), CLSSRET_BADARG);
  EXPECT_EQ(length, 0u);
  const std::string long_data(65'530, 'd');
  EXPECT_EQ(clssgsupdatepublic(group, long_data.data(), 601, 0), CLSSRET_BADARG);
  EXPECT_EQ(clssgsupdategrpprivate(group, long_data.data(), 65'530, 0), CLSSRET_BADARG);
  EXPECT_EQ(clssgsgrppubdata(context_, "team", buffer, 8, &length, 2), CLSSRET_BADARG);
}

/// Who asks for the size first, and then for the data until all of it fits, comes to an end.
TEST_F(GroupTest, NeedsNoBufferForDataThatIsEmpty) {
  clssgsgrp* const group = join("team");
  for (const uint16_t type : {10, 11, 21}) daemon_.answer(type, Bytes::reply(type, 100).u16(56, 100));
  uint64_t length = 7;
  EXPECT_EQ(clssgspubdata(nullptr, context_, "team", 3, nullptr, 0, &length, 0), 0u);
  EXPECT_EQ(clssgspridata(nullptr, group, 3, nullptr, 0, &length), 0u);
  EXPECT_EQ(clssgsgrppubdata(context_, "team", nullptr, 0, &length, 0), 0u);
  EXPECT_EQ(clssgsgrppridata(group, nullptr, 0, &length, 0), 0u);
  EXPECT_EQ(length, 0u);
}

TEST_F(GroupTest, ListsAnyGroup) {
  const auto reply = [](std::string_view name) {
    return Bytes::reply(5, 200)
        .u32(56, 5)
        .u32(60, 2)
        .u32(64, 1)
        .u16(76, 84)
        .u16(78, uint16_t(name.size()))
        .u16(80, 100)
        .text(84, name)
        .text(100, "\x06");
  };
  uint8_t buffer[64] = {}, *map = buffer;
  clssgsstatus status;
  daemon_.answer(5, reply({"team", 5}));
  EXPECT_EQ(clssgsqgrp(nullptr, context_, "team", &map, &status, 0), 0u);
  EXPECT_EQ(
      daemon_.sent(5).back(),
      std::string(
          Bytes::request(5, 93).u16(68, 1).u16(70, 88).u16(72, 2).u16(74, 64).u16(76, 88).u16(78, 5).text(
              88, "team")));
  EXPECT_EQ(buffer[0], 6);
  EXPECT_EQ(status.members, 2u);
  daemon_.answer(5, reply({"tea", 4}));
  EXPECT_EQ(clssgsqgrp(nullptr, context_, "team", &map, &status, 0), CLSSRET_NOGROUP);
}

/// A context that ends takes its groups along, whatever they are doing.
TEST_F(GroupTest, EndsWithItsContext) {
  using Answers = std::vector<std::string>;
  const ScriptedPeer::Answer let_in = ScriptedPeer::first_answers()[6];
  const auto join = [](clsssctx* context, clssgsgrp** group) {
    uint32_t member = kAny, size = 8;
    return clssgsreg(nullptr, context, group, "team", &member, nullptr, 0, nullptr, 0, &size, 0);
  };
  clssgsgrp* group = nullptr;
  TestContext holder;
  const std::weak_ptr<Context> kept = look_up<Context>(holder);
  EXPECT_EQ(join(holder, &group), 0u);
  holder.end();
  EXPECT_TRUE(kept.expired());
  EXPECT_EQ(clssgsdereg(nullptr, group), CLSSRET_BADARG);
  EXPECT_EQ(daemon_.sent(7).size(), 1u);

  TestContext waiter;
  daemon_.answer(6, [&](const auto&) {
    if (daemon_.sent(6).size() == 4) waiter.end();
    return Answers{Bytes::reply(6, 56, -17)};  // not active yet
  });
  EXPECT_EQ(join(waiter, &group), CLSSRET_BADARG);
  EXPECT_EQ(daemon_.sent(6).size(), 4u);

  TestContext joiner;
  daemon_.answer(6, [&](const auto& sent) {
    joiner.end();
    return let_in(sent);
  });
  EXPECT_EQ(join(joiner, &group), CLSSRET_BADARG);
  EXPECT_EQ(daemon_.sent(7).size(), 2u);
}

TEST_F(GroupTest, TakesKillRequests) {
  clssgsgrp* group = nullptr;
  ASSERT_EQ(clssgsRegKillGrp(context_, &group), 0u);
  void* requests = nullptr;
  uint32_t count = 0, size = 0;
  const auto message = [](uint32_t entries) {
    return Bytes::reply(27, 96).u32(76, 3).u32(80, 90).u32(84, entries).text(90, "onetwo");
  };
  daemon_.say(1, message(2));
  ASSERT_EQ(clssgsGetKillReqs(context_, group, &requests, &count, &size), 0u);
  EXPECT_STREQ(static_cast<char*>(requests), "onetwo");
  EXPECT_EQ(std::pair(count, size), std::pair(2u, 3u));
  std::free(requests);
  daemon_.say(1, message(3));
  EXPECT_EQ(clssgsGetKillReqs(context_, group, &requests, &count, &size), CLSSRET_COMM);
  EXPECT_EQ(requests, nullptr);
}

}  // namespace
}  // namespace qvx::css

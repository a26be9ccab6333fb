#include <gtest/gtest.h>

#include "css/scripted_peer.h"
#include "qvx/clssgs_event.h"
#include "qvx/clssgs_heartbeat.h"
#include "support/waiter.h"

namespace qvx::css {
namespace {

class GroupEventTest : public testing::Test {
 protected:
  GroupEventTest() {
    uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
    EXPECT_EQ(clssgsreg(nullptr, context_, &group_, "g", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
  }

  static Bytes event(uint32_t type) { return Bytes::reply(1, 144).u32(56, type); }

  ScriptedPeer daemon_;
  const TestContext context_{CLSSS_CONNECT | CLSSS_THREADED};
  clssgsgrp* group_ = nullptr;
  uint32_t event_ = 99;
};

TEST_F(GroupEventTest, WaitsForTheNextOne) {
  for (const int32_t limit : {0, 30}) {
    EXPECT_EQ(clssgsWait(group_, limit, &event_, nullptr), uint32_t(CLSSRET_24));
    EXPECT_EQ(event_, 0u);
  }
  {
    const Waiter waiter([&] { EXPECT_EQ(clssgsWait(group_, -1, &event_, nullptr), 0u); });
    daemon_.say(1, event(2));
  }
  EXPECT_EQ(event_, 2u);
  {
    const Waiter waiter([&] { EXPECT_EQ(clssgsWait(group_, -1, &event_, nullptr), uint32_t(CLSSRET_24)); });
    EXPECT_EQ(clssgspost(group_), 0u);
  }
  daemon_.say(1, event(20).u32(68, 77));  // about a lock that was given back long ago
  EXPECT_EQ(clssgsWait(group_, -1, &event_, nullptr), uint32_t(CLSSRET_REFUSED));
  EXPECT_EQ(clssgsWait(group_, 0, nullptr, nullptr), uint32_t(CLSSRET_BADARG));
  daemon_.hang_up(1);
  EXPECT_EQ(clssgsWait(group_, -1, &event_, nullptr), uint32_t(CLSSRET_COMM));
}

TEST_F(GroupEventTest, TakesChangedDataApart) {
  uint32_t words[4];
  uint64_t lengths[2];
  char first[8] = "", second[8] = "";
  const auto read = [&](uint32_t first_size, uint32_t second_size) {
    return clssgsGetNodeEvent(group_, &event_, &words[0], &words[1], &words[2], &words[3], first, first_size,
                              &lengths[0], second, second_size, &lengths[1]);
  };
  EXPECT_EQ(read(0, 0), uint32_t(CLSSRET_NOMSG));
  Bytes message = Bytes::reply(1, 93).u32(56, 14);  // there is no map in it
  message.u32(64, 0x15).u32(68, 0x2a).u32(72, 3).u32(76, 4).text(88, "abcde");
  daemon_.say(1, message.u16(80, 2).u16(82, 91).u16(84, 3).u16(86, 88));
  EXPECT_EQ(clssgsWait(group_, -1, &event_, nullptr), 0u);
  EXPECT_EQ(read(2, 8), uint32_t(CLSSRET_TOOSMALL));
  EXPECT_STREQ(second, "de");
  EXPECT_EQ(read(3, 2), 0u);
  EXPECT_STREQ(first, "abc");
  EXPECT_EQ((std::vector(words, words + 4)), (std::vector<uint32_t>{5, 10, 3, 4}));
  EXPECT_EQ(lengths[0] * 10 + lengths[1], 32u);

  daemon_.say(1, event(14).u16(80, 2).u16(82, 143));  // leads out of the message
  EXPECT_EQ(clssgsWait(group_, -1, &event_, nullptr), 0u);
  EXPECT_EQ(read(0, 0), uint32_t(CLSSRET_COMM));
}

TEST_F(GroupEventTest, SetsFencing) {
  const auto request = [](uint16_t value, uint16_t how) {
    return std::string(Bytes::request(29, 64).u16(56, 64).u16(60, value).u16(62, how));
  };
  daemon_.answer(29, Bytes::reply(29, 56));
  daemon_.answer(42, Bytes::reply(42, 56, -3));
  EXPECT_EQ(clssgsSetFencing(group_, 9, 0, 0), 0u);
  EXPECT_EQ(daemon_.sent(29).back(), request(9, 2));
  EXPECT_TRUE(daemon_.sent(42).empty());
  EXPECT_EQ(clssgsSetFencing(group_, 2, 1, 0), 0u);
  EXPECT_EQ(daemon_.sent(29).back(), request(2, 1));
  Bytes property = Bytes::request(42, 84).u16(56, 84).u16(58, 1).u32(60, 5).u32(64, 2).u16(68, 76).u16(70, 8);
  EXPECT_EQ(daemon_.sent(42).back(), std::string(property.u32(76, 4)));
  for (const auto& [status, code] : {std::pair(-9, CLSSRET_FAILURE), {-1, CLSSRET_COMM}}) {
    daemon_.answer(29, Bytes::reply(29, 56, status));
    EXPECT_EQ(clssgsSetFencing(group_, 9, 0, 0), uint32_t(code));
  }
  EXPECT_EQ(clssgsSetFencing(group_, 9, 0, 1), uint32_t(CLSSRET_BADARG));
}

TEST_F(GroupEventTest, TakesHeartbeats) {
  clssgsheartbeat last{};
  last.flags = CLSSGS_HB_FIRST;
  EXPECT_EQ(clssgsRegHeartbeat(context_, &last.group), 0u);
  EXPECT_EQ(daemon_.sent(22), (std::vector<std::string>{Bytes::request(22, 56)}));
  const auto check = [&](uint8_t once) { return clssgsCheckHeartbeat(context_, &last, once, &event_); };
  EXPECT_EQ(check(0), uint32_t(CLSSRET_NOMSG));
  const auto say = [&](uint32_t network_timeout) {
    daemon_.say(2, Bytes::reply(22, 104).u32(92, network_timeout).u32(96, 5));
  };
  say(10);
  EXPECT_EQ(check(0), 0u);
  EXPECT_EQ(last.timeout, 10u);
  last.flags = 0;
  say(20);
  EXPECT_EQ(check(1), 0u);
  EXPECT_EQ(last.timeout, 20u);
  say(30);
  daemon_.say(2, event(2));  // nothing that matters here
  daemon_.say(2, Bytes::reply(46, 60).u32(56, 4));
  EXPECT_EQ(check(0), uint32_t(CLSSRET_NOMSG));
  EXPECT_EQ(last.timeout, 30u);
  EXPECT_EQ(event_, 4u);

  // A single look takes all that is there, so nobody takes an old heartbeat for the last one.
  for (const uint32_t flags : {CLSSGS_HB_FIRST, 0u}) {
    last.flags = flags;
    for (const uint32_t network_timeout : {40, 50, 60}) say(network_timeout);
    EXPECT_EQ(check(1), 0u);
    EXPECT_EQ(last.timeout, 60u);
    EXPECT_EQ(check(1), uint32_t(CLSSRET_NOMSG));
  }

  // Who waits for heartbeats leaves other threads their replies.
  daemon_.answer(14, Bytes::reply(14, 60).u32(56, 99));
  const Waiter waiter([&] { EXPECT_EQ(check(0), uint32_t(CLSSRET_NOMSG)); });
  uint32_t id = 0;
  EXPECT_EQ(clssgsumemid(nullptr, last.group, 1, &id), 0u);
  EXPECT_EQ(id, 99u);
  daemon_.say(2, Bytes::reply(46, 60));
}

}  // namespace
}  // namespace qvx::css

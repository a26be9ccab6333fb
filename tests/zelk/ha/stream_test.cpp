#include "zelk/ha/stream.h"

#include <gmock/gmock.h>

namespace qvx::zelk::ha {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::shared_ptr<Parcel> parcel(size_t size = 1) {
  return std::make_shared<Parcel>(PacketType::send, std::string(size, 'x'));
}

TEST(OutgoingTest, ElevenNumbersAreInFlightAtMost) {
  Outgoing outgoing(0);
  for (int i = 0; i < 9; ++i) outgoing.put(parcel());
  outgoing.put(parcel(5 * kMostData));
  outgoing.fill();
  EXPECT_EQ(outgoing.in_flight().size(), 11u);
  EXPECT_EQ(outgoing.min_ack(), 1u);

  int arrived = 0;
  outgoing.acknowledge(1, [&](Parcel&) { ++arrived; });
  EXPECT_EQ(arrived, 1);
  outgoing.fill();
  EXPECT_EQ(outgoing.in_flight().back().number, 12u);

  outgoing.acknowledge(99, [&](Parcel&) { ++arrived; });  // never sent
  EXPECT_EQ(outgoing.in_flight().size(), 11u);
}

TEST(OutgoingTest, MessagesAreCutIntoFullPackets) {
  const std::pair<size_t, uint32_t> cases[] = {
      {0, 1}, {kMostData, 1}, {kMostData + 1, 2}, {2 * kMostData - 1, 2}, {2 * kMostData, 3}};
  for (const auto& [size, parts] : cases) {
    const auto message = parcel(size);
    EXPECT_EQ(message->parts, parts) << size;
    std::string whole;
    for (uint32_t i = 0; i < parts; ++i) whole += message->part(i);
    EXPECT_EQ(whole, message->body);
  }
  EXPECT_EQ(parts_of(kMostParts * kMostData - 1), kMostParts);
  EXPECT_GT(parts_of(kMostParts * kMostData), kMostParts);
  EXPECT_GT(parts_of(UINT32_MAX + uint64_t(10)), kMostParts);
}

TEST(OutgoingTest, WhatHasANumberIsNeverTakenBack) {
  Outgoing outgoing(0);
  const auto half_sent = parcel(20 * kMostData), waiting = parcel(), last = parcel();
  for (const auto& each : {half_sent, waiting, last}) outgoing.put(each);
  outgoing.fill();
  Outgoing::drop(*half_sent);
  Outgoing::drop(*waiting);
  outgoing.forget_dropped();
  EXPECT_EQ(outgoing.in_flight().size(), 11u);
  std::vector<Parcel*> arrived;
  outgoing.acknowledge(11, [&](Parcel& parcel) { arrived.push_back(&parcel); });
  EXPECT_THAT(arrived, IsEmpty());
  outgoing.fill();
  outgoing.acknowledge(12, [&](Parcel& parcel) { arrived.push_back(&parcel); });
  EXPECT_THAT(arrived, ElementsAre(last.get()));
}

/// A peer's packets; what came of them is told as one text.
class IncomingTest : public testing::Test {
 protected:
  bool take(Sequence number, const std::string& body) {
    PacketHeader header{};
    header.type = PacketType::send;
    header.sequence = number;
    return incoming_.take({header, body}, now_);
  }
  void take_fragment(Sequence number, uint16_t message, uint16_t fragment, uint16_t count,
                     const std::string& body) {
    PacketHeader header{};
    header.type = PacketType::send;
    header.sequence = number;
    header.flags = PacketHeader::kFragment;
    header.fragment_message = message;
    header.fragment = fragment;
    header.fragment_count = count;
    incoming_.take({header, body}, now_);
  }
  std::string came() {
    std::string all;
    for (; const Arrival* const arrival = incoming_.next(); incoming_.pop()) all += arrival->body + " ";
    return all;
  }

  Incoming incoming_{0};
  Millis now_ = 0;
};

TEST_F(IncomingTest, PacketsComeInOrderAndOnce) {
  EXPECT_TRUE(take(3, "c"));
  EXPECT_FALSE(take(3, "c"));
  EXPECT_TRUE(take(1, "a"));
  EXPECT_EQ(came(), "a ");
  EXPECT_TRUE(take(2, "b"));
  EXPECT_EQ(came(), "b c ");
  EXPECT_FALSE(take(2, "b"));
  EXPECT_EQ(incoming_.contiguous(), 3u);
}

TEST_F(IncomingTest, NumbersBeginAnewWithOne) {
  incoming_ = Incoming(UINT32_MAX - 1);
  EXPECT_TRUE(take(2, "c"));
  EXPECT_TRUE(take(1, "b"));
  EXPECT_TRUE(take(UINT32_MAX, "a"));
  EXPECT_EQ(came(), "a b c ");
  EXPECT_FALSE(take(UINT32_MAX, "a"));
}

// Such a peer lets packets time out and goes on behind them.
TEST_F(IncomingTest, PeerMayGivePacketsUp) {
  take(1, "a");
  take(3, "c");
  take(6, "f");
  incoming_.skip(3);
  EXPECT_EQ(came(), "a c ");
  incoming_.skip(6);
  EXPECT_EQ(came(), "f ");
  incoming_.skip(20);
  EXPECT_EQ(incoming_.contiguous(), 19u);
  incoming_.skip(10);  // an old packet
  take(20, "t");
  EXPECT_EQ(came(), "t ");
}

TEST_F(IncomingTest, MessagesWithAHoleAreDropped) {
  take_fragment(1, 1, 1, 3, "whole-");
  take_fragment(2, 1, 2, 3, "message-");
  take_fragment(3, 1, 3, 3, "1");
  EXPECT_EQ(came(), "whole-message-1 ");

  take_fragment(4, 2, 1, 3, "x");
  take_fragment(6, 2, 3, 3, "x");  // the second one never comes
  take_fragment(7, 3, 2, 2, "x");  // nor does the first one here
  take_fragment(8, 4, 1, 2, "x");  // nor the rest of this
  take(9, "small");
  take_fragment(10, 4, 2, 2, "x");
  take_fragment(11, 5, 1, 2, "y");
  take_fragment(12, 5, 2, 2, "");
  incoming_.skip(6);
  EXPECT_EQ(came(), "small y ");
}

TEST_F(IncomingTest, EarlyPacketsAreNotKeptForEver) {
  take(2, "b");
  now_ = 5;
  take(3, "c");
  EXPECT_EQ(incoming_.drop_older(5), 1u);
  take(1, "a");
  EXPECT_EQ(came(), "a ");
  EXPECT_TRUE(take(2, "b"));
  EXPECT_EQ(came(), "b c ");
  EXPECT_TRUE(take(100000, "far"));  // no room is made for what can't be in the peer's window
  EXPECT_TRUE(take(100000, "far"));
}

}  // namespace
}  // namespace qvx::zelk::ha

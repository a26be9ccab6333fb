#include "zelk/ha/stream.h"

#include <gmock/gmock.h>

namespace qvx::zelk::ha {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::shared_ptr<Parcel> parcel(size_t size = 1) {
  return std::make_shared<Parcel>(PacketType::send, std::string(size, 'x'));
}

constexpr uint32_t kMostInFlight = 96;  ///< packets with as much as a network carries whole

TEST(OutgoingTest, SomeNumbersAreInFlightAtMost) {
  Outgoing outgoing(0);
  for (int i = 0; i < 9; ++i) outgoing.put(parcel());
  outgoing.put(parcel(90 * kWholeData));
  outgoing.fill();
  EXPECT_EQ(outgoing.in_flight().size(), kMostInFlight);
  EXPECT_EQ(outgoing.min_ack(), 1u);

  int arrived = 0;
  outgoing.acknowledge(1, [&](Parcel&) { ++arrived; });
  EXPECT_EQ(arrived, 1);
  outgoing.fill();
  EXPECT_EQ(outgoing.in_flight().back().number, kMostInFlight + 1);

  outgoing.acknowledge(999, [&](Parcel&) { ++arrived; });  // never sent
  EXPECT_EQ(outgoing.in_flight().size(), kMostInFlight);
}

TEST(OutgoingTest, MessagesAreCutIntoFullPackets) {
  constexpr size_t kManyParts = kMostParts * kWholeData;
  const std::pair<size_t, uint32_t> cases[] = {{0, 1},
                                               {kWholeData, 1},
                                               {kWholeData + 1, 2},
                                               {2 * kWholeData - 1, 2},
                                               {2 * kWholeData, 3},
                                               {kManyParts - 1, kMostParts},
                                               {kManyParts, kManyParts / (kWholeData + 1) + 1}};
  for (const auto& [size, parts] : cases) {
    const auto message = parcel(size);
    EXPECT_EQ(message->parts, parts) << size;
    std::string whole;
    for (uint32_t i = 0; i < parts; ++i) whole += message->part(i);
    EXPECT_EQ(whole, message->body);
  }
  EXPECT_EQ(part_size(kLongestMessage), kMostData);
  EXPECT_GT(part_size(kLongestMessage + 1), kMostData);
}

TEST(OutgoingTest, WhatHasANumberIsNeverTakenBack) {
  Outgoing outgoing(0);
  const auto half_sent = parcel(200 * kWholeData), waiting = parcel(), last = parcel();
  for (const auto& each : {half_sent, waiting, last}) outgoing.put(each);
  outgoing.fill();
  Outgoing::drop(*half_sent);
  Outgoing::drop(*waiting);
  outgoing.forget_dropped();
  EXPECT_EQ(outgoing.in_flight().size(), kMostInFlight);
  std::vector<Parcel*> arrived;
  outgoing.acknowledge(kMostInFlight, [&](Parcel& parcel) { arrived.push_back(&parcel); });
  EXPECT_THAT(arrived, IsEmpty());
  outgoing.fill();
  outgoing.acknowledge(kMostInFlight + 1, [&](Parcel& parcel) { arrived.push_back(&parcel); });
  EXPECT_THAT(arrived, ElementsAre(last.get()));
}

TEST(OutgoingTest, ConnectionsTakeTurnsAndKeepTheirOrder) {
  Outgoing outgoing(0);
  const std::shared_ptr<Parcel> busy[] = {parcel(100 * kWholeData), parcel(), parcel()},
                                others[] = {parcel(), parcel()};
  for (const auto& each : busy) outgoing.put(each, 7);
  outgoing.fill();
  outgoing.put(others[0], 3);
  outgoing.put(others[1], 9);
  std::vector<Parcel*> arrived;
  while (!outgoing.is_empty()) {
    outgoing.acknowledge(outgoing.last_number(), [&](Parcel& parcel) { arrived.push_back(&parcel); });
    outgoing.fill();
  }
  EXPECT_THAT(arrived,
              ElementsAre(busy[0].get(), others[0].get(), others[1].get(), busy[1].get(), busy[2].get()));
}

TEST(OutgoingTest, NewConnectionsDontKeepAnOldOneWaiting) {
  Outgoing outgoing(0);
  const auto old = parcel();
  bool has_arrived = false;
  for (EndpointId connection = 2; connection < 10; ++connection) {
    outgoing.put(parcel(100 * kWholeData), connection);
    if (connection == 3) outgoing.put(old, 1);
    outgoing.fill();
    outgoing.acknowledge(outgoing.last_number(),
                         [&](Parcel& parcel) { has_arrived |= &parcel == old.get(); });
  }
  EXPECT_TRUE(has_arrived);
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
  EXPECT_EQ(incoming_.drop_older(5).value().sequence, 2u);
  take(1, "a");
  EXPECT_EQ(came(), "a ");
  EXPECT_TRUE(take(2, "b"));
  EXPECT_EQ(came(), "b c ");
  EXPECT_TRUE(take(100000, "far"));  // no room is made for what can't be in the peer's window
  EXPECT_TRUE(take(100000, "far"));
}

}  // namespace
}  // namespace qvx::zelk::ha

/*
 * Runs the real protocol core against a small independent peer, with a simulated clock and packets
 * that get lost. `wait_for` moves the time on by a millisecond, carries datagrams both ways and
 * turns the core's events into fields that the tests wait for. `SimplePeer` collects datagrams in
 * `receive` and does its sending and delivering in `work`, every tenth millisecond. Messages for
 * its endpoint end up in `take`, which answers connection requests.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <map>
#include <random>
#include <utility>

#include "zelk/ha/lone_core.h"

namespace qvx::zelk::ha {
namespace {

/// The same protocol as simply as it can be had, in rounds of ten milliseconds: a packet has its number from
/// the start, is sent once a second, and may time out. Such peers are out there.
class SimplePeer {
 public:
  static constexpr uint64_t kId = 0xbbbb000000000001;

  void send(uint32_t type, const std::string& body, Millis limit, Millis now) {
    // Dated 1001 back, so that the packet is due in the next round: `work` holds back what was
    // sent within the last 1000.
    pending_.push_back({++last_number_, type, body, now, now - 1001, limit});
  }

  void receive(const std::string& datagram) {
    const auto word = [&](size_t at) { return uint32_t(number(datagram, at, 4)); };
    const uint32_t type = uint8_t(datagram[19]);
    const uint64_t to = number(datagram, 48, 8), from = number(datagram, 56, 8);
    if (type == 4) {
      // A stranger is only noted at first.
      if (!std::exchange(is_known_, true)) return;
      if (other_ == 0) other_ = from;
    }
    if (to == kId && from == other_) {
      // What the other side has received in order confirms our packets up to that number.
      last_ack_ = std::max(last_ack_, word(28));
      // The other side no longer keeps anything below this number, so waiting for it would block
      // forever. With 5 here, all up to 4 counts as received.
      if (word(36) != 0) contiguous_ = std::max(contiguous_, word(36) - 1);
      wants_ack_ = wants_ack_ || word(72) & 1;
      is_established_ = true;
    } else if (type != 4) {
      // Until both ids are known, greetings alone are let through.
      return;
    }
    // A bare acknowledgement has number 0 and no place in the order. Of a packet that comes twice,
    // the first copy stays.
    if (type != 3) received_.emplace(word(20), std::make_pair(type, datagram.substr(80)));
  }

  /// One round. What has come in order goes to `take`.
  template <class Take>
  std::vector<std::string> work(Millis now, const Take& take) {
    std::vector<std::string> sent;
    // Confirmed packets go, and so do those whose time is up; `low_` then tells the other side not
    // to wait for them.
    std::erase_if(pending_, [&](const Pending& packet) {
      return packet.number <= last_ack_ || now - packet.begun >= packet.limit;
    });
    low_ = pending_.empty() ? last_number_ : pending_.front().number;

    // Stops at the first gap: with `contiguous_` at 4 and 5, 6 and 8 waiting, it takes 5 and 6 and
    // leaves 8.
    while (!received_.empty() && received_.begin()->first <= contiguous_ + 1) {
      const auto [number, message] = *received_.begin();
      received_.erase(received_.begin());
      if (number <= contiguous_) continue;  // known; nobody is told
      contiguous_ = number;
      owes_ack_ = true;
      if (message.first == 1) take(message.second);
      if (message.first == 7) {
        send(8,
             little(1, 4) + field("10.0.0.2:2000", 32) + field("10.0.0.0", 32) + field("255.255.255.0", 32) +
                 little(0, 4),
             1000, now);
      }
    }

    for (Pending& packet : pending_) {
      // A window of eleven numbers: with `low_` at 20, packets 20 to 30 may go and 31 waits.
      // Before the connection stands, only greetings go.
      if (now - packet.sent <= 1000 || packet.number - low_ > 10 || (!is_established_ && packet.type != 4))
        continue;
      packet.sent = now;
      sent.push_back(wire(packet.type, packet.number, packet.body, now));
    }
    // `wire` has set `sent_` for whatever went out above, so this sign of life is for silent
    // times.
    if (now - sent_ > 1000) owes_ack_ = true;
    // The request is cleared only when it is granted. After sending at 100, the round at 110 is
    // too early and the one at 120 answers.
    if (now - sent_ > 10 && std::exchange(wants_ack_, false)) owes_ack_ = true;
    if (std::exchange(owes_ack_, false)) sent.push_back(wire(3, 0, {}, now));
    const bool greets =
        std::any_of(pending_.begin(), pending_.end(), [](const Pending& p) { return p.type == 4; });
    // One greeting at a time. It expires after a second and is replaced under a new number until
    // the other side answers; being queued after the loop, it leaves in the next round.
    if (is_known_ && !is_established_ && !greets) send(4, establish_body("beta", "alpha"), 1000, now);
    return sent;
  }

  bool is_established() const { return is_established_; }
  void notice() { is_known_ = true; }

 private:
  struct Pending {
    uint32_t number, type;
    std::string body;
    Millis begun, sent, limit;
  };

  static uint64_t number(const std::string& datagram, size_t at, int bytes) {
    uint64_t value = 0;
    // Lowest byte first, hence the walk from the end. `at` throws if the datagram is too short.
    for (int i = bytes - 1; i >= 0; --i) value = value << 8 | uint8_t(datagram.at(at + size_t(i)));
    return value;
  }

  std::string wire(uint32_t type, uint32_t number, const std::string& body, Millis now) {
    sent_ = now;
    // A repeated packet keeps its sequence but gets a new transmission number. The flag asks for
    // an acknowledgement as long as something is pending.
    return packet({.type = type,
                   .sequence = number,
                   .transmission = ++transmissions_,
                   .last_sequence = contiguous_,
                   .last_ack = last_ack_,
                   .min_ack = low_,
                   .send_time = uint32_t(now),
                   .to = other_,
                   .from = kId,
                   .flags = pending_.empty() ? 0u : 1u},
                  body);
  }

  uint64_t other_ = 0;
  bool is_known_ = false, is_established_ = false, owes_ack_ = false, wants_ack_ = false;
  uint32_t last_number_ = 0, last_ack_ = 0, contiguous_ = 0, low_ = 0, transmissions_ = 0;
  Millis sent_ = 0;
  std::deque<Pending> pending_;
  std::map<uint32_t, std::pair<uint32_t, std::string>> received_;
};

constexpr EndpointId kOwn = 7, kRemote = 99;

/// Packets get lost at the given rate, in percent.
class SimplePeerTest : public testing::TestWithParam<unsigned> {
 protected:
  /// Lets time pass until something holds.
  template <class Condition>
  bool wait_for(const Condition& condition, Millis most = 120000) {
    // The limit is simulated time, longer than the 90000 that messages may live. The clock stays
    // put when the condition holds, so the next wait begins in the same millisecond.
    for (const Millis end = alpha_.now + most; alpha_.now < end; ++alpha_.now) {
      for (const std::string& datagram : alpha_.take_sent()) {
        if (!is_lost()) beta_.receive(datagram);
      }
      if (alpha_.now % 10 == 0) {
        for (const std::string& datagram :
             beta_.work(alpha_.now, [&](const std::string& body) { take(body); })) {
          if (!is_lost()) alpha_.hear(datagram);
        }
      }
      for (const Event& event : alpha_.core.take_events()) {
        if (event.type == Event::kReceive) heard_ += std::string(event.data()) + " ";
        if (event.type == Event::kConnect) is_connected_ = event.code == 0;
        if (event.type == Event::kDisconnect) has_ended_ = true;
        if (event.type == Event::kAccept) alpha_.submit({Request::kAccept, event.accepted});
      }
      if (condition()) return true;
    }
    return false;
  }

  /// A message for the peer's endpoint, which takes every connection.
  void take(const std::string& body) {
    if (body[0] == 3) {
      // Bytes 136 to 143 name the endpoint that asks, and the eight after them are handed back
      // unchanged.
      beta_.send(1,
                 little(4, 4) + little(0, 4) + body.substr(136, 8) + little(kRemote, 8) +
                     body.substr(144, 8) + field("server/1", 64),
                 90000, alpha_.now);
    } else if (body[0] == 4) {
      // The low two bytes of the new endpoint's id, which is enough for ids below 65536.
      accepted_ = uint8_t(body[16]) | uint64_t(uint8_t(body[17])) << 8;
    } else if (body[0] == 1) {
      // The text follows two numbers of four bytes and two ids of eight, 24 in all.
      told_ += body.substr(24) + " ";
    }
  }

  // The generator has its default seed, so a rate loses the same packets in each run. At 40,
  // remainders 0 to 39 are lost.
  bool is_lost() { return random_() % 100 < GetParam(); }

  LoneCore alpha_;
  SimplePeer beta_;
  std::mt19937 random_;
  std::string heard_, told_;
  EndpointId accepted_ = 0;
  bool is_connected_ = false, has_ended_ = false;
};

TEST_P(SimplePeerTest, TakesOurConnections) {
  alpha_.submit({Request::kEnter, kOwn});
  alpha_.submit({Request::kConnect, kOwn, 1, {"beta", "ha", "server"}});
  ASSERT_TRUE(wait_for([&] { return is_connected_; }));
  std::string sent, answered;
  for (int i = 0; i < 100; ++i) {
    const std::string text = std::to_string(i);
    alpha_.submit({Request::kSend, kOwn, 0, {}, {}, Request::for_sending(text, false)});
    beta_.send(1, little(1, 4) + little(104, 4) + little(kRemote, 8) + little(kOwn, 8) + text, 90000,
               alpha_.now);
    sent += text + " ";
  }
  // Waits by length, 290 characters each way, and compares afterwards, so that wrong order or
  // repeated messages show as a difference.
  EXPECT_TRUE(wait_for([&] { return told_.size() >= sent.size() && heard_.size() >= sent.size(); }));
  EXPECT_EQ(told_, sent);
  EXPECT_EQ(heard_, sent);
  EXPECT_FALSE(has_ended_);
}

TEST_P(SimplePeerTest, ConnectsToUs) {
  alpha_.submit({Request::kEnter, kOwn});
  alpha_.submit({Request::kListen, kOwn, 0, {}, "server"});
  // Nobody on our side connects, so the peer has to be told of the host before it starts greeting.
  beta_.notice();
  ASSERT_TRUE(wait_for([&] { return beta_.is_established(); }));
  beta_.send(
      1,
      little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(kRemote, 8) + little(1, 8),
      90000, alpha_.now);
  ASSERT_TRUE(wait_for([&] { return accepted_ != 0; }));
  // Has to wait for `accepted_`, since the message carries the id of the endpoint that the
  // listener's side made.
  beta_.send(1, little(1, 4) + little(104, 4) + little(kRemote, 8) + little(accepted_, 8) + "hello", 90000,
             alpha_.now);
  EXPECT_TRUE(wait_for([&] { return heard_ == "hello "; }));
  alpha_.submit({Request::kSend, accepted_, 0, {}, {}, Request::for_sending("you", false)});
  EXPECT_TRUE(wait_for([&] { return told_ == "you "; }));
}

INSTANTIATE_TEST_SUITE_P(Losses, SimplePeerTest, testing::Values(0u, 10u, 40u));

}  // namespace
}  // namespace qvx::zelk::ha

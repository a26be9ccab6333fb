/*
 * Drives one core, "alpha", by hand and plays its peer "beta": the tests submit requests, hand in
 * packets, look at the packets that come out and move the clock themselves. A usual test connects,
 * establishes the link, answers the Connect and then compares the events for the owner as one line
 * of text. Sequence numbers are counted by hand too, so the order of calls in a test decides which
 * number a message has. Nothing waits in real time, so limits can be checked to the millisecond.
 */
#include <gmock/gmock.h>
#include <malloc.h>

#include <cstring>
#include <deque>
#include <map>
#include <random>
#include <set>

#include "qvx/zelk_codes.h"
#include "support/short_of_memory.h"
#include "zelk/ha/lone_core.h"
#include "zelk/traced.h"

namespace qvx::zelk::ha {
namespace {

using testing::Contains, testing::Not;

// The upper part of our number stays the same for the process, and the lower part changes when a
// link is begun again. The remote endpoint 99 appears in traces as 63, in hexadecimal.
constexpr uint64_t kOwn = LoneCore::kInstance | 0x22222222, kBeta = 0xbbbb000000000001;
constexpr EndpointId kEndpoint = 7, kRemote = 99;

/// An endpoint here, and "beta" played by the test.
class ConnectionTest : public testing::Test {
 protected:
  // The limits are two times in milliseconds and the number of messages that may be under way.
  // What has been sent so far is thrown away, so that a test sees what comes later.
  void connect(const EndpointLimits& limits = {9000, 9000, 100}) {
    alpha_.submit({Request::kEnter, kEndpoint, 0, {}, {}, {}, limits});
    alpha_.submit({Request::kConnect, kEndpoint, 1, {"beta", "ha", "server"}});
    alpha_.take_sent();
  }

  // Tests in which the peer calls first pass 0 for our own number.
  void establish(uint64_t own = kOwn, uint64_t beta = kBeta) {
    alpha_.establish(own, beta);
    alpha_.take_sent();
  }

  // Ends the opening of a connection: the answer names the endpoint here, the remote one and its
  // port. The Connect must have been submitted as request 1.
  void answer_connect() {
    say(little(4, 4) + little(0, 4) + little(kEndpoint, 8) + little(kRemote, 8) + little(1, 8) +
        field("server/1", 64));
    EXPECT_EQ(told(), "connect 1:0 ");
  }

  static std::string connect_to(const char* port) {
    return little(3, 4) + little(0, 4) + field("", 64) + field(port, 64) + little(kRemote, 8) + little(1, 8);
  }

  // Cuts off the header of 80 bytes from copies, as tests compare what is behind it.
  static std::vector<std::string> bodies(std::vector<std::string> packets) {
    for (std::string& packet : packets) packet.erase(0, 80);
    return packets;
  }

  // The first message has sequence number 2, as the counter starts at 1. Each one repeats what was
  // acknowledged last, so it acknowledges nothing new by itself.
  void say(const std::string& message) {
    alpha_.hear(packet(
        {.type = 1, .sequence = ++sequence_, .last_sequence = acknowledged_, .to = kOwn, .from = kBeta},
        message));
  }
  // After connect(), number 2 is the Connect, 3 the question for interfaces and 4 the first
  // message of a test. The number is kept for say().
  void acknowledge(uint32_t last_sequence) {
    acknowledged_ = last_sequence;
    alpha_.hear(packet({.type = 3, .last_sequence = last_sequence, .to = kOwn, .from = kBeta}));
  }

  void send(RequestId id, const std::string& data = "data") {
    alpha_.submit({Request::kSend, kEndpoint, id, {}, {}, Request::for_sending(data, false)});
  }

  /// Lets time pass, with silence from outside.
  void wait(Millis time) {
    // Goes from one due time to the next and ends exactly at the wanted time. Each step is at
    // least 1 ms, or a due time in the past would keep the loop going for ever.
    for (const Millis end = alpha_.now + time; alpha_.now < end;) {
      alpha_.now = std::min(end, std::max(alpha_.now + 1, alpha_.core.due()));
      last_sent_ = alpha_.take_sent();
    }
  }

  /// What the owner is told: the kind, then request and code.
  std::string told() {
    // The names have to be in the order of the event types. An event without a request shows 0, as
    // in "disconnect 0:12". Reading takes the events away, so each is seen once.
    const char* const names[] = {"send", "receive", "connect", "accept", "disconnect", "closed", "done"};
    std::string text;
    for (const Event& event : alpha_.core.take_events())
      text += format("%s %u:%u ", names[event.type], unsigned(event.request), event.code);
    return text;
  }

  LoneCore alpha_;
  std::vector<std::string> last_sent_;  ///< by the last thing that happened while time passed
  uint32_t sequence_ = 1, acknowledged_ = 1;
};

TEST_F(ConnectionTest, ConnectToAHostThatIsAwayEndsInTime) {
  connect();
  wait(8999);
  // The limit is 9000 ms: nothing is told at 8999, and the code 16 comes at 9000.
  EXPECT_EQ(told(), "");
  wait(1);
  EXPECT_EQ(told(), "connect 1:16 ");
  alpha_.submit({Request::kConnect, kEndpoint, 2, {"beta", "ha", "server"}});
  EXPECT_EQ(told(), "connect 2:1 ");  // an endpoint has one try
}

TEST_F(ConnectionTest, HostMayBeCalledInOtherLettersThanItCallsItself) {
  alpha_.submit({Request::kEnter, kEndpoint});
  alpha_.submit({Request::kConnect, kEndpoint, 1, {"Beta", "HA", "server"}});
  alpha_.take_sent();
  establish();
  answer_connect();
}

TEST_F(ConnectionTest, GreetingTellsTheClusterAsItIsNow) {
  connect();
  // Changed after the first greeting has gone. The one repeated after a second must be built anew
  // and not kept from before.
  alpha_.core.home().cluster = "found late";
  wait(1000);
  ASSERT_EQ(last_sent_.size(), 1u);
  EXPECT_EQ(last_sent_[0].substr(80), establish_body("alpha", "beta", "found late"));
}

TEST_F(ConnectionTest, ConnectIsSentAgainToAPeerThatBeganAnew) {
  connect();
  establish();
  acknowledge(2);  // the Connect has arrived, but its answer never will
  wait(1000);
  // The peer now has another number, as after a restart. It knows nothing of the Connect that its
  // predecessor acknowledged, so this has to come again.
  alpha_.establish(kOwn, kBeta + 1);
  const std::string connect =
      little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(kEndpoint, 8);
  const uint64_t own = LoneCore::kInstance | 0x33333333;
  alpha_.hear(packet({.type = 3, .last_sequence = 1, .to = own, .from = kBeta + 1}));
  const std::vector<std::string> sent = alpha_.take_sent();
  EXPECT_TRUE(std::any_of(sent.begin(), sent.end(), [&](const std::string& packet) {
    return packet.substr(80, connect.size()) == connect;
  }));
  // One second has passed already: 1000 + 7999 + 1 makes the 9000 of the first submission.
  wait(7999);
  EXPECT_EQ(told(), "");
  wait(1);
  EXPECT_EQ(told(), "connect 1:16 ");  // the limit is that of the first try
}

TEST_F(ConnectionTest, SurprisingAnswerIsSentBackAsDisconnect) {
  connect();
  establish();
  // The Connect has run out, and its event is dropped. An answer that comes now would leave the
  // peer with a connection that nobody uses here.
  wait(9000);
  told();
  say(little(4, 4) + little(0, 4) + little(kEndpoint, 8) + little(kRemote, 8) + little(1, 8) +
      field("server/1", 64));
  // Covers the Connect and the question for interfaces, so that the Disconnect is the first packet
  // taken.
  acknowledge(3);
  EXPECT_EQ(readable(alpha_.take_sent().at(0).substr(80)),
            readable(little(5, 4) + little(0, 4) + little(kEndpoint, 8) + little(kRemote, 8)));
}

TEST_F(ConnectionTest, CallersWaitForRoomAndNotForOthers) {
  connect({9000, 9000, 2});
  establish();
  answer_connect();
  // With a limit of 2, a caller is told at once when a place is still free behind his message.
  // Message 3 takes the last one, so its caller waits, as does that of 4.
  send(2);
  EXPECT_EQ(told(), "send 2:0 ");
  send(3);
  send(4);
  alpha_.take_sent();
  EXPECT_EQ(told(), "");
  // Messages 3 and 4 still fill both places after this. The next acknowledgement leaves one
  // message, and both callers hear of it together.
  acknowledge(4);  // the first message, behind Connect and interface request
  EXPECT_EQ(told(), "");
  acknowledge(5);
  EXPECT_EQ(told(), "send 3:0 send 4:0 ");
}

TEST_F(ConnectionTest, CallersOfLongMessagesWaitSooner) {
  connect();
  establish();
  answer_connect();
  // The limit of 100 messages is far away, so here the bytes count: one message of 3 MiB leaves
  // room, two don't. When two have arrived, one is left and both waiting callers are told.
  for (const RequestId id : {2, 3, 4}) send(id, std::string(3 << 20, 'x'));
  EXPECT_EQ(told(), "send 2:0 ");
  for (uint32_t packets = 0; packets < 6000; packets += 50) {  // two messages
    alpha_.take_sent();
    acknowledge(packets);
  }
  EXPECT_EQ(told(), "send 3:0 send 4:0 ");
}

TEST_F(ConnectionTest, MessageHasTimeWhileThePeerTakesSomething) {
  connect({9000, 9000, 1});
  establish();
  answer_connect();
  send(2, std::string(1 << 20, 'x'));
  // The ten waits take 80 seconds, far more than the limit of 9, but each acknowledgement starts
  // it anew. Then 9000 ms of silence end the message with 16 and the connection with 12.
  for (uint32_t packets = 50; packets <= 500; packets += 50) {
    wait(8000);
    acknowledge(packets);
  }
  wait(8999);
  EXPECT_EQ(told(), "");
  wait(1);
  EXPECT_EQ(told(), "send 2:16 disconnect 0:12 ");
}

TEST_F(ConnectionTest, EndOfTheConnectionIsToldToThoseWhoWait) {
  connect({9000, 9000, 2});
  establish();
  answer_connect();
  send(2);
  send(3);
  EXPECT_EQ(told(), "send 2:0 ");
  say(little(5, 4) + little(0, 4) + little(kRemote, 8) + little(kEndpoint, 8));
  // The caller of message 2 was told of success long ago, so its loss is reported with request 0.
  // The caller of 3 still waits and gets his own number.
  EXPECT_EQ(told(), "send 0:12 send 3:12 disconnect 0:12 ");
}

TEST_F(ConnectionTest, MessageToAPortThatTimesOutMakesRoom) {
  alpha_.submit({Request::kEnter, kEndpoint, 0, {}, {}, {}, {9000, 9000, 2}});
  // Message 2 starts at 0 and message 3 at 1000 ms, which makes 2000 when the loop ends. After
  // 7000 more the first one reaches its limit of 9000, and the place it leaves lets the caller of
  // 3 go on.
  for (const RequestId id : {2, 3}) {
    alpha_.submit(
        {Request::kSend, kEndpoint, id, {"beta", "ha", "server"}, {}, Request::for_sending("x", true)});
    wait(1000);
  }
  EXPECT_EQ(told(), "send 2:0 ");
  wait(7000);
  EXPECT_EQ(told(), "send 0:16 send 3:0 ");
}

TEST_F(ConnectionTest, MessageOutlivesItsEndpoint) {
  connect();
  establish();
  alpha_.submit(
      {Request::kSend, kEndpoint, 0, {"beta", "ha", "server"}, {}, Request::for_sending("x", true)});
  alpha_.take_sent();
  alpha_.submit({Request::kClose, kEndpoint});
  // Beyond the limit of 9000 ms, so the core must give up the message although its endpoint is
  // closed. A due time that isn't in the future would mean that something is left undone.
  alpha_.now += 10000;
  alpha_.core.tick(alpha_.now);
  EXPECT_GT(alpha_.core.due(), alpha_.now);
}

// Older peers drop what comes 64 packets too early, which then has to be sent again.
TEST_F(ConnectionTest, NoNetworkGetsFarAheadOfAnother) {
  connect();
  establish();
  answer_connect();
  const auto entry = [](const std::string& address) {
    return field(address, 32) + field("10.0.0.0", 32) + field("255.255.255.0", 32);
  };
  // Beta tells of two interfaces, so that packets can go either way.
  alpha_.hear(packet({.type = 8, .sequence = ++sequence_, .last_sequence = 9, .to = kOwn, .from = kBeta},
                     little(2, 4) + entry("10.0.0.2:2000") + entry("10.0.0.3:2000")));
  alpha_.take_sent();
  send(2, std::string(3000 * kWholeData, 'x'));

  std::map<std::string, std::deque<uint32_t>> networks;  // what is on its way
  std::map<uint32_t, std::string> expected;              // which way it went last
  std::set<uint32_t> arrived;
  // A fixed seed, so that a failure comes again in the next run.
  std::mt19937 random(1);
  uint32_t last = 0;
  // The number of steps is limited, so that a transfer that stalls fails and doesn't hang.
  for (int step = 0; step < 20000 && acknowledged_ < 3000; ++step) {
    while (alpha_.core.due() <= alpha_.now) alpha_.core.tick(alpha_.now);
    for (const auto& [to, datagram] : std::exchange(alpha_.sent, {})) {
      uint32_t number;
      // The sequence number is at byte 20. Zero is for packets without one, which don't take part
      // in the order.
      std::memcpy(&number, datagram.data() + 20, sizeof number);
      if (number == 0) continue;
      if (number > last) {
        // When a new highest number goes out, each packet that is 64 or more behind it and not yet
        // acknowledged must have gone the same way, where the order is kept. While 100 is on its
        // way through one network, 163 may take the other, but 164 may not.
        for (const auto& [before, way] : expected) {
          if (before + 64 <= number) {
            ASSERT_EQ(way, to) << before << " " << number;
          }
        }
        last = number;
      }
      // A packet that is sent again counts for the way it took last.
      expected[number] = to;
      networks[to].push_back(number);
    }
    // One network at random delivers up to 39 packets in their order, so the other one falls
    // behind at times.
    std::deque<uint32_t>& network = networks[random() % 2 ? "10.0.0.2:2000" : "10.0.0.3:2000"];
    for (size_t arriving = random() % 40; arriving > 0 && !network.empty(); --arriving) {
      arrived.insert(network.front());
      network.pop_front();
    }
    // Acknowledges up to the first gap: a packet that has arrived has to wait until those before
    // it have too.
    while (!expected.empty() && arrived.contains(expected.begin()->first)) {
      acknowledged_ = expected.begin()->first;
      expected.erase(expected.begin());
    }
    alpha_.now += random() % 8;
    acknowledge(acknowledged_);
  }
  EXPECT_GE(acknowledged_, 3000u);
}

TEST_F(ConnectionTest, SendThatFailsEndsTheConnectionOnBothSides) {
  connect({9000, 9000, 2});
  establish();
  answer_connect();
  send(2);
  alpha_.take_sent();
  wait(100);
  send(3);
  // Message 2 was sent at 0 and message 3 at 100, so the time is now 8999. At 9000 the first one
  // runs out with 16. The other has 100 ms left but ends as well, with 12, because its connection
  // does.
  wait(8899);
  EXPECT_EQ(told(), "send 2:0 ");
  wait(1);
  EXPECT_EQ(told(), "send 0:16 send 3:12 disconnect 0:12 ");
  // The peer learns of the end as soon as it is heard of again. Further messages on the connection
  // are refused at once.
  acknowledge(3);  // the peer is there again
  const std::vector<std::string> sent = alpha_.take_sent();
  const std::string disconnect = little(5, 4) + little(0, 4) + little(kEndpoint, 8) + little(kRemote, 8);
  EXPECT_TRUE(std::any_of(sent.begin(), sent.end(),
                          [&](const std::string& packet) { return packet.substr(80) == disconnect; }));
  send(4);
  EXPECT_EQ(told(), "send 4:12 ");
}

TEST_F(ConnectionTest, PacketThatComesTwiceIsAcknowledgedAtOnce) {
  connect();
  establish();
  answer_connect();
  EXPECT_EQ(alpha_.take_sent().size(), 1u);
  // say() counts up again and so reuses the number of the answer to the Connect. The peer has
  // missed the acknowledgement and needs another, but the owner must not be told anything twice.
  --sequence_;
  say("");
  EXPECT_EQ(alpha_.take_sent().size(), 1u);
  EXPECT_EQ(told(), "");
}

TEST_F(ConnectionTest, AcceptedEndpointHasTheLimitsOfItsOwnTime) {
  alpha_.submit({Request::kEnter, kEndpoint, 0, {}, {}, {}, {9000, 9000, 100}});
  alpha_.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  // Set after the listener has entered and before the Connect comes. The new endpoint, 1001, gets
  // these 5000 ms and two messages, not the 9000 and 100 of its listener.
  alpha_.core.home().timers.send = 5000;
  alpha_.core.home().timers.most_sends = 2;
  establish(0);
  say(connect_to("server"));
  alpha_.take_sent();
  acknowledge(2);
  told();
  for (const RequestId id : {2, 3})
    alpha_.submit({Request::kSend, 1001, id, {}, {}, Request::for_sending("data", false)});
  EXPECT_EQ(told(), "send 2:0 ");
  alpha_.submit({Request::kAccept, 1001});
  wait(5000);
  EXPECT_EQ(told(), "send 0:16 send 3:12 disconnect 0:12 ");
}

// Its owner may take his time, and then learns everything that happened.
TEST_F(ConnectionTest, AcceptedEndpointKeepsWhatCameBefore) {
  alpha_.submit({Request::kEnter, kEndpoint});
  alpha_.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  // A port can be listened on once, and the second attempt is refused with 20.
  alpha_.submit({Request::kListen, kEndpoint, 1, {}, "server"});
  EXPECT_EQ(told(), "done 1:20 ");
  establish(0);
  say(connect_to("server"));
  alpha_.take_sent();
  acknowledge(2);
  say(little(1, 4) + little(104, 4) + little(kRemote, 8) + little(1001, 8) + "data");
  say(little(5, 4) + little(0, 4) + little(kRemote, 8) + little(1001, 8));
  // The message and the end of the connection are held back until the owner accepts. Then they
  // follow the "done" in the order in which they came.
  EXPECT_EQ(told(), "accept 0:0 ");
  alpha_.submit({Request::kAccept, 1001, 2});
  EXPECT_EQ(told(), "done 2:0 receive 0:0 disconnect 0:12 ");
}

// Peers have a second to take the last messages, and another one whenever they have taken something.
TEST_F(ConnectionTest, FarewellLastsAsLongAsMessagesArrive) {
  connect();
  establish();
  answer_connect();
  // Keeps the time at which the farewell began, since the end is computed from it whenever it is
  // asked for.
  const auto rest = [&, begin = alpha_.now] { return alpha_.core.farewell_ends(begin) - alpha_.now; };
  acknowledge(2);
  // These get the sequence numbers 4 to 6, so 7 is for what comes after them.
  for (int i = 0; i < 3; ++i) send(0);
  alpha_.core.home().timers.send = 2000;
  alpha_.core.stop(zelkretConnectionLost);
  alpha_.take_sent();
  EXPECT_EQ(rest(), 1000);
  alpha_.now += 900;
  acknowledge(3);  // the question for interfaces, no message
  EXPECT_EQ(rest(), 100);
  acknowledge(4);
  EXPECT_EQ(rest(), 1000);
  EXPECT_FALSE(alpha_.core.is_quiet());
  alpha_.now += 900;
  acknowledge(5);
  alpha_.now += 900;
  // It is 2700 ms after the beginning. Another full second would end at 3700, but the end stays at
  // 3000, so 300 remain.
  acknowledge(6);
  EXPECT_EQ(rest(), 300);  // not for ever
  acknowledge(7);
  EXPECT_TRUE(alpha_.core.is_quiet());
}

TEST_F(ConnectionTest, FarewellWaitsForAHostThatHasJustBeenCalled) {
  alpha_.submit({Request::kEnter, kEndpoint});
  alpha_.submit(
      {Request::kSend, kEndpoint, 0, {"beta", "ha", "server"}, {}, Request::for_sending("x", true)});
  alpha_.take_sent();
  alpha_.core.stop(zelkretConnectionLost);
  // The host hasn't answered the greeting yet, and the message for it must keep the farewell open
  // all the same. Once it has been acknowledged, nothing holds the process any longer.
  EXPECT_FALSE(alpha_.core.is_quiet());
  establish();
  acknowledge(3);
  EXPECT_TRUE(alpha_.core.is_quiet());
}

TEST_F(ConnectionTest, NobodyConnectsToAProcessThatEnds) {
  alpha_.submit({Request::kEnter, kEndpoint});
  alpha_.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  establish(0);
  alpha_.core.stop(zelkretConnectionLost);
  say(connect_to("server"));
  // The port is still there, but the Connect makes no second endpoint.
  EXPECT_EQ(alpha_.core.counts().endpoints, 1u);
}

// An endpoint may have both, a port and a connection of its own.
TEST_F(ConnectionTest, PortOutlivesTheConnectionOfItsEndpoint) {
  connect();
  alpha_.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  establish();
  answer_connect();
  // Ends the connection and not the port: messages to "server" still arrive, and a Connect to it
  // makes a second endpoint.
  say(little(5, 4) + little(0, 4) + little(kRemote, 8) + little(kEndpoint, 8));
  EXPECT_EQ(told(), "disconnect 0:12 ");
  say(little(2, 4) + little(216, 4) + field("", 64) + field("server", 64) + "data");
  EXPECT_EQ(told(), "receive 0:0 ");
  say(connect_to("server"));
  EXPECT_EQ(alpha_.core.counts().endpoints, 2u);
}

TEST_F(ConnectionTest, ConnectWaitsForItsPort) {
  // Its own side is 0, as no endpoint here belongs to a Connect that is refused.
  const std::string refusal = little(5, 4) + little(0, 4) + little(0, 8) + little(kRemote, 8);
  alpha_.submit({Request::kEnter, kEndpoint});
  establish(0);
  say(connect_to("server"));
  say(connect_to("nowhere"));
  // Nobody listens yet. Both Connects wait, and neither makes an endpoint.
  wait(5000);
  EXPECT_EQ(alpha_.core.counts().endpoints, 1u);
  alpha_.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  EXPECT_THAT(bodies(alpha_.take_sent()), Not(Contains(refusal)));
  EXPECT_EQ(alpha_.core.counts().endpoints, 2u);
  // Together with the first 5000 ms this is the whole time for connecting. "server" was taken in
  // between, while "nowhere" has had no listener and is refused.
  wait(Timers().connect - 5000);
  acknowledge(2);  // has been silent for long
  EXPECT_THAT(bodies(alpha_.take_sent()), Contains(refusal));

  alpha_.has_group = false;
  say(connect_to("server"));
  EXPECT_THAT(bodies(alpha_.take_sent()), Contains(refusal)) << "at once";
}

// Anybody can send such, as long as messages may be.
TEST_F(ConnectionTest, WhatComesBehindAWaitingConnectIsNotKept) {
  establish(0);
  const size_t before = mallinfo2().uordblks;
  // The tails add up to 4 MB and the port is never opened, so the Connects stay waiting. Less than
  // 1 MB of growth shows that the tails were dropped.
  for (int i = 0; i < 400; ++i) say(connect_to("nowhere") + std::string(10000, 'x'));
  EXPECT_LT(mallinfo2().uordblks, before + 1'000'000);
}

TEST_F(ConnectionTest, ProcessCannotReachItself) {
  alpha_.submit({Request::kEnter, kEndpoint});
  alpha_.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  // Capital letters in the name of the own host don't help. Both requests are refused with 29.
  alpha_.submit({Request::kConnect, kEndpoint, 1, {"Alpha", "ha", "server"}});
  alpha_.submit(
      {Request::kSend, kEndpoint, 2, {"alpha", "ha", "server"}, {}, Request::for_sending("", true)});
  EXPECT_EQ(told(), "connect 1:29 send 2:29 ");
}

// The peer has been told of a connection that nobody here will ever hear of.
TEST_F(ConnectionTest, ListenerThatClosesEndsWhatItWasTaking) {
  alpha_.submit({Request::kEnter, kEndpoint});
  alpha_.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  establish(0);
  say(connect_to("server"));
  alpha_.take_sent();
  alpha_.submit({Request::kClose, kEndpoint});
  // One event for the listener and one for the endpoint 1001 that nobody had accepted. The peer
  // gets a Disconnect from 1001, as it knows that number.
  EXPECT_EQ(told(), "closed 0:0 closed 0:0 ");
  acknowledge(2);
  EXPECT_EQ(readable(alpha_.take_sent().at(0).substr(80)),
            readable(little(5, 4) + little(0, 4) + little(1001, 8) + little(kRemote, 8)));
  EXPECT_EQ(told(), "");
}

TEST_F(ConnectionTest, TracesTellInWhichPacketAMessageCame) {
  const auto output = std::make_shared<TraceOutput>();
  output->components.fill(reinterpret_cast<clsdcid*>(&alpha_));  // any but null
  output->writer = keep_line;
  const LibraryContext library(output, 5, 0);
  alpha_.core.home().work = Work(library);
  establish(0);
  // The first message has sequence number 2 and the next one 3. The traced length is four more
  // than the one in the message: 108 for 104, and 220 for 216.
  say(little(1, 4) + little(104, 4) + little(kRemote, 8) + little(kEndpoint, 8) + "data");
  say(little(2, 4) + little(216, 4) + field("client", 64) + field("server", 64) + "data");
  expect_in_order(std::exchange(traced_lines.text, {}),
                  {"srcCid 00000000-00000063, dstCid 00000000-00000007, len 108, seqNo 2 }",
                   "srcPort 'client', dstPort 'server', len 220, seqNo 3 }"});
}

// There it lives until the daemon says something else.
TEST_F(ConnectionTest, SilentPeerIsReportedWhereADaemonIs) {
  const auto output = std::make_shared<TraceOutput>();
  output->components.fill(reinterpret_cast<clsdcid*>(&alpha_));  // any but null
  output->writer = keep_line;
  const LibraryContext library(output, 3, 0);
  alpha_.core.home().work = Work(library);
  // Without this role of its own, the core keeps the peer through 700 seconds of silence and
  // reports the growing idle time in its traces.
  alpha_.core.home().is_bootstrap = false;
  establish(0);
  acknowledge(1);
  wait(700000);
  const std::string lines = std::exchange(traced_lines.text, {});
  expect_in_order(lines, {"connection to node idle for 5001 ms", "connection to node idle for 10002 ms"});
  EXPECT_EQ(alpha_.core.counts().peers, 1u);
}

TEST_F(ConnectionTest, PeerBehindTheLastLostInterfaceIsReported) {
  const auto output = std::make_shared<TraceOutput>();
  output->components.fill(reinterpret_cast<clsdcid*>(&alpha_));  // any but null
  output->writer = keep_line;
  const LibraryContext library(output, 0, 0);
  alpha_.core.home().work = Work(library);
  establish(0);
  const std::string interface =
      field("10.0.0.2:2001", 32) + field("10.0.0.0", 32) + field("255.255.255.0", 32);
  alpha_.hear(packet({.type = 8, .sequence = 2, .last_sequence = 1, .to = kOwn, .from = kBeta},
                     little(1, 4) + interface + little(0, 4)));
  // The peer's one interface was reached through this local one, so no way to it is left.
  alpha_.core.remove_local(alpha_.core.home().locals.front()->what);
  expect_in_order(std::exchange(traced_lines.text, {}),
                  {"forcing interface purge due to loss of all comms node ", "host 'beta'"});
}

/// One for a host that is away, for instance.
TEST(SendsTest, MessageThatStaysLeavesNoRoomForThoseThatPassIt) {
  Sends sends;
  const auto pass = [&, other = std::make_shared<Parcel>(PacketType::send, "")] {
    // Room is made before the message is added, so that a lack of memory shows here and not
    // halfway through.
    sends.make_room();
    sends.add(other);
    sends.remove(*other);
  };
  sends.make_room();
  sends.add(std::make_shared<Parcel>(PacketType::send, ""));
  // Lets the storage reach its lasting size while memory can still be had.
  for (int i = 0; i < 10; ++i) pass();
  const std::function<bool()> always = [] { return true; };
  // From here on allocations fail. The thousand messages that pass must reuse the room of those
  // before them, although one in front stays.
  const LittleMemory none(always);
  for (int i = 0; i < 1000; ++i) EXPECT_NO_THROW(pass());
  EXPECT_EQ(sends.size(), 1u);
}

}  // namespace
}  // namespace qvx::zelk::ha

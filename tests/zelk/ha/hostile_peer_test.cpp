#include <gmock/gmock.h>

#include "qvx/zelk_codes.h"
#include "support/short_of_memory.h"
#include "zelk/ha/configuration.h"
#include "zelk/ha/lone_core.h"

namespace qvx::zelk::ha {
namespace {

using testing::IsEmpty;

constexpr uint64_t kOwn = LoneCore::kInstance | 0x22222222, kBeta = 0xbbbb000000000001,
                   kGamma = 0xcccc000000000001;
constexpr uint64_t kOwnForGamma = LoneCore::kInstance | 0x33333333;
constexpr EndpointId kListener = 7, kAccepted = 1001, kRemote = 99;

/// Host "beta" has a connection to this one, and host "gamma" is known too.
class HostilePeerTest : public testing::Test {
 protected:
  HostilePeerTest() {
    alpha_.submit({Request::kEnter, kListener});
    alpha_.submit({Request::kListen, kListener, 0, {}, "server"});
    alpha_.establish(0, kBeta);
    alpha_.establish(0, kGamma, "gamma");
    from_beta(little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(kRemote, 8) +
              little(1, 8));
    alpha_.take_sent();
    alpha_.hear(packet({.type = 3, .last_sequence = 9, .to = kOwn, .from = kBeta}));
    alpha_.hear(packet({.type = 3, .last_sequence = 2, .to = kOwn, .from = kBeta}));
    alpha_.submit({Request::kAccept, kAccepted});
    const std::vector<Event> events = alpha_.core.take_events();
    EXPECT_EQ(events.size(), 1u);
  }

  void from_beta(const std::string& message, uint32_t last_sequence = 1) {
    alpha_.hear(packet(
        {.type = 1, .sequence = ++sequence_, .last_sequence = last_sequence, .to = kOwn, .from = kBeta},
        message));
  }

  /// What an owner is told, as one text.
  std::string told() {
    std::string text;
    for (const Event& event : alpha_.core.take_events())
      text += format("%u:%u:%s ", event.type, event.code, std::string(event.data()).c_str());
    return text;
  }

  LoneCore alpha_;
  uint32_t sequence_ = 1;
};

std::string send(EndpointId from, EndpointId to, const std::string& data, uint32_t offset = 104) {
  return little(1, 4) + little(offset, 4) + little(from, 8) + little(to, 8) + data;
}

std::string connect(EndpointId from) {
  return little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(from, 8) + little(1, 8);
}

TEST_F(HostilePeerTest, BrokenMessagesAreDropped) {
  const std::string port(64, 'p');
  const std::pair<std::string, std::string> cases[] = {
      {send(kRemote, kAccepted, "fine"), "1:0:fine "},
      {send(kRemote, kAccepted, "skipped", 107), "1:0:pped "},
      {send(kRemote, kAccepted, "", 104), "1:0: "},
      {send(kRemote, kAccepted, "offset before the data", 103), ""},
      {send(kRemote, kAccepted, "offset behind the end", 200), ""},
      {send(kRemote, kAccepted, "no offset", 0), ""},
      {send(kRemote + 1, kAccepted, "not the other end"), ""},
      {send(kRemote, 12345, "to nobody"), ""},
      {send(kRemote, kAccepted, "").substr(0, 23), ""},
      {"", ""},
      {little(6, 4) + little(0, 4) + little(kRemote, 8) + little(kAccepted, 8), ""},
      {little(2, 4) + little(216, 4) + field("me", 64) + field("server", 64) + "to a port", "1:0:to a port "},
      {little(2, 4) + little(216, 4) + field("me", 64) + port + "no end", ""},
      {little(2, 4) + little(216, 4) + port + field("server", 64) + "no end", ""},
      {little(2, 4) + little(216, 4) + field("me", 64) + field("server", 63), ""},
      {little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(1, 8) + little(1, 7), ""},
      {little(5, 4) + little(0, 4) + little(kRemote + 1, 8) + little(kAccepted, 8), ""},
      {little(5, 4) + little(0, 4) + little(kRemote, 8) + little(kAccepted, 7), ""},
      {little(5, 4) + little(0, 4) + little(kRemote, 8) + little(kAccepted, 8), "4:12: "},
  };
  for (const auto& [message, expected] : cases) {
    from_beta(message, 2);
    EXPECT_EQ(told(), expected) << readable(message);
  }
}

TEST_F(HostilePeerTest, OthersCannotEndOrUseAConnection) {
  const std::string disconnect = little(5, 4) + little(0, 4) + little(kRemote, 8) + little(kAccepted, 8);
  const HandwrittenHeader from_gamma{
      .type = 1, .sequence = 2, .last_sequence = 1, .to = kOwnForGamma, .from = kGamma};
  alpha_.hear(packet(from_gamma, send(kRemote, kAccepted, "x")));
  HandwrittenHeader next = from_gamma;
  next.sequence = 3;
  alpha_.hear(packet(next, disconnect));
  EXPECT_EQ(told(), "");
  from_beta(disconnect, 2);
  EXPECT_EQ(told(), "4:12: ");
}

// Whoever can send a datagram can name any host in it. Only the peer itself learns our identifier.
TEST_F(HostilePeerTest, ForgedGreetingEndsNothing) {
  alpha_.establish(0, 0xdddd000000000001);
  alpha_.establish(kOwnForGamma, 0xdddd000000000001);
  EXPECT_EQ(told(), "");
  from_beta(send(kRemote, kAccepted, "still here"), 2);
  EXPECT_EQ(told(), "1:0:still here ");
  alpha_.establish(kOwn, 0xdddd000000000001);  // beta has begun anew
  EXPECT_EQ(told(), "4:30: ");
}

TEST_F(HostilePeerTest, BrokenPacketsChangeNothing) {
  const HandwrittenHeader header{.type = 1, .sequence = 3, .last_sequence = 2, .to = kOwn, .from = kBeta};
  const std::string body = send(kRemote, kAccepted, "data"), whole = packet(header, body);
  const auto changed = [&](size_t at, const std::string& bytes) {
    return std::string(whole).replace(at, bytes.size(), bytes);
  };
  const auto fragment = [&](uint16_t length, uint16_t number, uint16_t count) {
    HandwrittenHeader part = header;
    part.flags = 4, part.fragment_message = 1;
    part.fragment_length = length, part.fragment = number, part.fragment_count = count;
    return packet(part, body);
  };
  const auto of_type = [&](uint32_t type, const std::string& body) {
    HandwrittenHeader other = header;
    other.type = type;
    return packet(other, body);
  };
  const std::string greeting = establish_body("delta", "alpha");
  const std::string cases[] = {
      "",
      whole.substr(0, 79),
      whole.substr(0, whole.size() - 1),
      whole + "x",
      packet(header, send(kRemote, kAccepted, std::string(10161 - 24, 'x'))),
      changed(0, "ZHLb"),
      changed(8, big(0x0B100000)),
      changed(12, big(80)),
      changed(48, little(kOwn + 1, 8)),
      changed(56, little(kBeta + 1, 8)),
      changed(56, little(LoneCore::kInstance + 5, 8)),
      of_type(2, body),
      of_type(6, body),
      of_type(12, body),
      fragment(uint16_t(body.size() + 1), 1, 2),
      fragment(uint16_t(body.size()), 0, 2),
      fragment(uint16_t(body.size()), 3, 2),
      of_type(4, greeting.substr(0, greeting.size() - 1)),
      of_type(4, std::string(256, 'x') + greeting.substr(256)),
      of_type(4, establish_body("delta", "alpha", "other")),
      of_type(4, establish_body("delta", "epsilon")),
      of_type(8, ""),
      of_type(8, little(2, 4) + std::string(96, '\0')),
      of_type(8, little(UINT32_MAX, 4) + std::string(96, '\0')),
  };
  const std::string before = alpha_.core.text();
  for (const std::string& datagram : cases) {
    alpha_.hear(datagram);
    EXPECT_EQ(alpha_.core.text(), before) << readable(datagram);
  }
  EXPECT_EQ(told(), "");
  alpha_.hear(whole);
  EXPECT_EQ(told(), "1:0:data ");
  EXPECT_NE(alpha_.core.text(), before);
}

// Its numbers count from 1 again, so what came under its old identifier must not hide them.
TEST_F(HostilePeerTest, PeerMayBeginAnewBeforeItKnowsUs) {
  const std::string greeting = establish_body("delta", "alpha");
  const uint64_t own = LoneCore::kInstance | 0x66666666, first = 0xdddd000000000001,
                 second = 0xdddd000000000002;
  for (uint32_t number = 1; number <= 3; ++number)
    alpha_.hear(packet({.type = 4, .sequence = number, .from = first}, greeting));
  alpha_.hear(packet({.type = 4, .sequence = 1, .from = second}, greeting));
  const std::string message = little(2, 4) + little(216, 4) + field("", 64) + field("server", 64) + "hello";
  alpha_.hear(packet({.type = 1, .sequence = 2, .to = own, .from = second}, message));
  EXPECT_EQ(told(), "1:0:hello ");
}

TEST_F(HostilePeerTest, InterfacesThatMakeNoSenseArePassedOver) {
  const auto entry = [](const std::string& address) {
    return field(address, 32) + field("10.0.0.0", 32) + field("255.255.255.0", 32);
  };
  const std::string list =
      little(4, 4) + entry("nonsense") + entry("8.8.8.8:53") + entry("10.0.0.2:2001") + std::string(96, 'x');
  alpha_.hear(packet({.type = 8, .sequence = 3, .last_sequence = 2, .to = kOwn, .from = kBeta}, list));
  alpha_.take_sent();
  for (int i = 0; i < 3; ++i)  // each path has its turn
    alpha_.submit({Request::kSend, kAccepted, 0, {}, {}, Request::for_sending("x", false)});
  while (alpha_.core.due() <= alpha_.now) alpha_.core.tick(alpha_.now);
  ASSERT_EQ(alpha_.sent.size(), 3u);
  for (const auto& [to, datagram] : alpha_.sent) EXPECT_EQ(to, "10.0.0.2:2001");
}

// Forged names take no room from those who live, and each costs little.
TEST_F(HostilePeerTest, StrangersAreForgottenForNewOnes) {
  for (int i = 0; i < 1000; ++i) alpha_.establish(0, 0xeeee000000000001 + uint64_t(i), format("host%d", i));
  EXPECT_EQ(alpha_.core.counts().peers, 1 + 256u);  // beta, and those who only greeted
  alpha_.take_sent();
  alpha_.establish(0, 0xdddd000000000001, "delta");
  EXPECT_EQ(alpha_.take_sent().size(), 1u);
  from_beta(send(kRemote, kAccepted, "still here"), 2);
  EXPECT_EQ(told(), "1:0:still here ");
}

// He answers for all of them, and keeps a connection on each.
TEST_F(HostilePeerTest, HostWithManyNamesLeavesRoomForOthers) {
  const auto greet = [&](uint64_t id, const std::string& from) {
    const size_t known = alpha_.core.counts().peers;
    const std::string body = establish_body(format("host%u", unsigned(id)), "alpha");
    alpha_.hear(packet({.type = 4, .sequence = 1, .from = id}, body), from);
    const uint64_t own = LoneCore::kInstance | alpha_.numbers * 0x11111111;
    alpha_.hear(packet({.type = 1, .sequence = 2, .to = own, .from = id}, connect(kRemote)), from);
    return alpha_.core.counts().peers > known;
  };
  uint64_t id = 1;
  while (id < 5000 && greet(id, "10.0.0.4:2000")) ++id;
  EXPECT_LE(id, 2048u);
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(greet(++id, "10.0.0.5:2000")) << i;
}

TEST_F(HostilePeerTest, ChangingIdentifiersAreNotAnsweredOneByOne) {
  for (int i = 0; i < 100; ++i) {
    alpha_.establish(0, 0xdddd000000000001 + uint64_t(i), "delta");
    while (alpha_.core.due() <= alpha_.now) alpha_.core.tick(alpha_.now);
  }
  const std::vector<std::string> sent = alpha_.take_sent();
  EXPECT_EQ(std::count_if(sent.begin(), sent.end(),
                          [](const std::string& packet) { return packet.substr(16, 4) == big(4); }),
            1);
}

// What is said to a peer waits until it acknowledges, and it may never do so.
TEST_F(HostilePeerTest, QuestionsWithoutAcknowledgementsAddUpToLittle) {
  const std::string connect =
      little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(kRemote, 8) + little(1, 8);
  const std::string surprise =
      little(4, 4) + little(0, 4) + little(5, 8) + little(6, 8) + little(7, 8) + field("", 64);
  for (int i = 0; i < 20000; ++i) {
    from_beta(connect);
    from_beta(surprise);
    alpha_.hear(packet({.type = 7, .sequence = ++sequence_, .last_sequence = 1, .to = kOwn, .from = kBeta}));
  }
  const auto beta = alpha_.core.find(kAccepted)->peer;
  EXPECT_LE(beta->outgoing.waiting(), 16385u);
  EXPECT_LE(alpha_.core.counts().endpoints, 16386u);
  alpha_.take_sent();
  alpha_.now += Timers().connect + 1;
  alpha_.take_sent();
  EXPECT_EQ(alpha_.core.counts().endpoints, 2u);
}

TEST_F(HostilePeerTest, NoAddressTakesAllConnections) {
  alpha_.core.home().most_accepted = 8;
  const auto endpoints = [&] { return alpha_.core.counts().endpoints - 1; };
  for (EndpointId id = 1; id < 10; ++id) from_beta(connect(id));
  EXPECT_EQ(endpoints(), 4u);
  for (uint32_t id = 1; id < 10; ++id)
    alpha_.hear(
        packet({.type = 1, .sequence = 1 + id, .last_sequence = 1, .to = kOwnForGamma, .from = kGamma},
               connect(id)),
        id < 5 ? "10.0.0.2:3000" : "10.0.0.3:2000");  // first it is another name of the same host
  EXPECT_EQ(endpoints(), 6u);

  const auto beta = alpha_.core.find(kAccepted)->peer;
  alpha_.submit({Request::kClose, kAccepted});
  alpha_.submit({Request::kClose, kAccepted + 1});
  from_beta(connect(50));
  from_beta(connect(51));
  EXPECT_EQ(endpoints(), 5u);
  std::vector<std::string> answers;
  beta->outgoing.for_each([&](const auto& parcel) { answers.push_back(parcel->body); });
  EXPECT_THAT(answers, testing::Contains(little(5, 4) + little(0, 4) + little(0, 8) + little(51, 8)));
}

TEST_F(HostilePeerTest, RefusedConnectEndsAtOnce) {
  alpha_.submit({Request::kEnter, 50});
  alpha_.submit({Request::kConnect, 50, 1, {"beta", "ha", "server"}});
  from_beta(little(5, 4) + little(0, 4) + little(0, 8) + little(50, 8));
  EXPECT_EQ(told(), "2:12: 4:12: ");
}

TEST_F(HostilePeerTest, OwnerWhoDoesNotAcceptIsNotBuriedInData) {
  alpha_.core.home().most_held = 64 << 20;
  for (EndpointId id = 1; id <= 2; ++id) {  // the second begins with nothing
    from_beta(connect(id));
    alpha_.take_sent();
    const Endpoint& early = *alpha_.core.find(kAccepted + id);
    const std::string message = send(id, early.id, std::string(10000, 'x'));
    int taken = 0;
    for (; early.state == Endpoint::kConnected && taken < 10000; ++taken)
      from_beta(message, early.peer->outgoing.last_number());
    EXPECT_GT(taken, 6000);
    EXPECT_LT(taken, 7000);
  }
  from_beta(send(kRemote, kAccepted, "still here"), 2);
  EXPECT_THAT(told(), testing::HasSubstr("1:0:still here "));
}

// A message may have 65,535 parts, and its last may never come.
TEST_F(HostilePeerTest, WhoSendsTheLargestHalfMessageIsGivenUp) {
  alpha_.core.home().most_unfinished = 1000000;
  const std::string part(10160, 'x');
  const auto fragment = [&](uint32_t sequence, uint16_t number, uint64_t own, uint64_t other) {
    alpha_.hear(packet({.type = 1,
                        .sequence = sequence,
                        .last_sequence = 1,
                        .to = own,
                        .from = other,
                        .fragment_message = 1,
                        .fragment_count = 65535,
                        .fragment_length = 10160,
                        .fragment = number,
                        .flags = 4},
                       part));
  };
  for (uint16_t number = 1; number <= 90; ++number) fragment(number + 1u, number, kOwnForGamma, kGamma);
  EXPECT_EQ(alpha_.core.counts().peers, 2u);
  for (uint16_t number = 1; number <= 20; ++number) fragment(++sequence_, number, kOwn, kBeta);
  EXPECT_EQ(alpha_.core.counts().peers, 1u);
  EXPECT_EQ(told(), "");
  EXPECT_NE(alpha_.core.find(kAccepted)->peer, nullptr);
}

TEST_F(HostilePeerTest, EarlyPacketsTakeNoMemoryWithoutEnd) {
  alpha_.core.home().most_unfinished = 15000;
  const auto early = [&](uint32_t sequence) {
    alpha_.hear(
        packet({.type = 1, .sequence = sequence, .last_sequence = 1, .to = kOwnForGamma, .from = kGamma},
               std::string(10160, 'x')));
  };
  early(12);
  EXPECT_EQ(alpha_.core.counts().peers, 2u);
  early(60);
  EXPECT_EQ(alpha_.core.counts().peers, 1u);
}

// The daemon has been asked about each of them, and must not be asked at the speed of packets.
TEST_F(HostilePeerTest, StrangersWhomTheDaemonDoesNotKnowMakeRoom) {
  alpha_.core.home().is_bootstrap = false;
  alpha_.core.take_errands();
  for (int i = 0; i < 1000; ++i) alpha_.establish(0, 0xeeee000000000001 + uint64_t(i), format("host%d", i));
  EXPECT_EQ(alpha_.core.take_errands().size(), 255u);
  alpha_.establish(0, 0xdddd000000000001, "delta");
  EXPECT_THAT(alpha_.core.take_errands(), IsEmpty());
  alpha_.core.could_not_monitor("host7", "ha");
  alpha_.establish(0, 0xdddd000000000001, "delta");
  EXPECT_EQ(alpha_.core.take_errands().size(), 1u);
}

int lines;
QVX_PRINTF(4, 5) void count_line(void*, void*, uint32_t, const char*, ...) { ++lines; }

TEST_F(HostilePeerTest, StrangersDoNotFillTheLogs) {
  const auto output = std::make_shared<TraceOutput>();
  output->components.fill(reinterpret_cast<clsdcid*>(&lines));  // any but null
  output->writer = count_line;
  const LibraryContext library(output, 2, 0);
  alpha_.core.home().work = Work(library);
  const auto lines_after_flood = [&] {
    lines = 0;
    for (int i = 0; i < 1000; ++i) {
      alpha_.hear("nonsense");
      alpha_.establish(0, 0xeeee000000000001 + uint64_t(i), format("host%d", i));
    }
    return lines;
  };
  EXPECT_GT(lines_after_flood(), 100);
  EXPECT_LT(lines_after_flood(), 10);
  alpha_.now += 30'000;
  EXPECT_LT(lines_after_flood(), 10);
  alpha_.now += 60'000;
  const int next_minute = lines_after_flood();
  EXPECT_GT(next_minute, 100);
  EXPECT_LT(next_minute, 500);
}

TEST_F(HostilePeerTest, TimersOfNothingLeavePauses) {
  Timers& timers = alpha_.core.home().timers;
  timers.retry = timers.sign_of_life = timers.idle = timers.interface_request = timers.balance = 0;
  timers = paced(timers);
  for (int i = 0; i < 10; ++i) alpha_.core.tick(alpha_.now);
  EXPECT_GT(alpha_.core.due(), alpha_.now);
}

// It would be sent for ever, and nothing behind it would arrive.
TEST_F(HostilePeerTest, PacketThatNeverFindsMemoryEndsThePeer) {
  const std::string body = send(kRemote, kAccepted, std::string(1000, 'x'));
  const Address from = LoneCore::address("10.0.0.2:2000");
  const auto receive = [&](uint32_t sequence, bool has_memory) {
    const std::string datagram =
        packet({.type = 1, .sequence = sequence, .last_sequence = 2, .to = kOwn, .from = kBeta}, body);
    const std::function<bool()> fails = [&] { return !has_memory; };
    const LittleMemory memory(fails);
    alpha_.core.received({datagram.data(), datagram.size()}, 1, from, alpha_.now);
  };
  receive(3, false);
  receive(3, true);
  EXPECT_THAT(told(), testing::StartsWith("1:0:xxx"));
  for (int second = 0; second <= 31; ++second, alpha_.now += 1000) {
    EXPECT_EQ(told(), "");
    receive(4, false);
    alpha_.take_sent();
  }
  EXPECT_EQ(told(), "4:30: ");
}

TEST_F(HostilePeerTest, AnotherHostOfThisNameEndsTheProcess) {
  EXPECT_EXIT(alpha_.establish(0, 0xdddd000000000001, "alpha"), testing::KilledBySignal(SIGABRT), "");
}

}  // namespace
}  // namespace qvx::zelk::ha

#include <gmock/gmock.h>

#include "qvx/zelk_codes.h"
#include "zelk/ha/lone_core.h"

// Every packet byte for byte, written by hand: peers are built to the same tables by others.

namespace qvx::zelk::ha {
namespace {

using testing::IsEmpty;

constexpr uint64_t kOwn = LoneCore::kInstance | 0x22222222, kBeta = 0xbbbb000000000001;
constexpr EndpointId kEndpoint = 7, kRemote = 0x1234567890;

void expect_sent(LoneCore& core, const std::vector<std::string>& packets) {
  const std::vector<std::string> sent = core.take_sent();
  ASSERT_EQ(sent.size(), packets.size());
  for (size_t i = 0; i < sent.size(); ++i) EXPECT_EQ(readable(sent[i]), readable(packets[i]));
}

std::string connect_body(uint64_t cookie) {
  return little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(kEndpoint, 8) +
         little(cookie, 8);
}
std::string connect_ack_body(uint64_t cookie) {
  return little(4, 4) + little(0, 4) + little(kEndpoint, 8) + little(kRemote, 8) + little(cookie, 8) +
         field("server/1", 64);
}
std::string send_body(const std::string& data) {
  return little(1, 4) + little(104, 4) + little(kEndpoint, 8) + little(kRemote, 8) + data;
}
std::string send_to_body(const std::string& data) {
  return little(2, 4) + little(216, 4) + field("", 64) + field("server", 64) + data;
}

TEST(WireTest, PacketsHaveTheirFixedForm) {
  LoneCore alpha;
  alpha.submit({Request::kEnter, kEndpoint});
  alpha.submit({Request::kConnect, kEndpoint, 1, {"beta", "ha", "server"}});
  expect_sent(alpha,
              {packet({.type = 4, .sequence = 1, .min_ack = 1, .send_time = 5000, .from = kOwn, .flags = 1},
                      establish_body("alpha", "beta"))});

  // Once the peer is known, the message goes, and the peer is asked for its interfaces. Each header says what
  // has arrived, and how long the peer's clock has gone on here.
  alpha.now += 3;
  alpha.hear(packet({.type = 4,
                     .sequence = 1,
                     .last_sequence = 1,
                     .min_ack = 1,
                     .send_time = 77,
                     .to = kOwn,
                     .from = kBeta},
                    establish_body("beta", "alpha")));
  alpha.now += 2;
  expect_sent(alpha, {packet({.type = 1,
                              .sequence = 2,
                              .transmission = 1,
                              .last_sequence = 1,
                              .last_ack = 1,
                              .min_ack = 2,
                              .send_time = 5005,
                              .echo_time = 79,
                              .to = kBeta,
                              .from = kOwn,
                              .flags = 1},
                             connect_body(1)),
                      packet({.type = 7,
                              .sequence = 3,
                              .transmission = 2,
                              .last_sequence = 1,
                              .last_ack = 1,
                              .min_ack = 2,
                              .send_time = 5005,
                              .echo_time = 79,
                              .to = kBeta,
                              .from = kOwn,
                              .flags = 1})});

  // The peer takes the connection, tells its interfaces and asks for ours.
  const std::string interfaces = little(1, 4) + field("10.0.0.2:2000", 32) + field("10.0.0.0", 32) +
                                 field("255.255.255.0", 32) + little(0, 4);
  alpha.hear(packet({.type = 1, .sequence = 2, .last_sequence = 3, .min_ack = 2, .to = kOwn, .from = kBeta},
                    connect_ack_body(1)));
  alpha.hear(packet({.type = 8, .sequence = 3, .last_sequence = 3, .min_ack = 2, .to = kOwn, .from = kBeta},
                    interfaces));
  alpha.hear(packet({.type = 7, .sequence = 4, .last_sequence = 3, .min_ack = 2, .to = kOwn, .from = kBeta}));
  const std::string ours = little(1, 4) + field("10.0.0.1:1000", 32) + field("10.0.0.0", 32) +
                           field("255.255.255.0", 32) + little(0, 4);
  expect_sent(alpha, {packet({.type = 8,
                              .sequence = 4,
                              .transmission = 3,
                              .last_sequence = 4,
                              .last_ack = 3,
                              .min_ack = 4,
                              .send_time = 5005,
                              .to = kBeta,
                              .from = kOwn,
                              .flags = 1},
                             ours)});

  // Data, in one packet and in two.
  const std::string longer(1172 - 24 + 5, 'x');
  alpha.submit({Request::kSend, kEndpoint, 0, {}, {}, Request::for_sending("hello", false)});
  alpha.submit({Request::kSend, kEndpoint, 0, {}, {}, Request::for_sending(longer, false)});
  alpha.submit(
      {Request::kSend, kEndpoint, 0, {"beta", "ha", "server"}, {}, Request::for_sending("you", true)});
  const HandwrittenHeader header{.type = 1,
                                 .sequence = 5,
                                 .transmission = 4,
                                 .last_sequence = 4,
                                 .last_ack = 3,
                                 .min_ack = 4,
                                 .send_time = 5005,
                                 .to = kBeta,
                                 .from = kOwn,
                                 .flags = 1};
  HandwrittenHeader first = header, second = header, last = header;
  first.sequence = 6, first.transmission = 5, first.flags = 5;
  first.fragment_message = 1, first.fragment_count = 2, first.fragment_length = 1172, first.fragment = 1;
  second = first;
  second.sequence = 7, second.transmission = 6, second.fragment_length = 5, second.fragment = 2;
  last.sequence = 8, last.transmission = 7;
  const std::string whole = send_body(longer);
  expect_sent(alpha, {packet(header, send_body("hello")), packet(first, whole.substr(0, 1172)),
                      packet(second, whole.substr(1172)), packet(last, send_to_body("you"))});
}

TEST(WireTest, ConnectionsAreTakenAndEnded) {
  LoneCore alpha;
  alpha.submit({Request::kEnter, kEndpoint});
  alpha.submit({Request::kListen, kEndpoint, 0, {}, "server"});
  alpha.establish(0, kBeta);
  alpha.take_sent();
  const std::string connect = little(3, 4) + little(0, 4) + field("client", 64) + field("server", 64) +
                              little(99, 8) + little(0xc00c1e, 8);
  alpha.hear(packet({.type = 1, .sequence = 2, .last_sequence = 1, .min_ack = 2, .to = kOwn, .from = kBeta},
                    connect));
  const std::vector<std::string> answers = alpha.take_sent();
  const Endpoint& accepted = *alpha.core.find(1001);
  EXPECT_EQ(accepted.port, "server/3333-3333-4444-4444");
  const std::string ack = little(4, 4) + little(0, 4) + little(99, 8) + little(1001, 8) +
                          little(0xc00c1e, 8) + field(accepted.port, 64);
  EXPECT_EQ(answers.at(0).substr(80), ack);

  // When the answer has arrived, the listener's owner learns of it.
  EXPECT_THAT(alpha.core.take_events(), IsEmpty());
  alpha.hear(packet({.type = 3, .last_sequence = 2, .min_ack = 2, .to = kOwn, .from = kBeta}));
  const std::vector<Event> events = alpha.core.take_events();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].type, Event::kAccept);
  EXPECT_EQ(events[0].accepted, 1001u);

  alpha.take_sent();
  alpha.submit({Request::kClose, 1001});
  const std::string disconnect = little(5, 4) + little(0, 4) + little(1001, 8) + little(99, 8);
  const std::vector<std::string> last = alpha.take_sent();
  ASSERT_FALSE(last.empty());
  EXPECT_EQ(last.back().substr(80), disconnect);
}

}  // namespace
}  // namespace qvx::zelk::ha

#include <gtest/gtest.h>

#include <ctime>
#include <functional>

#include "qvx/zelk_codes.h"
#include "zelk/ha/lone_core.h"
#include "zelk/ha/simulation.h"

// What a process has to do with many others, of whom most are gone, and what it costs.

namespace qvx::zelk::ha {
namespace {

/// Three hosts on one network. Processes come and go on the second one, each under a name of its own.
class ManyClientsTest : public testing::Test {
 protected:
  /// Says how long that took.
  Millis connect_from(unsigned host) {
    simulation_.run(3);  // so that nothing more comes from before
    const uint64_t before = simulation_.received;
    simulation_.connect_from(host);
    return simulation_.time_until([&] { return simulation_.received > before; });
  }

  void come(int clients, bool end_orderly) {
    for (int client = 0; client < clients; ++client) {
      simulation_.replace_peer(format("client%d", ++last_client_));
      ASSERT_LE(connect_from(1), 20) << client;
      if (end_orderly) simulation_.end_peer();
    }
    simulation_.replace_peer("idle");
  }

  uint64_t datagrams_in(Millis time) {
    const uint64_t before = simulation_.datagrams;
    simulation_.run(time);
    return simulation_.datagrams - before;
  }

  Simulation simulation_{{1, true, 3, 1}};
  int last_client_ = 0;
};

TEST_F(ManyClientsTest, ThoseWhoAreGoneMakeRoom) {
  come(4200, true);
  EXPECT_LE(simulation_.counts().peers, 2048u);  // all came from one address
  EXPECT_LE(connect_from(2), 20);
}

TEST_F(ManyClientsTest, ThoseWhoAreGoneAreForgotten) {
  come(600, true);
  simulation_.run(6000);
  EXPECT_LE(datagrams_in(1000), 620u);
  simulation_.run(30000);
  EXPECT_LE(datagrams_in(1000), 20u);
  simulation_.run(30000);
  EXPECT_EQ(simulation_.counts().peers, 0u);
}

TEST_F(ManyClientsTest, RemindersGoOutByTurns) {
  come(2000, false);  // their connections stay
  simulation_.run(8000);
  EXPECT_EQ(simulation_.counts().peers, 2000u);
  EXPECT_LE(datagrams_in(1000), 1020u);
}

/// A listener with quiet connections to many hosts, whom the test plays. Measured is the process's own time,
/// so others don't count.
class CostTest : public testing::Test {
 protected:
  static constexpr EndpointId kListener = 7;

  CostTest() {
    alpha_.submit({Request::kEnter, kListener});
    alpha_.submit({Request::kListen, kListener, 0, {}, "server"});
  }

  static std::string connect(uint32_t id) {
    return little(3, 4) + little(0, 4) + field("", 64) + field("server", 64) + little(id, 8) + little(1, 8);
  }

  /// Each connection has its own number of the host's messages.
  void come(unsigned hosts, uint32_t connections) {
    for (const unsigned end = last_host_ + hosts; last_host_ < end;) {
      const unsigned host = ++last_host_;
      uint32_t last = 0;  // that it has heard
      const uint64_t other = uint64_t(0xbbbb) << 32 | host;
      alpha_.establish(0, other, format("host%u", host));
      const uint64_t own = LoneCore::kInstance | alpha_.numbers * 0x11111111;
      for (uint32_t id = 1; id <= connections; ++id) {
        alpha_.hear(packet({.type = 1, .sequence = 1 + id, .last_sequence = last, .to = own, .from = other},
                           connect(id)));
        for (const std::string& sent : alpha_.take_sent()) last = std::max(last, sequence_of(sent));
      }
      alpha_.hear(packet({.type = 3, .last_sequence = last, .to = own, .from = other}));
    }
    for (const Event& event : alpha_.core.take_events()) {
      if (event.type == Event::kAccept) accepted_.push_back(event.accepted);
    }
    ASSERT_EQ(accepted_.size(), hosts * connections);
  }

  static uint32_t sequence_of(const std::string& packet) {
    uint32_t number;
    packet.copy(reinterpret_cast<char*>(&number), sizeof number, 20);
    return number;
  }

  template <class Step>
  static double seconds_for(const Step& step) {
    const std::clock_t begin = std::clock();
    step();
    return double(std::clock() - begin) / CLOCKS_PER_SEC;
  }

  LoneCore alpha_;
  unsigned last_host_ = 0;
  std::vector<EndpointId> accepted_;
};

TEST_F(CostTest, QuietConnectionsCostNothing) {
  const double made = seconds_for([&] { come(2000, 8); });
  const double lived = seconds_for([&] {
    for (int second = 0; second < 4; ++second) {
      alpha_.now += 1000;
      alpha_.take_sent();
    }
  });
  EXPECT_LT(lived, made);
}

TEST_F(CostTest, PacketsCostTheSameBesideManyPeers) {
  const auto cost_of_packets = [&] {
    const std::string sign_of_life = packet({.type = 3,
                                             .last_sequence = 2,
                                             .to = LoneCore::kInstance | alpha_.numbers * 0x11111111,
                                             .from = uint64_t(0xbbbb) << 32 | last_host_});
    return seconds_for([&] {
      for (int i = 0; i < 20000; ++i) {
        alpha_.hear(sign_of_life);
        alpha_.take_sent();
      }
    });
  };
  come(1, 1);
  accepted_.clear();
  const double alone = cost_of_packets();
  come(2000, 1);
  EXPECT_LT(cost_of_packets(), 5 * alone);
}

/// A stranger connects in each millisecond, and never says that he has the answer.
TEST_F(CostTest, HalfOpenConnectionsEndAsQuicklyAsTheyBegin) {
  constexpr uint32_t kConnections = 16000;
  constexpr uint64_t kOther = 0xbbbb00000001;
  alpha_.establish(0, kOther, "stranger");
  const uint64_t own = LoneCore::kInstance | alpha_.numbers * 0x11111111;
  const double made = seconds_for([&] {
    for (uint32_t id = 1; id <= kConnections; ++id, ++alpha_.now) {
      alpha_.hear(packet({.type = 1, .sequence = 1 + id, .to = own, .from = kOther}, connect(id)));
      alpha_.take_sent();
    }
  });
  ASSERT_EQ(alpha_.core.counts().endpoints, 1 + kConnections);
  alpha_.now += Timers().connect - kConnections;
  const double ended = seconds_for([&] {
    for (uint32_t passed = 0; passed <= kConnections; ++passed, ++alpha_.now) alpha_.take_sent();
  });
  EXPECT_LE(alpha_.core.counts().endpoints, 21u);
  EXPECT_LT(ended, 12 * made);  // 2 to 6 on a busy machine, 30 when each one costs a walk over all
}

TEST_F(CostTest, ConnectionsEndAsQuicklyAsTheyBegin) {
  const auto forget_peer = [&] { alpha_.core.invalidate(format("host%u", last_host_), "ha", alpha_.now); };
  const std::pair<const char*, std::function<void()>> ends[] = {
      {"the peer", forget_peer},
      {"each one", [] {}},
      {"this process", [&] { alpha_.core.stop(zelkretConnectionLost); }},
  };
  for (const auto& [who, end] : ends) {
    const double made = seconds_for([&] { come(1, 16000); });
    for (const EndpointId id : accepted_) {
      alpha_.submit({Request::kAccept, id});
      alpha_.submit({Request::kSend, id, 0, {}, {}, Request::for_sending("not acknowledged", false)});
    }
    const double ended = seconds_for([&] {
      end();
      for (const EndpointId id : std::exchange(accepted_, {})) alpha_.submit({Request::kClose, id});
    });
    EXPECT_LT(ended, 6 * made) << who;
    forget_peer();
  }
}

}  // namespace
}  // namespace qvx::zelk::ha

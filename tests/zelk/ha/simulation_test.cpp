/*
 * Drives simulated hosts through random mishaps and through scripted outages, and checks that
 * connections and messages come out right. The random tests go through many seeds, repair
 * everything, and then require that both ends agree and nothing is left over. The others cut
 * networks or restart a host and limit how long messages may take. All times are on the simulated
 * clock, so the speed of the machine doesn't matter.
 */
#include "zelk/ha/simulation.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/environment.h"
#include "platform/text.h"

namespace qvx::zelk::ha {
namespace {

/// HA_SEEDS asks for more runs than the few hundred of every day, HA_FIRST_SEED for others, and HA_SHOW for
/// the packets from some millisecond on.
uint32_t number_from(const char* name, uint32_t otherwise) {
  const char* const text = std::getenv(name);
  // Text that isn't a number counts like a variable that isn't set.
  return text ? to_number<uint32_t>(text).value_or(otherwise) : otherwise;
}

struct Case {
  const char* name;
  Simulation::Plan plan;
};
// GoogleTest finds this by its name and the argument's type, and prints a case by it instead of
// its bytes.
void PrintTo(const Case& value, std::ostream* out) { *out << value.name; }

class SimulationTest : public testing::TestWithParam<Case> {};

TEST_P(SimulationTest, ConnectionsSurviveOrEndOnBothSides) {
  uint64_t connected = 0, received = 0, restarts = 0;
  const uint32_t first = number_from("HA_FIRST_SEED", 1), count = number_from("HA_SEEDS", 50);
  for (uint32_t seed = first; seed < first + count; ++seed) {
    Simulation::Plan plan = GetParam().plan;
    plan.seed = seed;
    if (std::getenv("HA_SHOW")) plan.shown_from = number_from("HA_SHOW", 0);
    Simulation simulation(plan);
    simulation.rage(30000);
    simulation.heal();
    // A fault stops the simulation early, so heal has not run its course then, and further
    // complaints would only hide the first.
    if (simulation.faults.empty()) simulation.check_agreement();

    const uint64_t before = simulation.datagrams;
    simulation.run(10000);
    const uint64_t idle = simulation.datagrams - before;
    // With nothing to do, each ordered pair of hosts may exchange 15 datagrams in ten seconds: 30
    // for two hosts, 90 for three.
    EXPECT_LE(idle, 15 * plan.hosts * (plan.hosts - 1)) << "seed " << seed;

    if (simulation.faults.empty()) {
      simulation.close_everything();
      simulation.check_nothing_left();
    }
    for (const std::string& fault : simulation.faults) ADD_FAILURE() << fault;
    // Ends with the first bad seed, whose number stands in the messages and can be given as
    // HA_FIRST_SEED.
    if (HasFailure()) return;
    connected += simulation.connected;
    received += simulation.received;
    restarts += simulation.restarts;
  }
  // Guards against a test that passes because nothing happened: 50 seeds need more than 250
  // connections and 1000 messages.
  EXPECT_GT(connected, 5 * count);
  EXPECT_GT(received, 20 * count);
  EXPECT_GT(restarts, 0);
}

// The values follow the order of the fields in Plan, so a field put between them would shift their
// meaning. The seed is replaced in the test. Numbers that begin at UINT32_MAX - 30 pass zero 31
// steps later.
INSTANTIATE_TEST_SUITE_P(Plans, SimulationTest,
                         testing::Values(Case{"TwoHosts", {0, true, 2, 2, 100, 0}},
                                         Case{"ThreeHosts", {0, true, 3, 2, 100, 0}},
                                         Case{"OneNetwork", {0, true, 2, 1, 100, 0}},
                                         Case{"OneSendAtATime", {0, true, 2, 3, 1, 0}},
                                         Case{"NumbersBeginAnew", {0, true, 2, 2, 100, UINT32_MAX - 30}},
                                         Case{"WithDaemon", {0, false, 3, 2, 4, 0}},
                                         Case{"ShortOfMemory", {0, true, 2, 2, 3, 0, 0.03}},
                                         Case{"ShortWithDaemon", {0, false, 3, 2, 100, 0, 0.03}}),
                         [](const auto& info) { return info.param.name; });

// Who hears nothing for a while must not take the sender for another process.
TEST(OutageTest, MessagesToPortsArriveAfterIt) {
  for (const uint32_t limit : {9000, 45000}) {  // of the first one, the last messages wait still
    Simulation simulation({.seed = 1, .limit = limit});
    simulation.say_to_port();
    simulation.run(1000);
    for (const unsigned subnet : {0, 1}) {
      // Cuts both directions on both networks, so nothing passes at all.
      for (const unsigned from : {0, 1}) simulation.cut(subnet, from);
    }
    // 89 messages, 490 ms apart, make an outage of 43610 ms, longer than the first limit and
    // shorter than the second.
    for (int message = 1; message < 90; ++message) {
      simulation.say_to_port();
      simulation.run(490);
    }
    simulation.mend();
    simulation.run(5000);
    // At least 18 for the limit of 9000. For 45000 it is 90, which is all of them with the one
    // before the outage.
    EXPECT_GE(simulation.received, limit / 500);
    EXPECT_THAT(simulation.faults, testing::IsEmpty());
  }
}

/// What waits for a peer that is away goes to its next life: once, in order, and also when memory is short.
TEST(OutageTest, MessagesToPortsWaitForThePeersNextLife) {
  constexpr uint64_t kMessages = 80;
  const uint32_t first = number_from("HA_FIRST_SEED", 1), count = number_from("HA_SEEDS", 50);
  for (uint32_t seed = first; seed < first + count; ++seed) {
    Simulation simulation({.seed = seed, .limit = 30000});
    simulation.say_to_port();
    simulation.run(2000);
    for (const unsigned subnet : {0, 1}) {
      for (const unsigned from : {0, 1}) simulation.cut(subnet, from);
    }
    const uint64_t before = simulation.received;
    simulation.say_to_port(190'000);  // its first packets are on their way
    simulation.run(10000);
    // Begins at 1, since the long message above is the first of the 80.
    for (uint64_t i = 1; i < kMessages; ++i) simulation.say_to_port();
    // Comes before the networks are mended, so the old life gets none of the waiting messages.
    simulation.restart_peer();
    simulation.lack_memory(0.08);
    simulation.mend();
    simulation.run(8000);
    simulation.lack_memory(0);
    simulation.run(8000);
    // Equality catches losses as well as messages that both lives have received, which the
    // receiver's own check of numbers can't see.
    EXPECT_EQ(simulation.received - before, kMessages) << "seed " << seed;
    EXPECT_THAT(simulation.faults, testing::IsEmpty());
  }
}

class PauseTest : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    simulation_.connect();
    EXPECT_LE(simulation_.time_until([&] { return simulation_.received > 0; }), 20);
    // Lets the first messages of both ends arrive, so that talk doesn't count them as its own.
    simulation_.run(500);
  }

  /// Sends so many messages, each when the one before has arrived, or some at once. Says how long they took.
  struct Times {
    Millis longest = 0, all = 0;
  };
  // The number of messages should be a multiple of at_once, or more are sent: 5 in pairs become 6.
  // Arrivals are counted for all hosts together, so nothing else may be under way.
  Times talk(int messages, int at_once = 1) {
    Times times;
    for (; messages > 0; messages -= at_once) {
      const uint64_t before = simulation_.received;
      for (int i = 0; i < at_once; ++i) simulation_.say();
      const Millis took = simulation_.time_until([&] { return simulation_.received >= before + at_once; });
      times.longest = std::max(times.longest, took);
      times.all += took;
    }
    return times;
  }

  Simulation simulation_{{1, GetParam(), 2, 2}};
};

TEST_P(PauseTest, CutNetworkHardlyDelaysMessages) {
  simulation_.cut(0, 0);
  simulation_.cut(0, 1);
  const Times times = talk(200);
  EXPECT_LE(times.longest, 50);
  // An average of 2 ms for each message: the cut may cost time once, but not again and again.
  EXPECT_LE(times.all, 400);

  // When it works again, it is used again, though other traffic never stops.
  simulation_.mend();
  talk(50000, 10);
  const uint64_t before = simulation_.datagrams_over[0];
  talk(100);
  // Of 100 messages, a good part must go over the mended network again.
  EXPECT_GT(simulation_.datagrams_over[0] - before, 30u);
}

TEST_P(PauseTest, LongMessagesTakeAllNetworksAtOnce) {
  // A copy, as the simulation goes on counting in its own map.
  auto before = simulation_.datagrams_over;
  simulation_.say_to_port(90 * kWholeData);
  simulation_.run(1);
  for (const unsigned subnet : {0, 1}) EXPECT_GE(simulation_.datagrams_over[subnet] - before[subnet], 30u);
}

TEST_P(PauseTest, LostInterfaceHardlyDelaysMessages) {
  for (const unsigned subnet : {0, 1}) {
    talk(100);
    // Unlike a cut, this makes sending fail, so the first host learns of it at once.
    simulation_.take_down(subnet);
    EXPECT_LE(talk(200).longest, 100);
    simulation_.heal();
    const uint64_t before = simulation_.datagrams_over[subnet];
    talk(100);
    EXPECT_GT(simulation_.datagrams_over[subnet] - before, 30u);
  }
}

TEST_P(PauseTest, EachDirectionMayHaveOneNetworkOnly) {
  // The first host now reaches the second over network 1 only, and hears from it over network 0
  // only.
  simulation_.cut(0, 0);
  simulation_.cut(1, 1);
  const Times times = talk(1000);
  EXPECT_LE(times.longest, 250);
  simulation_.run(60000);
  EXPECT_EQ(simulation_.ended, 0u);
  simulation_.connect_back();
  const uint64_t before = simulation_.received;
  EXPECT_LE(simulation_.time_until([&] { return simulation_.received > before; }), 200);
}

TEST_P(PauseTest, RestartedPeerConnectsAtOnce) {
  simulation_.restart_peer();
  const uint64_t before = simulation_.received;
  simulation_.connect_back();
  EXPECT_LE(simulation_.time_until([&] { return simulation_.received > before; }), 20);
  // Only the first host's end is counted, since the records of the old peer went away with it.
  EXPECT_EQ(simulation_.ended, 1u);
}

TEST_P(PauseTest, RestartOfThePeerIsNoticed) {
  simulation_.restart_peer();
  // Nothing is sent here by the program, so the first host has to find out without its help.
  EXPECT_LE(simulation_.time_until([&] { return simulation_.ended == 1; }), 7000);
  const uint64_t before = simulation_.received;
  simulation_.connect();
  EXPECT_LE(simulation_.time_until([&] { return simulation_.received > before; }), 100);
}

INSTANTIATE_TEST_SUITE_P(Modes, PauseTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Bootstrap" : "WithDaemon"; });

}  // namespace
}  // namespace qvx::zelk::ha

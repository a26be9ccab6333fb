#include "zelk/ha/simulation.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/environment.h"
#include "platform/text.h"

namespace qvx::zelk::ha {
namespace {

/// HA_SEEDS asks for more runs than the few hundred of every day, HA_FIRST_SEED for others, and HA_SHOW for
/// the packets from some millisecond on.
uint32_t number_from(const char* name, uint32_t otherwise) {
  const char* const text = std::getenv(name);
  return text ? to_number<uint32_t>(text).value_or(otherwise) : otherwise;
}

struct Case {
  const char* name;
  Simulation::Plan plan;
};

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
    if (simulation.faults.empty()) simulation.check_agreement();

    const uint64_t before = simulation.datagrams;
    simulation.run(10000);
    const uint64_t idle = simulation.datagrams - before;
    EXPECT_LE(idle, 15 * plan.hosts * (plan.hosts - 1)) << "seed " << seed;

    if (simulation.faults.empty()) {
      simulation.close_everything();
      simulation.check_nothing_left();
    }
    for (const std::string& fault : simulation.faults) ADD_FAILURE() << fault;
    if (HasFailure()) return;
    connected += simulation.connected;
    received += simulation.received;
    restarts += simulation.restarts;
  }
  EXPECT_GT(connected, 5 * count);
  EXPECT_GT(received, 20 * count);
  EXPECT_GT(restarts, 0);
}

INSTANTIATE_TEST_SUITE_P(Plans, SimulationTest,
                         testing::Values(Case{"TwoHosts", {0, true, 2, 2, 100, 0}},
                                         Case{"ThreeHosts", {0, true, 3, 2, 100, 0}},
                                         Case{"OneNetwork", {0, true, 2, 1, 100, 0}},
                                         Case{"FewSends", {0, true, 2, 3, 2, 0}},
                                         Case{"NumbersBeginAnew", {0, true, 2, 2, 100, UINT32_MAX - 30}},
                                         Case{"WithDaemon", {0, false, 3, 2, 4, 0}}),
                         [](const auto& info) { return info.param.name; });

class PauseTest : public testing::TestWithParam<bool> {
 protected:
  Simulation simulation_{{1, GetParam(), 2, 2}};
};

TEST_P(PauseTest, CutNetworkHardlyDelaysMessages) {
  simulation_.connect();
  EXPECT_LE(simulation_.time_until([&] { return simulation_.received > 0; }), 20);
  simulation_.run(500);
  simulation_.cut(0);
  Millis longest = 0, all = 0;
  for (int i = 0; i < 200; ++i) {
    const uint64_t before = simulation_.received;
    simulation_.say();
    const Millis took = simulation_.time_until([&] { return simulation_.received > before; });
    longest = std::max(longest, took);
    all += took;
  }
  EXPECT_LE(longest, 50);
  EXPECT_LE(all, 400);
}

TEST_P(PauseTest, RestartOfThePeerIsNoticed) {
  simulation_.connect();
  simulation_.time_until([&] { return simulation_.received > 0; });
  simulation_.restart_peer();
  EXPECT_LE(simulation_.time_until([&] { return simulation_.ended == 1; }), 7000);
  const uint64_t before = simulation_.received;
  simulation_.connect();
  EXPECT_LE(simulation_.time_until([&] { return simulation_.received > before; }), 100);
}

INSTANTIATE_TEST_SUITE_P(Modes, PauseTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Bootstrap" : "WithDaemon"; });

}  // namespace
}  // namespace qvx::zelk::ha

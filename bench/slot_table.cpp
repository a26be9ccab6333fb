// Reads of a component's state from the slot table, beside a plain atomic load.

#include <benchmark/benchmark.h>

#include <atomic>

#include "qvx/clsg.h"

namespace {

// Times fetching a pointer from one slot, and locking and unlocking that slot, against an acquire
// load of an atomic that holds the same pointer. The fixture sets up the table and fills the slot
// before each run, and ends the table afterwards.
constexpr int kSlot = 21;

int state_of_component;
std::atomic<void*> plain{&state_of_component};

class SlotTable : public benchmark::Fixture {
 public:
  void SetUp(const benchmark::State&) override {
    clsgInit();
    clsgSet(kSlot, &state_of_component);
  }
  void TearDown(const benchmark::State&) override { clsgTerm(); }
};

BENCHMARK_F(SlotTable, PlainAtomicLoad)(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(plain.load(std::memory_order_acquire));
}

BENCHMARK_F(SlotTable, Read)(benchmark::State& state) {
  // Checked once, outside the timed loop, so that the check costs the figures nothing.
  if (clsgGet(kSlot) != &state_of_component) state.SkipWithError("the slot holds something else");
  for (auto _ : state) benchmark::DoNotOptimize(clsgGet(kSlot));
}

BENCHMARK_F(SlotTable, LockAndUnlock)(benchmark::State& state) {
  for (auto _ : state) {
    clsgLock(kSlot);
    clsgUnlock(kSlot);
  }
}

}  // namespace

BENCHMARK_MAIN();

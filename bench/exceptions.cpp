// Try statements and throws beside plain C++ ones.

#include <benchmark/benchmark.h>

#include <stdexcept>

#include "qvx/clsk.h"

namespace {

// Kept out of line, so that the exception really leaves a function before it is caught.
__attribute__((noinline)) void throw_plain() { throw std::runtime_error("ruvo:BENCH:5"); }
// The facility, "BENCH" and the 5 are what clskCatchCode compares further down; change them in
// both places.
__attribute__((noinline)) void throw_code() { clskThrowCodeFunc("ruvo", "BENCH", "throw_code", "1", 5, 0); }
__attribute__((noinline)) void throw_named() {
  clskThrowPrintf("RUVO:BENCH:BAD", nullptr, 0, "throw_named", "1", "value %d", 5);
}

class Exceptions : public benchmark::Fixture {
 public:
  // The library is set up before a benchmark's run and taken down after it, outside the timed
  // loop.
  void SetUp(const benchmark::State&) override { clskInit(1, nullptr, nullptr); }
  void TearDown(const benchmark::State&) override { clskTerm(); }
};

BENCHMARK_F(Exceptions, TryNothingThrown)(benchmark::State& state) {
  for (auto _ : state) {
    // The barrier keeps the compiler from treating the body as empty.
    clskTry { benchmark::ClobberMemory(); }
    // Marks the run as failed instead of reporting a time for the wrong path.
    clskCatchAll { state.SkipWithError("something was thrown"); }
    clskEndTry;
  }
}

BENCHMARK_F(Exceptions, PlainThrowCaughtOneFrameUp)(benchmark::State& state) {
  for (auto _ : state) {
    try {
      throw_plain();
    } catch (const std::runtime_error& error) {
      benchmark::DoNotOptimize(error.what());
    }
  }
}

BENCHMARK_F(Exceptions, CodeCaughtOneFrameUp)(benchmark::State& state) {
  for (auto _ : state) {
    clskTry { throw_code(); }
    clskCatchCode("ruvo", "BENCH", 5) { benchmark::DoNotOptimize(clskThrGetEcode()); }
    clskEndTry;
  }
}

BENCHMARK_F(Exceptions, NamedErrorCaughtOneFrameUp)(benchmark::State& state) {
  for (auto _ : state) {
    clskTry { throw_named(); }
    // Must be the name that throw_named() throws, or the error would leave the benchmark.
    clskCatchName("RUVO:BENCH:BAD") { benchmark::DoNotOptimize(clskThrGetMsg()); }
    clskEndTry;
  }
}

}  // namespace

BENCHMARK_MAIN();

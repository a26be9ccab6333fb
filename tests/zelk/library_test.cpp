#include <sys/stat.h>

#include <thread>

#include "base/exception_layer.h"
#include "platform/environment.h"
#include "qvx/clsg.h"
#include "qvx/clsk.h"
#include "support/child.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

uint32_t start(uint32_t flags) { return zelkInitializeF(ZELK_HERE, nullptr, flags); }
uint32_t end() { return zelkShutdownF(ZELK_HERE, 0); }

void* slot() {
  clsgInit();
  void* const library = clsgGet(18);
  clsgTerm();
  return library;
}

TEST(Library, CountsItsUsers) {
  EXPECT_EQ(end(), uint32_t(zelkretInitialization));
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(start(ZELK_THREADED), 0u);
    ASSERT_EQ(start(0), 0u);
    uint64_t context = 0, endpoint = 0;
    ASSERT_EQ(zelkContextF(ZELK_HERE, &context, 0), 0u);
    EXPECT_EQ(end(), 0u);
    // What one user made lasts as long as the library does.
    EXPECT_EQ(zelkEndpointF(ZELK_HERE, context, &endpoint, "tcp://127.0.0.1", 0), 0u);
    EXPECT_EQ(end(), 0u);
    EXPECT_EQ(ObjectTable::size(), 0u);
    EXPECT_EQ(slot(), nullptr);
    EXPECT_EQ(zelkContextF(ZELK_HERE, &context, 0), uint32_t(zelkretInitialization));
    EXPECT_EQ(zelkListenF(ZELK_HERE, endpoint, 0), uint32_t(zelkretInitialization));
  }
}

TEST(Library, RefusesThreadsWhereItWasStartedWithout) {
  ASSERT_EQ(start(0), 0u);
  EXPECT_EQ(start(ZELK_THREADED), uint32_t(zelkretInitialization));
  EXPECT_EQ(start(ZELK_THREADED | ZELK_RETHROW), uint32_t(zelkretInitialization)) << "never thrown";
  uint64_t context = 0;
  EXPECT_EQ(zelkContextF(ZELK_HERE, &context, ZELK_CONTEXT_THREADED), uint32_t(zelkretFail));
  EXPECT_EQ(context, 0u);
  EXPECT_EQ(end(), 0u);  // the refused start counts for nothing
  EXPECT_EQ(slot(), nullptr);
  const ExceptionLayer layer;
  EXPECT_EQ(zelkShutdownF(ZELK_HERE, ZELK_RETHROW), uint32_t(zelkretInitialization)) << "nor is that";
}

QVX_PRINTF(2, 3) void end_with_42(void*, const char*, ...) { std::_Exit(42); }

/// Where a daemon's last words go.
TEST(Library, HandsItsCallersLogOnToTheExceptionLayer) {
  const auto throw_to_nobody = [] {
    clscb callbacks{};
    callbacks.logf = end_with_42;
    zelkInitializeF(ZELK_HERE, &callbacks, ZELK_THREADED);
    zelkListenF(ZELK_HERE, 0, ZELK_RETHROW);
    return 0;
  };
  EXPECT_EQ(Child(throw_to_nobody).wait(), 42);
}

constexpr uint64_t kFirstContext = UINT64_MAX;

TEST(Library, StartsTheLayerBeforeThereIsADaemon) {
  const struct {
    const char* chosen;
    uint32_t flags;
    const char* cluster;
    uint32_t code;
    const char* name;  ///< by which its processes find each other; empty without the layer
  } rows[] = {
      {"1", 0x10001, "clu", 0, "css_clu_bootstrap_ha"},
      {"1", 0x10001, "", 0, "css_bootstrap_ha"},
      {"2", 0x30001, "", 0, "css_bootstrap_ha"},  // the first of those that start, not the chosen one
      {"0x80", 0x800001, "", 0, "qruvod_bootstrap_ha"},
      {"1", 0x1010001, "", 0, "css_bootstrap_ha"},
      {"1", 0x1000001, "", 0, ""},
      {"2", 0x10001, "", 0, ""},
      {"0", 0x10001, "", 0, ""},
      {"", 0x10001, "", 0, ""},
      {"0x100", 0x1000001, "", zelkretFail, ""},  // no component has that bit
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(testing::Message() << row.chosen << " by " << std::hex << row.flags);
    set_env("ZELK_BOOTSTRAP_HA", row.chosen);
    set_env("ZELK_CLUSTERNAME", row.cluster);
    EXPECT_EQ(start(row.flags), row.code);
    if (row.code == zelkretSuccess) {
      EXPECT_EQ(text_of(kFirstContext, "haName"), row.name);
      EXPECT_EQ(text_of(kFirstContext, "haBootstrap"), *row.name ? "true" : "");
      EXPECT_EQ(text_of(kFirstContext, "ha.enabled"), *row.name ? "1" : "0");
      EXPECT_EQ(end(), 0u);
    }
    EXPECT_EQ(slot(), nullptr);
    unset_env("ZELKD_PASSTHROUGH");
  }
  // Without threads there is no layer that could have a name.
  set_env("ZELK_BOOTSTRAP_HA", "1");
  EXPECT_EQ(start(0x10000), 0u);
  EXPECT_EQ(end(), 0u);
}

TEST(Library, StartThatFailsLeavesNothingBehind) {
  set_env("ZELK_BOOTSTRAP_HA", "1");
  set_env("ZELKD_PASSTHROUGH", "true");
  run_short_of_memory([] {
    std::optional<EnoughMemory> enough(std::in_place);
    clskInit(1, nullptr, nullptr);  // would end the process
    enough.reset();
    const uint32_t code = start(0x10001);
    enough.emplace();
    if (code == zelkretSuccess) {
      EXPECT_EQ(text_of(kFirstContext, "haName"), "css_bootstrap_ha");
      EXPECT_EQ(end(), 0u);
    } else {
      EXPECT_TRUE(was_short_of_memory());
      EXPECT_EQ(env("ZELKD_PASSTHROUGH"), "true");
    }
    EXPECT_EQ(ObjectTable::size(), 0u);
    EXPECT_EQ(slot(), nullptr);
    clskTerm();
  });
}

/// The folder in which logs are kept, and what is true of it.
struct Home {
  const char* name;
  void (*prepare)(const std::string& path);
};

TEST(Library, StartsWithoutLogs) {
  const TempDir temp;
  const Home homes[] = {
      {"unset", [](const std::string&) { unset_env("QUARVEX_HOME"); }},
      {"not writable",
       [](const std::string& path) {
         ::chmod(path.c_str(), 0555);
         set_env("QUARVEX_HOME", path.c_str());
       }},
  };
  for (const Home& home : homes) {
    SCOPED_TRACE(home.name);
    Child child(
        [&] {
          home.prepare(temp.path());
          const Started library;
          const Pair pair(make_context());
          return testing::Test::HasFailure() ? 1 : 0;
        },
        ::getuid() == 0 ? "nobody" : nullptr);
    EXPECT_EQ(child.wait(), 0);
  }
}

TEST(Library, WaitsForThreadsThatAreStillInside) {
  ASSERT_EQ(start(ZELK_THREADED), 0u);
  uint64_t context = 0, container = 0;
  ASSERT_EQ(zelkContextF(ZELK_HERE, &context, 0), 0u);
  ASSERT_EQ(zelkContainerF(ZELK_HERE, context, &container, 0), 0u);
  std::atomic<bool> waits = false;
  std::jthread waiter([&] {
    zelkreqinfo record;
    uint32_t count;
    waits = true;
    EXPECT_EQ(zelkWaitF(ZELK_HERE, container, &record, 1, &count, ZELK_INFINITE, 0),
              uint32_t(zelkretInvalidObject));
  });
  while (!waits) std::this_thread::yield();
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(end(), 0u);
  EXPECT_EQ(ObjectTable::size(), 0u);
}

}  // namespace
}  // namespace qvx::zelk

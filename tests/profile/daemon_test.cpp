// The context of the profile daemon, which waits for the cluster's registry.

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <mutex>

#include "platform/clock.h"
#include "profile/cache/caches.h"
#include "profile/core/calls.h"
#include "profile/core/context.h"
#include "profile/profile_fixture.h"
#include "support/background.h"

using testing::ElementsAre;

namespace qvx::profile_test {
namespace {

constexpr uint32_t kThreads = CLSKIVEO_THREADED | CLSKIVEO_THREADS;

// The waits are noted while the test's own thread looks at the context, hence the lock. The test
// reads the list without it, but after clskiveo_Term.
std::mutex mutex;
std::vector<uint32_t> waits;
std::string missing_folder;

/// Time passes at once; the registry comes back before the fourth attempt. Before the second there is
/// something that can't be read.
uint32_t note_wait(uint32_t milliseconds) {
  const std::lock_guard lock(mutex);
  waits.push_back(milliseconds / 1000);
  if (waits.size() == 2) write_file(missing_folder, "");
  // The file has to go first, since a folder can't be renamed onto a file.
  if (waits.size() == 4) std::filesystem::remove(missing_folder);
  if (waits.size() == 4) std::filesystem::rename(missing_folder + ".away", missing_folder);
  return 0;
}

struct ProfileDaemon : testing::Test {
  ProfileDaemon() { home_.add_wallets(); }

  // The context is shared, and tests that keep the pointer let go of it before they call
  // clskiveo_Term, which each test does itself.
  std::shared_ptr<profile::Context> start(uint32_t flags) {
    EXPECT_EQ(clskiveo_Init(&context_, flags, CLSKIVEO_PEER, 0, nullptr), 0u);
    return profile::look_up<profile::Context>(context_);
  }

  ProfileHome home_;
  clskiveocx* context_ = nullptr;
};

TEST_F(ProfileDaemon, waits_for_the_registry) {
  auto context = start(kThreads);
  // The folder is moved away before clskiveo_InitDaemon, so that the first attempt already misses
  // it. QVX_STATE_DIR must be set, as a string can't be made from a null pointer.
  missing_folder = std::string(std::getenv("QVX_STATE_DIR")) + "/registry/cluster";
  std::filesystem::rename(missing_folder, missing_folder + ".away");
  profile::time_source.length = note_wait;
  ASSERT_EQ(clskiveo_InitDaemon(context_), 0u);
  // A context becomes a daemon once; the second call fails and leaves it one.
  EXPECT_EQ(clskiveo_InitDaemon(context_), uint32_t(CLSKIVEO_ERR));
  EXPECT_EQ(clskiveo_getInDaemon(context_), 1u);
  // Bounds the loop below, which would spin forever if the registry did not come.
  const Deadline limit = Deadline::after(std::chrono::seconds(20));
  while (!context->has_registry() && !limit.passed()) std::this_thread::yield();
  EXPECT_TRUE(context->has_registry());
  context.reset();
  clskiveo_Term(context_);
  // Each wait is 7 seconds longer than the one before. The fourth brings the folder back, so there
  // is no fifth.
  EXPECT_THAT(waits, ElementsAre(7, 14, 21, 28));
}

TEST_F(ProfileDaemon, can_end_at_any_time) {
  for (int i = 0; i < 5; ++i) {
    start(kThreads);
    const auto begin = Clock::now();
    ASSERT_EQ(clskiveo_InitDaemon(context_), 0u);
    clskiveo_Term(context_);
    // The first wait for the registry is 7 seconds, so an end that sat it out would reach this
    // limit.
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(7)) << "it waited for the registry";
  }
}

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(ProfileDaemon, may_go_into_the_background_while_it_waits) {
  // Kept before it is replaced, as the new function below would otherwise call itself. It is
  // static so that a lambda without captures can use it.
  static uint32_t (*const tick)() = profile::time_source.tick;
  std::shared_ptr<profile::Context> context;
  Background daemon(
      [&] {
        // Static for the same reason. The function below returns after a wait has begun, so the
        // daemon goes into the background in the middle of one.
        static std::atomic<bool> is_waiting = false;
        profile::time_source.length = [](uint32_t milliseconds) {
          is_waiting = true;
          return milliseconds;
        };
        context = start(kThreads);
        EXPECT_EQ(clskiveo_InitDaemon(context_), 0u);
        while (!is_waiting) std::this_thread::yield();
      },
      [&] {
        KeyStore(3).set("SYSTEM.Kiveo.profiles.peer.best", KeyValue::bytes("cluster"));
        // Moves the clock on by 3100 after the key was written; the read must then give the new
        // value.
        profile::time_source.tick = [] { return tick() + 3100; };
        EXPECT_EQ(context->caches->read(CLSKIVEO_CURRENT), "cluster");
        context.reset();
        clskiveo_Term(context_);
      });
  EXPECT_TRUE(daemon.ends_well());
}
#endif

TEST_F(ProfileDaemon, without_threads_has_the_registry_at_once) {
  auto context = start(CLSKIVEO_THREADED);
  EXPECT_FALSE(context->has_registry());
  ASSERT_EQ(clskiveo_InitDaemon(context_), 0u);
  EXPECT_TRUE(context->has_registry());
  context.reset();
  clskiveo_Term(context_);

  ::setenv("_QVX_KIVEO_NOPEGRA", "", 1);
  // With the variable set, the daemon starts without a registry and reports no error.
  context = start(CLSKIVEO_THREADED);
  ASSERT_EQ(clskiveo_InitDaemon(context_), 0u);
  EXPECT_FALSE(context->has_registry());
  context.reset();
  clskiveo_Term(context_);
}

TEST_F(ProfileDaemon, must_be_a_whole_client) {
  start(CLSKIVEO_TOLERANT);
  // The asterisks are escaped because the text is a pattern. The death happens in a child process,
  // so the context here still has to be ended.
  EXPECT_DEATH(clskiveo_InitDaemon(context_), "kiveod \\*must\\* be a client.");
  clskiveo_Term(context_);
}

TEST(ProfileClient, starts_and_fails_fast_without_anything) {
  const ProfileHome home;
  clskiveocx* context;
  clskiveo_Init(&context, 0, CLSKIVEO_PEER, 0, nullptr);  // whoever is first also makes the registries
  auto fastest = Clock::duration::max();
  for (int i = 0; i < 10; ++i) {
    const auto begin = Clock::now();
    EXPECT_EQ(clskiveo_Init(&context, 0, CLSKIVEO_PEER, 0, nullptr), uint32_t(CLSKIVEO_ERR));
    // The fastest of ten runs counts, so that a busy machine does not fail the test.
    fastest = std::min(fastest, Clock::now() - begin);
  }
  EXPECT_LT(fastest, std::chrono::milliseconds(50));
}

}  // namespace
}  // namespace qvx::profile_test

/*
 * Forks while other threads hold `NoFork` or a lock, and checks who waits for whom. A wrong order
 * shows as a test that hangs, so the order of declarations matters: locks must be released before
 * the forking thread is joined. The last test gives a dead parent's process id to another process,
 * to see that it isn't taken for a living ancestor.
 */
#include "platform/fork.h"

#include <gtest/gtest.h>

#include <fstream>
#include <mutex>
#include <thread>

#include "platform/ancestors.h"
#include "platform/clock.h"
#include "platform/keys/digest.h"
#include "support/background.h"
#include "support/child.h"
#include "support/strangers_mount.h"

namespace qvx {
namespace {

bool is_forking() { return ForkWatch().saw_fork(); }

TEST(NoFork, LetsOthersWorkWhileAForkWaitsForTheBus) {
  // Declared first so that it is joined last. Were it joined before `greeting` ends, the fork
  // would wait for the greeting and the greeting for the fork.
  std::jthread forking;
  const NoFork greeting(ForeignCode::dbus);
  forking = std::jthread([] { EXPECT_EQ(Child([] { return 0; }).wait(), 0); });
  std::jthread([] {
    while (!is_forking()) std::this_thread::yield();
    const Deadline end = Deadline::after(std::chrono::milliseconds(100));  // the fork waits for a second
    while (!end.passed()) digest(Digest::sha1, "work");
    EXPECT_TRUE(is_forking()) << "digests waited for the fork";
  }).join();
}

TEST(NoFork, LetsAFunctionOfTheCallerWaitForAFork) {
  const NoFork call(ForeignCode::caller);
  // Joins the fork while `call` is still held, which would never end if forks waited for this kind
  // of code.
  std::jthread([] { EXPECT_EQ(Child([] { return 0; }).wait(), 0); }).join();
}

constinit std::mutex lock_of_caller;
// Registers the lock during static initialization, before any test forks.
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return lock_of_caller; });

TEST(NoFork, LetsAForkWaitForALockOfTheCaller) {
  std::jthread forking;
  const std::lock_guard lock(lock_of_caller);
  forking = std::jthread([] { EXPECT_EQ(Child([] { return 0; }).wait(), 0); });
  while (!is_forking()) std::this_thread::yield();
  ::usleep(20'000);  // now the fork waits for the lock
  // Made while the fork waits for a lock that this thread holds, so waiting for the fork here
  // would be a deadlock.
  const NoFork call(ForeignCode::caller);
}

/// Gives the id of a daemon's ended parent to another process. Nobody else may take ids meanwhile.
void use_id_twice() {
  int ids[2], is_taken[2];
  ASSERT_EQ(::pipe(ids), 0);
  ASSERT_EQ(::pipe(is_taken), 0);
  // The depth of the parent that ends. One less is this process, which lives on.
  const uint32_t depth = fork_depth() + 1;
  Background daemon(
      [&] {
        const pid_t own = ::getpid();
        EXPECT_EQ(::write(ids[1], &own, sizeof own), ssize_t(sizeof own));
      },
      [&] {
        char taken;
        EXPECT_EQ(::read(is_taken[0], &taken, 1), 1);
        EXPECT_FALSE(has_living_ancestor(depth));
        EXPECT_TRUE(has_living_ancestor(depth - 1));
      });
  pid_t id = 0;
  ASSERT_EQ(::read(ids[0], &id, sizeof id), ssize_t(sizeof id));
  ::usleep(20'000);  // the kernel notes starts in hundredths of a second
  // The kernel gives out the number after the last one, so the next fork gets `id`. The temporary
  // stream writes it out as it is destroyed, at the end of this statement.
  std::ofstream("/proc/sys/kernel/ns_last_pid") << id - 1;
  const Child taker([] { return ::pause(); });
  EXPECT_EQ(taker.pid(), id);
  EXPECT_EQ(::write(is_taken[1], "", 1), 1);
  EXPECT_TRUE(daemon.ends_well());
}

TEST(Ancestors, AreNotThoseWhoGetTheirIdsLater) {
  // Differs from 0 and 1, which tell whether expectations failed.
  constexpr int kCannotChoose = 2;
  const auto use_own_ids = [] {
    // `/proc` must be mounted anew to show the processes of the new namespace under their ids
    // there.
    if (!enter_mount_namespace() || ::mount("proc", "/proc", "proc", 0, nullptr) != 0) return kCannotChoose;
    use_id_twice();
    return int(testing::Test::HasFailure());
  };
  // `unshare` moves only later children into the new namespace, not its caller, hence a second
  // `Child` inside the first.
  Child parent([&] { return ::unshare(CLONE_NEWPID) == 0 ? Child(use_own_ids).wait() : kCannotChoose; });
  const int result = parent.wait();
  if (result == kCannotChoose) GTEST_SKIP() << "only root can choose the id of a process";
  EXPECT_EQ(result, 0);
}

}  // namespace
}  // namespace qvx

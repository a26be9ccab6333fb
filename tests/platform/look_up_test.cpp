/*
 * Checks that a fork waits for running LookUp calls, so that the child doesn't inherit their
 * half-finished work or locks, yet isn't held up for good by one that never ends. Two tests watch
 * the order of fork and call; the others repeat real lookups of hosts, group members and libraries
 * in forked children.
 */
#include "platform/look_up.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/accounts.h"
#include "platform/clock.h"
#include "platform/fork.h"
#include "platform/name_lookup.h"
#include "platform/process_info.h"
#include "platform/shared_object.h"
#include "platform/stream.h"
#include "support/child.h"
#include "support/fork_at_work.h"

namespace qvx {
namespace {

/// One call waits for a server that is silent.
TEST(LookUp, IsOverInForkedProcesses) {
  std::atomic<int> at_work = 0;
  std::vector<std::jthread> threads;
  threads.emplace_back([](const std::stop_token& end) {
    const LookUp silent;
    while (!end.stop_requested()) ::usleep(1000);
  });
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&](const std::stop_token& end) {
      while (!end.stop_requested()) {
        const LookUp call;
        ++at_work;
        // The fence keeps the otherwise empty loop from being optimised away, so that forks often
        // meet a call under way.
        for (int step = 0; step < 1000; ++step) std::atomic_signal_fence(std::memory_order_seq_cst);
        --at_work;
      }
    });
  }
  auto shortest = std::chrono::nanoseconds::max();
  for (int i = 0; i < 50; ++i) {
    const auto begin = Clock::now();
    const pid_t child = ::fork();  // not a `Child`, which may wait for threads that never sleep
    // The child has a copy of the counter from the moment of the fork; anything but 0 means a call
    // was cut off.
    if (child == 0) ::_exit(at_work != 0);
    // The shortest time counts, since a busy machine can only lengthen a fork. One quick fork
    // proves that the silent call isn't waited for each time.
    shortest = std::min(shortest, std::chrono::nanoseconds(Clock::now() - begin));
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  EXPECT_LT(shortest, std::chrono::milliseconds(25)) << "each fork waited for the silent server";
}

std::atomic<bool> is_looking_up = false, was_over = false;
// Notes, as the fork begins to take locks, whether the call had ended.
constinit ForkHandler first_lock{[] { was_over = !is_looking_up; }, [] {}, [] {}};
const bool sees_forks = add_fork_handler(first_lock, ForkOrder::objects);

/// Or all threads would wait for it with the fork.
TEST(LookUp, IsOverBeforeAForkTakesLocks) {
  std::jthread forking;
  {
    const LookUp call;
    is_looking_up = true;
    forking = std::jthread([] { EXPECT_EQ(Child([] { return 0; }).wait(), 0); });
    while (!ForkWatch().saw_fork()) std::this_thread::yield();
    ::usleep(1000);
    // Cleared before the call's destructor lets the fork go on; the other way round, the handler
    // could still see true.
    is_looking_up = false;
  }
  forking.join();
  EXPECT_TRUE(was_over);
}

TEST(LookUp, WorksInForkedProcesses) {
  expect_children_can([] { EXPECT_EQ(NameLookup("localhost", AF_INET).error, 0); });
}

TEST(LookUp, OfServersWorksInForkedProcesses) {
  // Port 0 lets the kernel choose, so the children don't compete for one.
  expect_children_can([] { EXPECT_NO_THROW(Stream::listen(Endpoint::tcp("localhost", 0))); });
}

TEST(LookUp, OfMembersWorksInForkedProcesses) {
  expect_children_can([] { EXPECT_FALSE(group_members(0).empty()); });
}

TEST(LookUp, OfLibrariesWorksInForkedProcesses) {
  expect_children_can([] { EXPECT_TRUE(SharedObject("libutil.so.1").is_loaded()); });
}

TEST(ThreadCreationTime, IsKnownInForkedProcesses) {
  expect_children_can([] { EXPECT_GT(thread_creation_time(::getpid(), ::gettid()), 0u); });
}

}  // namespace
}  // namespace qvx

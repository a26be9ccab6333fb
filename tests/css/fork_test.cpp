#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "css/zelk_daemon.h"
#include "qvx/clssls.h"
#include "support/child.h"

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace qvx::css {
namespace {

void use_lock() {
  const TestContext context;
  EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
  EXPECT_EQ(clsslsunlock(nullptr, context, "a"), 0u);
}

int use_lock_in_time() {
  constexpr unsigned kSeconds = 60;
  ::alarm(kSeconds);
  use_lock();
  return int(testing::Test::HasFailure());
}

/// Its threads may be anywhere, with any lock of the library, when the process forks.
void fork_while_threads_work() {
  constexpr int kThreads = 4, kForks = 100;
  std::atomic<bool> is_over = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      while (!is_over) use_lock();
    });
  }
  for (int i = 0; i < kForks && !testing::Test::HasFailure(); ++i) {
    Child child(use_lock_in_time);
    EXPECT_EQ(child.wait(), 0);
  }
  is_over = true;
}

TEST(Fork, LetsTheChildConnectWhileTheCommunicationLibraryRuns) {
  const ZelkDaemon daemon;  // in this process, so the library runs all the time
  fork_while_threads_work();
}

/// With a daemon in another process, so that this one starts and ends the communication library itself.
class ForkWithDaemon : public testing::Test {
 protected:
  ForkWithDaemon() {
    int port[2];
    EXPECT_EQ(::pipe(port), 0);
    server_.emplace([&] {
      const ZelkDaemon daemon;
      const std::string base = std::getenv("QVX_VOREL_BASEPORT");
      if (::write(port[1], base.c_str(), base.size() + 1) < 0) return 1;
      ::pause();
      return 0;
    });
    char base[16] = "";
    EXPECT_GT(::read(port[0], base, sizeof base), 0);
    ::setenv("QVX_VOREL_BASEPORT", base, 1);
  }

  std::optional<Child> server_;
};

TEST_F(ForkWithDaemon, LetsTheChildConnect) { fork_while_threads_work(); }

TEST_F(ForkWithDaemon, LetsTheChildConnectWhileThreadsDoForTheFirstTime) {
  for (unsigned round = 0; round < 100 && !HasFailure(); ++round) {
    Child parent([round] {
      std::vector<std::jthread> threads;
      for (int i = 0; i < 3; ++i) threads.emplace_back(use_lock);
      ::usleep(round * 20);  // each time they have come a little further
      return Child(use_lock_in_time).wait();
    });
    EXPECT_EQ(parent.wait(), 0);
  }
}

}  // namespace
}  // namespace qvx::css

#endif

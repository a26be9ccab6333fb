#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "css/zelk_daemon.h"
#include "qvx/clssls.h"
#include "support/child.h"

namespace qvx::css {
namespace {

void use_lock() {
  const TestContext context;
  EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
  EXPECT_EQ(clsslsunlock(nullptr, context, "a"), 0u);
}

/// Its threads may be anywhere, with any lock of the library, when the process forks.
void fork_while_threads_work() {
  constexpr int kThreads = 4, kForks = 100;
  constexpr unsigned kSeconds = 60;
  std::atomic<bool> is_over = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      while (!is_over) use_lock();
    });
  }
  for (int i = 0; i < kForks && !testing::Test::HasFailure(); ++i) {
    Child child([] {
      ::alarm(kSeconds);
      use_lock();
      return int(testing::Test::HasFailure());
    });
    EXPECT_EQ(child.wait(), 0);
  }
  is_over = true;
}

TEST(Fork, LetsTheChildConnectWhileTheCommunicationLibraryRuns) {
  const ZelkDaemon daemon;  // in this process, so the library runs all the time
  fork_while_threads_work();
}

TEST(Fork, LetsTheChildConnectWhileTheCommunicationLibraryStartsAndEnds) {
  int port[2];
  ASSERT_EQ(::pipe(port), 0);
  const Child server([&] {
    const ZelkDaemon daemon;
    const std::string base = std::getenv("QVX_VOREL_BASEPORT");
    if (::write(port[1], base.c_str(), base.size() + 1) < 0) return 1;
    ::pause();
    return 0;
  });
  char base[16] = "";
  ASSERT_GT(::read(port[0], base, sizeof base), 0);
  ::setenv("QVX_VOREL_BASEPORT", base, 1);
  fork_while_threads_work();
}

}  // namespace
}  // namespace qvx::css

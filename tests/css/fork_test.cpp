#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "css/synchronization_daemon.h"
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
  const SynchronizationDaemon daemon;  // in this process, so the library runs all the time
  fork_while_threads_work();
}

/// With a daemon in another process, so that this one starts and ends the communication library itself.
class ForkWithDaemon : public testing::Test {
 protected:
  ForkWithDaemon() {
    int port[2];
    EXPECT_EQ(::pipe(port), 0);
    server_.emplace([&] {
      const SynchronizationDaemon daemon;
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

/// A daemon that has stopped reads nothing, so what is sent to it finds no room any more.
TEST_F(ForkWithDaemon, EndsContextsAndKeepsLimitsWithoutRoomForRequests) {
  surroundings.patience = 1;
  TestContext context;
  EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
  server_->kill(SIGSTOP);
  const std::string request = Bytes::request(99, 12 << 20);
  void* reply = nullptr;
  uint32_t length = 0;
  EXPECT_EQ(clsssServerRPC(context, nullptr, request.data(), 99, &reply, &length, 1),
            uint32_t(CLSSRET_NOMSG));
  context.end();
}

/// The sockets that a process has open.
std::set<std::string> sockets_of(pid_t process) {
  std::set<std::string> sockets;
  std::error_code is_gone;
  for (const auto& file : std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/fd")) {
    const std::string target = std::filesystem::read_symlink(file, is_gone);
    if (target.starts_with("socket:")) sockets.insert(target);
  }
  return sockets;
}

/// Otherwise the daemon would keep a dead process's locks until its child ends, too.
TEST_F(ForkWithDaemon, LeavesTheChildNoCopyOfAConnectionThatIsBeingMade) {
  const auto before = sockets_of(::getpid());
  server_->kill(SIGSTOP);  // the kernel still accepts connections for it
  std::optional<TestContext> context;
  std::jthread connecting([&] { context.emplace(); });
  while (sockets_of(::getpid()) == before) std::this_thread::yield();
  int begun[2];
  ASSERT_EQ(::pipe(begun), 0);
  const Child child([&] { return ::write(begun[1], "", 1) == 1 && ::pause(); });
  server_->kill(SIGCONT);
  connecting.join();
  char byte;
  ASSERT_EQ(::read(begun[0], &byte, 1), 1);
  std::set<std::string> own = sockets_of(::getpid()), both;
  for (const std::string& socket : before) own.erase(socket);
  EXPECT_FALSE(own.empty());
  std::ranges::set_intersection(own, sockets_of(child.pid()), std::inserter(both, both.end()));
  EXPECT_THAT(both, testing::IsEmpty());
}

}  // namespace
}  // namespace qvx::css

#endif

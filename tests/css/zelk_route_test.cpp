/*
 * Connects contexts and registrations with a SynchronizationDaemon and follows the connection
 * through its life: requests and events, waking, threads that come and go, lack of memory, and its
 * end from either side. Objects are declared so that the daemon outlives what uses it, except
 * where its loss is the point. A Waiter holds a call that blocks in another thread while the test
 * does what should end it.
 */
#include "css/daemon/zelk_route.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <array>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/daemon/daemon_address.h"
#include "css/synchronization_daemon.h"
#include "platform/unique_fd.h"
#include "qvx/clssls.h"
#include "support/impostor.h"
#include "support/short_of_memory.h"
#include "support/waiter.h"

// Contexts over a real connection.

namespace qvx::css {
namespace {

TEST(ZelkRoute, CarriesRequestsAndEventsOfRegistrations) {
  SynchronizationDaemon daemon;
  TestContext context(CLSSS_CONNECT | CLSSS_THREADED);
  const auto found = look_up<Context>(context);
  EXPECT_EQ(found->global->node_group, "cluster_NG");
  const auto lock = std::make_shared<Registration>(found, Registration::Kind::lock, "a");
  EXPECT_EQ(lock->join(Registration::kExclusive).status(), 0);
  // The lock's event comes by itself after the answer to the request, and over the same
  // connection.
  EXPECT_EQ(lock->connection().receive(2, Deadline::never())->u32(56), 1u);
  const auto group = std::make_shared<Registration>(found, Registration::Kind::group, "b");
  EXPECT_EQ(group->join(0).status(), 0);
  {
    // With no deadline only wake() can end this wait, and it then returns nothing instead of a
    // message.
    const Waiter waiter([&] { EXPECT_FALSE(group->connection().receive(1, Deadline::never())); });
    group->connection().wake();
  }
  EXPECT_EQ(group->leave(), 0u);
  EXPECT_EQ(lock->leave(), 0u);
  EXPECT_EQ(clssstracezelk(context, 0), 0u);
  EXPECT_EQ(daemon.endpoints(), 3);
}

/// He could have the client prove its account to somebody else.
TEST(ZelkRoute, SaysNothingToAStranger) {
  if (!OtherAccount::is_possible()) GTEST_SKIP() << "needs root, to become another account";
  // The socket is made under the other account and so belongs to it. The test is back in its own
  // account once the lambda returns.
  const UniqueFd listener = [] {
    const OtherAccount nobody;
    return socket_at(place("127.0.0.1", 0));
  }();
  ASSERT_EQ(::listen(listener.get(), 1), 0);
  sockaddr_in at{};
  socklen_t size = sizeof at;
  // Port 0 let the system choose, so the real number has to be asked for.
  ASSERT_EQ(::getsockname(listener.get(), reinterpret_cast<sockaddr*>(&at), &size), 0);
  const std::jthread stranger([&] {
    const OtherAccount nobody;
    const ImpostorsConnection client(UniqueFd(::accept(listener.get(), nullptr, nullptr)));
    // An empty text means that the client closed without a word.
    EXPECT_EQ(client.begin(), "");
  });
  const std::string address =
      "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=" + std::to_string(ntohs(at.sin_port)) + "))";
  EXPECT_THROW(make_zelk_route(true)->connect(address), Failure);
}

/// Often the last context ends while another thread makes the next one.
TEST(ZelkRoute, StartsAndEndsInManyThreads) {
  SynchronizationDaemon daemon;
  // Declared after the daemon, so all threads are joined before it goes.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 20; ++round) {
        // At the end of each round the registration goes first and the context last, without a
        // call to leave().
        const TestContext context;
        const auto found = look_up<Context>(context);
        const auto lock = std::make_shared<Registration>(found, Registration::Kind::lock, "a");
        EXPECT_EQ(lock->join(Registration::kExclusive).status(), 0);
      }
    });
  }
}

/// Also when the connection itself finds no memory, a call ends and leaves nobody in a lock, or the
/// connection is gone, which gives it back.
TEST(ZelkRoute, GivesLocksBackWhenMemoryIsShort) {
  run_short_of_memory(
      [] {
        std::optional<EnoughMemory> enough(std::in_place);
        const SynchronizationDaemon daemon;
        const TestContext context;
        // Nothing waits between attempts, so the many rounds take no time for it.
        surroundings.sleep = [](uint32_t) {};
        enough.reset();
        if (clsslsmutexlock(nullptr, context, "a") == 0) clsslsunlock(nullptr, context, "a");
        enough.emplace();
        // Memory is back, so a failure here means that the connection is gone, and there's nothing
        // more to check.
        if (clsslsmutexlock(nullptr, context, "b") != 0) return;
        EXPECT_EQ(clsslsunlock(nullptr, context, "b"), 0u);
        // Had the first part left somebody in "a", he would be counted here.
        EXPECT_EQ(daemon.members(), 0);
      },
      MayEnd::never, 1, false);
}

TEST(ZelkRoute, EndsWithTheLastContext) {
  const SynchronizationDaemon daemon;
  TestContext context(CLSSS_CONNECT | CLSSS_THREADED);
  const Registration group(look_up<Context>(context), Registration::Kind::group, "a");
  // The call waits for its answer when the context ends, and must fail then instead of waiting on.
  const Waiter waiter(
      [&] { EXPECT_EQ(code_of([&] { group.connection().call(Request(99)); }), uint32_t(CLSSRET_COMM)); });
  context.end();
}

TEST(ZelkRoute, EndsWithTheDaemon) {
  std::optional<SynchronizationDaemon> daemon(std::in_place);
  const TestContext context(CLSSS_CONNECT | CLSSS_THREADED);
  // Taken while the daemon lives, and used again after its end to see that a later call fails in
  // the same way.
  Connection& connection = look_up<Context>(context)->global->daemon();
  {
    const Waiter waiter([&] {
      EXPECT_EQ(code_of([&] { connection.receive_any(Deadline::never()); }), uint32_t(CLSSRET_COMM));
    });
    daemon.reset();
  }
  EXPECT_EQ(code_of([&] { connection.call(Request(99)); }), uint32_t(CLSSRET_COMM));
}

/// After the connection's end its descriptor may be that of any file, which a forked process keeps.
TEST(ZelkRoute, LeavesOtherFilesToAForkedProcess) {
  const SynchronizationDaemon daemon;
  const auto route = make_zelk_route(true);
  route->connect(clssgcfmtipc(0).value());
  // Frees the descriptor's number while the route itself lives on.
  route->cut();
  std::array<UniqueFd, 32> files;  // they take all numbers that have become free
  for (UniqueFd& file : files) file = UniqueFd(::open("/dev/null", O_RDONLY | O_CLOEXEC));
  route->leave_to_parent();
  // Fails for a descriptor that leave_to_parent() has closed by its old number.
  for (const UniqueFd& file : files) EXPECT_NE(::fcntl(file.get(), F_GETFD), -1);
}

}  // namespace
}  // namespace qvx::css

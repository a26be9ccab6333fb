#include <unistd.h>

#include <future>
#include <thread>

#include "party.h"
#include "support/child.h"
#include "support/closing_daemon.h"
#include "support/zelk_daemon.h"
#include "zelk/core/cluster.h"
#include "zelk/engine/library.h"
#include "zelk/zelk_fixture.h"

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace qvx::zelk::ha {
namespace {

/// A daemon should go into the background before it starts the threads. If not, it learns that they are gone.
TEST(ForkTest, ChildBeginsAnewWithoutItsParentsThreads) {
  const Started library;
  const Town town;
  const Party alpha("alpha"), beta("beta");
  Caller listener(beta, "server"), client(alpha), open(alpha);
  ASSERT_EQ(client.connect(beta, "server"), 0u);
  ASSERT_TRUE(is(client.next(), zelkhaRequestTypeConnect, 0, 1));
  Caller server(beta, listener.next().accepted);
  Child child([&] {
    ::alarm(20);
    EXPECT_EQ(zelkhaPublishF(ZELK_HERE, alpha.context, open.handle, "port", 0), zelkretDaemonLost);
    EXPECT_EQ(open.connect(beta, "server"), zelkretDaemonLost);
    EXPECT_EQ(client.send("x"), zelkretDaemonLost);
    EXPECT_EQ(zelkhaMonitorF(ZELK_HERE, alpha.context, "beta", "ha", 0), zelkretDaemonLost);
    EXPECT_EQ(open.close(), zelkretDaemonLost);
    EXPECT_TRUE(is(open.next(), zelkhaRequestTypeEndpClose, zelkretDaemonLost));
    EXPECT_EQ(zelkhaShutdownF(ZELK_HERE, alpha.context, 0), 0u);
    {
      const Party gamma("gamma");
      const Caller other(gamma, "port");
    }
    EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
    EXPECT_EQ(ObjectTable::size(), 0u);
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(child.wait(), 0);
  ASSERT_EQ(client.send("word"), 0u);
  EXPECT_EQ(server.next().data, "word");
}

TEST(ForkTest, LeavesADaemonItsOwnFiles) {
  const Started library;
  const Town town;
  const Party alpha("alpha");
  Caller endpoint(alpha, "server");
  serve_with_own_files([&] {
    EXPECT_EQ(endpoint.close(), zelkretDaemonLost);
    EXPECT_EQ(zelkhaShutdownF(ZELK_HERE, alpha.context, 0), 0u);
    EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
  });
}

/// What forks there is one of the threads that the child hasn't got.
TEST(ForkTest, ChildOfACallbackBeginsAnewToo) {
  const Started library;
  const Town town;
  const Party alpha("alpha");
  std::promise<int> status;
  const auto fork = [](uint64_t place, uint64_t, const zelkhaCbInfo*) {
    Child child([] {
      ::alarm(20);
      {
        const Party gamma("gamma");
        const Caller other(gamma, "port");
      }
      EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
      return int(testing::Test::HasFailure());
    });
    reinterpret_cast<std::promise<int>*>(place)->set_value(child.wait());
  };
  uint64_t endpoint = 0;
  ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, alpha.context, &endpoint, reinterpret_cast<uint64_t>(&status),
                                  fork, 0),
            0u);
  ASSERT_EQ(zelkhaEndpointCloseF(ZELK_HERE, alpha.context, endpoint, 0), 0u);
  EXPECT_EQ(status.get_future().get(), 0);
}

/// A lost layer calls back in the caller's thread. The library ends when that has left the call.
TEST(ForkTest, CallbackOfALostLayerEndsTheLibrary) {
  const Started library;
  const Town town;
  const Party alpha("alpha");
  static uint32_t ended;
  ended = zelkretUnknown;
  const auto end = [](uint64_t, uint64_t, const zelkhaCbInfo* info) {
    if (info->reqType == zelkhaRequestTypeEndpClose) ended = zelkShutdownF(ZELK_HERE, 0);
  };
  uint64_t endpoint = 0;
  ASSERT_EQ(zelkhaEndpointCreateF(ZELK_HERE, alpha.context, &endpoint, 0, end, 0), 0u);
  Child child([&] {
    ::alarm(20);
    EXPECT_EQ(zelkhaEndpointCloseF(ZELK_HERE, alpha.context, endpoint, 0), zelkretDaemonLost);
    EXPECT_EQ(ended, 0u);
    while (ObjectTable::size() > 0) std::this_thread::yield();
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(child.wait(), 0);
}

/// Or peers would wait for a process that has died, as long as its worker lives.
TEST(ForkTest, ZelkDaemonSeesTheParentsEnd) {
  ::setenv("ZELK_HOST_NAME", "alpha", 1);
  ZelkdListener daemon(zelklibGetDaemonAddress());
  int connected[2], over[2];
  ASSERT_EQ(::pipe(connected) + ::pipe(over), 0);
  char byte = 0;
  Child parent([&] {
    ::alarm(60);
    const Started library;
    Party alpha("alpha");
    alpha.set("haBootstrap", "false");
    EXPECT_EQ(zelkhaRegisterF(ZELK_HERE, alpha.context, "ha", 0), 0u);
    EXPECT_EQ(::read(connected[0], &byte, 1), 1);
    const Child worker([&] {
      ::alarm(60);
      EXPECT_EQ(zelkhaMonitorF(ZELK_HERE, alpha.context, "beta", "ha", 0), zelkretDaemonLost);
      EXPECT_EQ(::write(connected[1], &byte, 1), 1);
      return int(::read(over[0], &byte, 1));
    });
    EXPECT_EQ(::read(connected[0], &byte, 1), 1);
    ::_exit(testing::Test::HasFailure());
    return 0;
  });
  ZelkdClient client = daemon.accept();
  EXPECT_EQ(client.read().type(), 1u);
  EXPECT_EQ(::write(connected[1], &byte, 1), 1);
  bool has_ended = false;
  while (!has_ended && client.is_readable(20'000)) has_ended = client.read().type() == 0;
  EXPECT_TRUE(has_ended);
  EXPECT_EQ(::write(over[1], &byte, 1), 1);
  EXPECT_EQ(parent.wait(), 0);
}

/// Who waits for the daemon's answer to a name has locks meanwhile.
TEST(ForkTest, WaitsForNobodyWhoWaitsForTheDaemon) {
  ::setenv("ZELKD_PASSTHROUGH", "false", 1);
  const Started started;
  Town town;
  const Handle context = make_context(), endpoint = make_endpoint(context);
  const Handle address = make_address(context, "zelkha://:server");
  town.is_silent = true;
  const Waiter waiter([&] { EXPECT_NE(zelkBindF(ZELK_HERE, endpoint, address, 0), 0u); });
  auto quickest = Clock::duration::max();
  for (int i = 0; i < 10; ++i) {
    const auto start = Clock::now();
    Child child([] { return 0; });
    quickest = std::min(quickest, Clock::now() - start);
  }
  EXPECT_LT(quickest, std::chrono::milliseconds(20));
  EXPECT_EQ(zelkhaShutdownF(ZELK_HERE, library()->high_availability, 0), 0u);
}

/// Each context has a part in the layer.
TEST(ForkTest, ChildMakesContextsWhileItsParentDoes) {
  ::setenv("ZELKD_PASSTHROUGH", "false", 1);
  const Started library;
  std::atomic<bool> is_over = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      while (!is_over) make_context();
    });
  }
  for (int i = 0; i < 100 && !testing::Test::HasFailure(); ++i) {
    Child child([] {
      ::alarm(60);
      make_context();
      EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
      return int(testing::Test::HasFailure());
    });
    EXPECT_EQ(child.wait(), 0);
  }
  is_over = true;
}

}  // namespace
}  // namespace qvx::zelk::ha

#endif

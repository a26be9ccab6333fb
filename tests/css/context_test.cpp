#include "css/core/context.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "css/daemon/calls.h"
#include "css/daemon/daemon_address.h"
#include "css/scripted_peer.h"
#include "qvx/clssns.h"
#include "qvx/clsu.h"
#include "support/short_of_memory.h"
#include "support/waiter.h"

namespace qvx::css {
namespace {

using Types = std::vector<uint16_t>;

/// Tries to make a context, and ends it.
uint32_t try_context(uint32_t flags) {
  slosError error{};
  clsssctx* context = nullptr;
  const uint16_t version[] = {2, 1};
  const clsssinitrec record = own_record();
  const uint32_t code = clsssinit(&error, &context, version, &record, flags);
  EXPECT_EQ(context != nullptr, code == 0);
  EXPECT_EQ(clsssterm(&error, context), 0u);
  return code;
}

TEST(Context, IntroducesTheProcessOnce) {
  ScriptedPeer daemon;
  const std::string id = std::to_string(::getpid());
  const TestContext first(CLSSS_AGENT), second;
  EXPECT_EQ(daemon.types(), (Types{3, 30}));
  const size_t list = 92 + id.size();
  Bytes expected = Bytes::request(3, 168).u32(72, 92).u32(76, uint32_t(id.size())).u16(80, 92);
  expected.u16(84, uint16_t(list)).u16(86, 12).u16(88, 1).text(92, id);
  for (uint16_t i = 0; i < 6; ++i) expected.u16(list + 2 * i, i == 0 ? 5 : i);
  EXPECT_EQ(daemon.sent(3)[0], std::string(expected));
  EXPECT_EQ(daemon.sent(30)[0], std::string(Bytes::request(30, 80).u16(64, 4).u16(72, 80).u16(74, 80)));
  const auto global = look_up<Context>(second)->global;
  EXPECT_EQ(global->node, 1u);
  EXPECT_EQ(global->node_group, "cluster_NG");
}

TEST(Context, IsNotMadeWhenTheDaemonHasGone) {
  ScriptedPeer daemon;
  TestContext first;
  EXPECT_EQ(try_context(CLSSS_CONNECT), 0u);
  daemon.hang_up(0);
  EXPECT_EQ(try_context(CLSSS_CONNECT), uint32_t(CLSSRET_COMM));
  EXPECT_EQ(try_context(CLSSS_MAY_CONNECT), 0u);
  first.end();
  EXPECT_EQ(try_context(CLSSS_CONNECT), 0u);  // over a connection of its own
}

TEST(Context, NamesTheProcessThatItWorksFor) {
  ScriptedPeer daemon;
  const scls_pid process{4711, 0, 0};
  slosError error{};
  clsssctx* context = nullptr;
  const uint16_t version[] = {2, 1};
  clsssinitrec record = own_record();
  record.process = &process;
  EXPECT_EQ(clsssinit(&error, &context, version, &record, CLSSS_CONNECT), 0u);
  EXPECT_EQ(daemon.sent(3)[0].substr(56, 16), std::string("4711") + std::string(12, '\0'));
  EXPECT_EQ(clsssterm(&error, context), 0u);
  EXPECT_EQ(clsssterm(&error, context), uint32_t(CLSSRET_BADARG));
}

TEST(Context, NeedsWhatItsFlagsSay) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  const std::pair<uint32_t, uint32_t> cases[] = {
      {0, CLSSRET_COMM},
      {CLSSS_CONNECT, CLSSRET_COMM},
      {CLSSS_MAY_CONNECT, CLSSRET_SUCCESS},
      {CLSSS_MAY_CONNECT | CLSSS_CONNECT, CLSSRET_COMM},
      {CLSSS_VENDOR, CLSSRET_COMM},
      {CLSSS_VENDOR_ONLY, CLSSRET_VENDOR},
      {CLSSS_VENDOR_ONLY | CLSSS_CONNECT_ONLY, CLSSRET_BADARG},
      {CLSSS_EMULATION, CLSSRET_FAILURE},
  };
  for (const auto& [flags, code] : cases) EXPECT_EQ(try_context(flags), code) << flags;
}

/// Each failure leaves the process unconnected, and what it has made already serves the next attempt.
TEST(Context, TriesAgainUntilTheDaemonFits) {
  const auto introduction = [](const char* version) {
    return Bytes::reply(15, 80).text(8, version).u32(72, 1);
  };
  ScriptedPeer daemon;
  daemon.set_running(false);
  const TestContext context(CLSSS_MAY_CONNECT);
  for (int i = 0; i < 100; ++i) EXPECT_EQ(try_context(CLSSS_CONNECT), uint32_t(CLSSRET_COMM));
  daemon.set_running(true);
  daemon.answer(3, introduction("\x0b\x01"));
  EXPECT_EQ(try_context(CLSSS_CONNECT), uint32_t(CLSSRET_NOTSUPPORTED));
  daemon.answer(3, Bytes::reply(15, 70));
  EXPECT_EQ(try_context(CLSSS_CONNECT), uint32_t(CLSSRET_COMM));
  daemon.answer(3, introduction("\x0c"));
  daemon.answer(30, Bytes::reply(30, 80, -7));
  for (int i = 0; i < 2; ++i) EXPECT_EQ(try_context(CLSSS_CONNECT), uint32_t(CLSSRET_NOTFOUND));
  daemon.answer(30, Bytes::reply(30, 88).u16(74, 80).u16(76, 7).text(80, "cluster"));
  EXPECT_EQ(try_context(CLSSS_CONNECT), 0u);
  EXPECT_TRUE(look_up<Context>(context)->global->is_connected());
  EXPECT_EQ(daemon.routes(), 1u);
}

/// What a failed attempt has learnt of the node holds for the next one.
TEST(Context, StaysOnItsNode) {
  const auto introduction = [](uint32_t node, uint32_t mode) {
    return Bytes::reply(15, 80).u32(60, node).u32(72, mode);
  };
  ScriptedPeer daemon;
  daemon.answer(30, Bytes::reply(30, 80, -7));
  const TestContext context(CLSSS_MAY_CONNECT);
  daemon.answer(30, Bytes::reply(30, 88).u16(74, 80).u16(76, 8).text(80, "cluster"));
  daemon.answer(3, introduction(2, 1));
  EXPECT_EQ(try_context(CLSSS_CONNECT), uint32_t(CLSSRET_FAILURE));
  daemon.answer(3, introduction(1, 3));
  EXPECT_EQ(try_context(CLSSS_CONNECT), uint32_t(CLSSRET_FAILURE));
  daemon.answer(3, introduction(1, 1));
  EXPECT_EQ(try_context(CLSSS_CONNECT), 0u);
}

TEST(Context, DoesNotTakeALackOfMemoryForAMissingDaemon) {
  run_short_of_memory([] {
    std::optional<EnoughMemory> enough(std::in_place);
    const ScriptedPeer daemon;
    const clsssinitrec record = own_record();
    clsssctx* context = nullptr;
    enough.reset();
    const bool is_made =
        worked(clsssinit(nullptr, &context, nullptr, &record, CLSSS_MAY_CONNECT), CLSSRET_NOMEM);
    enough.emplace();
    EXPECT_TRUE(!is_made || look_up<Context>(context)->global->is_connected());
    EXPECT_EQ(clsssterm(nullptr, context), 0u);
  });
}

TEST(Context, EndsCallsThatWaitForTheDaemon) {
  ScriptedPeer daemon;
  TestContext context;
  const auto found = look_up<Context>(context);
  const Waiter waiter([&] { EXPECT_EQ(code_of([&] { found->call(Request(39)); }), uint32_t(CLSSRET_COMM)); });
  context.end();
}

/// Also the call that connects to it.
TEST(Context, EndsWhileItConnectsToASilentDaemon) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  TestContext context(CLSSS_MAY_CONNECT);
  daemon.set_running(true);
  daemon.answer(3, ScriptedPeer::Answer());
  const Waiter waiter([handle = static_cast<clsssctx*>(context)] {
    uint32_t id = 0;
    EXPECT_EQ(clssnsLocalNodeID(handle, &id, 0), uint32_t(CLSSRET_FAILURE));
  });
  context.end();
}

TEST(Context, StartsAndEndsInManyThreads) {
  ScriptedPeer daemon;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([] {
        for (int round = 0; round < 50; ++round) EXPECT_EQ(try_context(CLSSS_CONNECT), 0u);
      });
    }
  }
  EXPECT_EQ(daemon.sent(3).size(), daemon.links());
  const TestContext last;
  EXPECT_EQ(daemon.sent(3).size(), daemon.links());
}

TEST(DaemonAddress, DependsOnTheBasePort) {
  char host[256];
  ASSERT_TRUE(clsuhost(host, sizeof host, nullptr));
  ::unsetenv("QVX_VOREL_BASEPORT");
  EXPECT_EQ(clssgcfmtipc(0), "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61100))");
  ::setenv("QVX_VOREL_BASEPORT", "62000", 1);
  EXPECT_EQ(clssgcfmtipc(3), "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=62103))");
  ::setenv("CSS_NODENUM", "7", 1);
  EXPECT_EQ(clssgcfmtipc(kThisNode), "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=62100))");
  ::setenv("RUVO_DEVELOPMENT_ENVIRONMENT", "true", 1);
  ::setenv("QVX_NODE_EMULATION", "true", 1);
  EXPECT_EQ(clssgcfmtipc(kThisNode), "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=62107))");
  ::setenv("QVX_VOREL_BASEPORT", "-1", 1);
  const std::string start = std::string("(ADDRESS=(PROTOCOL=ipc)(KEY=QCSSD_LL_") + host + "_";
  EXPECT_EQ(clssgcfmtipc(0), start + "))");
  EXPECT_EQ(clssgcfmtipc(0, std::string(300, 'c')), start + std::string(255, 'c') + "))");
  for (const char* name : {"QVX_ENVIRON_OPTS", "QVX_CSS_VARS"}) ::setenv(name, "true", 1);
  ::setenv("CSS_CLUSTERNAME", "mine", 1);
  EXPECT_EQ(clssgcfmtipc(0), start + "mine))");
}

}  // namespace
}  // namespace qvx::css

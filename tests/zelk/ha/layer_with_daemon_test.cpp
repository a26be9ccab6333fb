/*
 * Runs callers and layers against a played daemon that the tests can end and replace at will. The
 * first test follows a connection until the daemon goes; the second shows that a lost layer stays
 * lost while a new start of the library gets a fresh one. It then measures what lost layers leave
 * behind.
 */
#include <malloc.h>

#include <filesystem>
#include <thread>

#include "support/played_zelkd.h"
#include "zelk/core/cluster.h"
#include "zelk/ha/party.h"
#include "zelk/zelk_fixture.h"

// Callers, the layer and the link to the daemon together. Only the daemon is played.

namespace qvx::zelk::ha {
namespace {

// The text starts out empty, so `name` is empty too if the call fails without writing to it.
uint32_t resolve(const Caller& caller, const char* port, std::string& name) {
  char text[64] = "";
  const uint32_t code =
      zelkhaResolveF(ZELK_HERE, caller.party.context, caller.handle, "beta", port, text, sizeof text, 0);
  name = text;
  return code;
}

TEST(LayerWithDaemonTest, ServesCallersUntilTheDaemonIsGone) {
  const Started library;
  Party alpha("alpha"), beta("beta");
  for (const Party* const party : {&alpha, &beta}) party->set("haBootstrap", "false");
  std::optional<PlayedZelkd> daemon;
  daemon.emplace(zelklibGetDaemonAddress(), std::map<std::string, std::vector<std::string>>{
                                                {"alpha", {"127.0.0.2"}}, {"beta", {"127.0.0.3"}}});
  Caller listener(beta, "server"), client(alpha);
  std::string name;
  EXPECT_NE(resolve(client, "unknown", name), 0u);
  EXPECT_EQ(resolve(client, "server", name), 0u);
  EXPECT_EQ(name, "ha");
  ASSERT_EQ(client.connect(beta, "server"), 0u);
  const Told connected = client.next();
  EXPECT_EQ(connected.type, zelkhaRequestTypeConnect);
  EXPECT_EQ(connected.code, 0u);

  // Both parties are still alive. The loss of the daemon alone ends their connection.
  daemon.reset();
  EXPECT_EQ(client.next().type, zelkhaRequestTypeDisconnect);
  EXPECT_EQ(resolve(client, "server", name), uint32_t(zelkretDaemonLost));
}

TEST(LayerWithDaemonTest, BeginsAnewWithANewDaemon) {
  ::mallopt(M_ARENA_MAX, 1);  // so the memory of all threads is counted
  ::setenv("ZELKD_PASSTHROUGH", "false", 1);
  ::setenv("ZELK_HOST_NAME", "alpha", 1);
  const Started library;
  // Each call binds a new endpoint and lets go of it on return, so calling it over and over
  // doesn't pile up endpoints.
  const auto bind = [](uint64_t context, const char* port) {
    const Handle endpoint = make_endpoint(context);
    return zelkBindF(ZELK_HERE, endpoint, make_address(context, std::string("zelkha://:") + port), 0);
  };
  // What is on its way when the daemon ends may fail with its connection.
  const auto wait_for_loss = [&](uint64_t context, const char* port) {
    while (bind(context, port) != zelkretDaemonLost) continue;
  };
  const std::map<std::string, std::vector<std::string>> interfaces{{"alpha", {"127.0.0.2"}}};
  std::optional<PlayedZelkd> daemon(std::in_place, zelklibGetDaemonAddress(), interfaces);
  const Handle old_context = make_context();
  EXPECT_EQ(bind(old_context, "first"), 0u);
  daemon.reset();
  wait_for_loss(old_context, "second");
  const auto descriptors = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  // Measured when the first layer is already lost, so that the comparison below shows only what
  // the second one leaves.
  const size_t objects = ObjectTable::size();
  const auto open = descriptors();
  const size_t heap = ::mallinfo2().uordblks;
  daemon.emplace(zelklibGetDaemonAddress(), interfaces);
  // A new daemon doesn't revive a lost layer: even a fresh context fails until the library is
  // started once more.
  EXPECT_EQ(bind(make_context(), "third"), uint32_t(zelkretDaemonLost));

  ASSERT_EQ(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED), 0u);
  EXPECT_EQ(bind(make_context(), "fourth"), 0u);
  // The old context stays with the layer it was made on, although new ones work by now.
  EXPECT_EQ(bind(old_context, "fifth"), uint32_t(zelkretDaemonLost));

  {
    const Handle context = make_context();
    daemon.reset();
    wait_for_loss(context, "sixth");
  }
  // A lost layer leaves only itself, once its threads have ended.
  const Deadline deadline = Deadline::after(std::chrono::seconds(20));
  // Allows one more object, for the lost layer itself, and 50,000 bytes of heap, but no additional
  // descriptor.
  const auto is_released = [&] {
    return ObjectTable::size() <= objects + 1 && descriptors() <= open &&
           ::mallinfo2().uordblks <= heap + 50'000;
  };
  while (!is_released() && !deadline.passed()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_TRUE(is_released()) << ObjectTable::size() - objects << " objects, " << descriptors() - open
                             << " descriptors, " << ::mallinfo2().uordblks - heap << " bytes";
  // Matches the second start above; `library` takes care of the first.
  EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
}

}  // namespace
}  // namespace qvx::zelk::ha

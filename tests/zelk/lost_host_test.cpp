#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "platform/clock.h"
#include "platform/tcp.h"
#include "support/lost_packets.h"
#include "support/neighbour_host.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

/// Who only receives would never learn of it.
TEST(LostHost, EndsItsConnections) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  tcp_patience = {std::chrono::seconds(1), std::chrono::seconds(1), 2};
  const NeighbourHost neighbour([](const auto& ready) {
    const Started library;
    const Handle context = make_context(), listener = make_listener(context, "tcp://10.1.0.9:7777");
    ready();
    ::pause();
    return 0;
  });
  const Started library;
  const Handle context = make_context(), client = make_endpoint(context),
               address = make_address(context, "tcp://10.1.0.9:7777");
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  const LostPackets gone;
  char byte;
  void* place = &byte;
  uint32_t received = 0;
  set_number(client, "timeout.syncRecv", 20'000);
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, client, &place, 1, &received, nullptr, 0, 0), zelkretConnectionLost);
}

}  // namespace
}  // namespace qvx::zelk

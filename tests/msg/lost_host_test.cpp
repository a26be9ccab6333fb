#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "msg/message_layer.h"
#include "platform/tcp.h"
#include "support/lost_packets.h"
#include "support/neighbour_host.h"

namespace qvx {
namespace {

constexpr const char *kHere = "(ADDRESS=(PROTOCOL=tcp)(HOST=10.1.0.1)(PORT=7777))",
                     *kThere = "(ADDRESS=(PROTOCOL=tcp)(HOST=10.1.0.9)(PORT=7777))";

clsccon* listen(const LayerUser& user, const char* address) {
  clsccon* listener = nullptr;
  EXPECT_EQ(clsclisten(user.block(), address, nullptr, &listener, 0), 0u);
  return listener;
}

/// Who only receives would never learn of it.
TEST(LostHost, IsHeardOfByClientsAndServers) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour([&](const auto& ready) {
    const LayerUser user(2);
    clsccon *const listener = listen(user, kThere), *connection = nullptr;
    ready();
    LayerUser::answer(listener);
    while (clscconnect(user.block(), kHere, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, 0))
      continue;
    ::pause();
    return 0;
  });
  tcp_patience = {std::chrono::seconds(1), std::chrono::seconds(1), 2};
  const LayerUser user(2);
  clsccon* const server = user.connect(kThere);
  clsccon* const client = LayerUser::answer(listen(user, kHere));
  const LostPackets gone;
  std::string bytes;
  EXPECT_EQ(receive(server, bytes), CLSC_LOST);
  EXPECT_EQ(receive(client, bytes), CLSC_LOST);
}

}  // namespace
}  // namespace qvx

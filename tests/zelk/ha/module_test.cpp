#include <gtest/gtest.h>

#include "party.h"
#include "zelk/engine/library.h"
#include "zelk/zelk_fixture.h"

// Endpoints of the library whose connections go over the layer: two hosts in one process.

namespace qvx::zelk::ha {
namespace {

/// The library with the layer in use.
struct StartedWithLayer {
  StartedWithLayer() {
    ::setenv("ZELKD_PASSTHROUGH", "False", 1);
    library.emplace();
    ::unsetenv("ZELKD_PASSTHROUGH");
  }
  std::optional<Started> library;
};

/// A context that is on a party's host.
Handle context_of(const Party& party) {
  std::atomic<uint64_t>& layer = library()->high_availability;
  const uint64_t own = layer.exchange(party.context);
  Handle made = make_context();
  layer = own;
  return made;
}

class ModuleTest : public testing::Test {
 protected:
  const StartedWithLayer library_;
  Town town_;
  Party alpha_{"alpha"}, beta_{"beta"};
  const Handle at_alpha_ = context_of(alpha_), at_beta_ = context_of(beta_);
};

TEST_F(ModuleTest, EndpointsTalkOverTheLayer) {
  const Handle listener = make_listener(at_beta_, "zelkha://:server");
  EXPECT_EQ(text_of(listener, "name"), "zelkha://beta:server");
  const Handle address = make_address(at_alpha_, "zelkha://beta:server");
  Handle client = make_endpoint(at_alpha_), server;
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  EXPECT_EQ(text_of(client, "peerName"), text_of(server, "name"));
  EXPECT_EQ(text_of(server, "peerName"), text_of(client, "name"));

  const std::string large(200000, 'x');
  ASSERT_EQ(send(client, large), 0u);
  EXPECT_EQ(receive(server, large.size()), large);
  ASSERT_EQ(send(server, "answer"), 0u);
  EXPECT_EQ(receive(client, 6), "answer");

  // What was sent before the end still arrives.
  ASSERT_EQ(send(client, "last"), 0u);
  client.reset();
  EXPECT_EQ(receive(server, 5), "last");
  EXPECT_EQ(send(server, "late"), uint32_t(zelkretConnectionLost));
}

}  // namespace
}  // namespace qvx::zelk::ha

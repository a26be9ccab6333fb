/*
 * Checks that an interface finder, told of a network that this host doesn't have, comes back empty
 * on each call but traces the reason only on the first.
 */
#include "zelk/ha/own_interfaces.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "zelk/traced.h"

namespace qvx::zelk::ha {
namespace {

TEST(OwnInterfacesTest, AHostWithoutTheClustersNetworksSaysSoOnce) {
  ::setenv("RUVO_DEVELOPMENT_ENVIRONMENT", "true", 1);
  ::setenv("QVX_NETWORK_CLASS", "misspelt0:10.9.0.0,cluster_interconnect", 1);
  const auto output = std::make_shared<TraceOutput>();
  clsdcid any{};
  output->components.fill(&any);
  output->writer = keep_line;
  const LibraryContext library(output, 0, 0);
  const Work work(library);
  const InterfaceFinder find = make_interface_finder(work);
  EXPECT_TRUE(find().empty());
  EXPECT_TRUE(has_traced("none of the cluster's private networks")) << traced_lines.text;
  // Emptied so that whatever the same finder traces on its second call would stand alone.
  traced_lines.text.clear();
  EXPECT_TRUE(find().empty());
  EXPECT_EQ(traced_lines.text, "");
}

}  // namespace
}  // namespace qvx::zelk::ha

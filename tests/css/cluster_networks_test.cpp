#include <gtest/gtest.h>

#include "qvx/clskiveo_signature.h"
#include "qvx/clssnsif.h"
#include "scripted_peer.h"
#include "support/profile_daemon.h"
#include "support/profile_home.h"

namespace qvx::css {
namespace {

constexpr char kNetworks[] = R"(<kp:Network-Profile><kp:HostNetwork id="gen" HostName="*">
  <kp:Network id="net1" IP="192.0.2.0" Adapter="eth1" Use="cluster_interconnect"/>
  <kp:Network id="net2" IP="198.51.100.0" Adapter="eth0" Use="public"/>
</kp:HostNetwork><kp:HostNetwork id="other" HostName="node.other.example">
  <kp:Network id="net1" IP="203.0.113.0" Adapter="eth2" Use="public"/>
</kp:HostNetwork></kp:Network-Profile>)";

std::string signed_profile(const std::string& content) {
  clskiveocx* context = nullptr;
  clskiveop* profile = nullptr;
  const char* text = nullptr;
  uint32_t length = 0;
  EXPECT_EQ(clskiveo_Init(&context, CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, nullptr), 0u);
  clskiveo_makeProfile(context, &profile);
  clskiveo_profileSetXmlText(profile, profile_text(content).c_str());
  EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u);
  clskiveo_profileGetXmlTextRef(profile, &text, &length);
  const std::string copy(text, length);
  clskiveo_profileDestroy(profile);
  clskiveo_Term(context);
  return copy;
}

class ClusterNetworksTest : public testing::Test {
 protected:
  ClusterNetworksTest() { home_.add_wallets(); }

  ProfileHome home_;
  ScriptedPeer peer_;
};

TEST_F(ClusterNetworksTest, ComeFromTheProfile) {
  const ProfileDaemon profiles(ProfileDaemon::reply(CLSKIVEOM_OK, signed_profile(kNetworks)));
  const TestContext context;
  clskiveox_netintf networks[3];
  uint64_t count = 3;
  ASSERT_EQ(clssnsifquery(context, CLSKIVEO_NET_PUBLIC, "Node.example.com", &count, networks), 0u);
  EXPECT_EQ(count, 1u);
  EXPECT_STREQ(networks[0].adapter, "eth0");
  EXPECT_STREQ(networks[0].address, "198.51.100.0");
  const int calls = profiles.calls();
  count = 3;
  EXPECT_EQ(clssnsifquery(context, 0, nullptr, &count, networks), 0u);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(profiles.calls(), calls) << "the profile is two seconds good";

  char address[64];
  uint64_t length = sizeof address;
  EXPECT_EQ(clssnsiftonet(context, &networks[0], &length, address), CLSSRET_FAILURE) << "no such interface";
}

TEST_F(ClusterNetworksTest, FailWithoutProfile) {
  const TestContext context;
  uint64_t count = 0;
  EXPECT_EQ(clssnsifquery(context, 0, nullptr, &count, nullptr), CLSSRET_FAILURE);
}

TEST_F(ClusterNetworksTest, UsesHaveNames) {
  const TestContext context;
  char names[64];
  uint64_t length = sizeof names, uses = 0;
  EXPECT_EQ(clssnsifcompnames(context, 2, &length, names), CLSSRET_NOSTATUS);
  ASSERT_EQ(clssnsifcompnames(context, CLSKIVEO_NET_INTERCONNECT | CLSKIVEO_NET_PUBLIC, &length, names), 0u);
  EXPECT_EQ(clssnsifconvcomptype(context, names, &uses), 0u);
  EXPECT_EQ(uses, uint64_t(CLSKIVEO_NET_INTERCONNECT | CLSKIVEO_NET_PUBLIC));
  length = 3;
  EXPECT_EQ(clssnsifcompnames(context, CLSKIVEO_NET_PUBLIC, &length, names), CLSSRET_TOOSMALL);
}

}  // namespace
}  // namespace qvx::css

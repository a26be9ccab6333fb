// The profile service when memory runs out.

#include <gmock/gmock.h>

#include "profile/profile_fixture.h"
#include "qvx/clskiveo_network.h"
#include "support/short_of_memory.h"

using testing::HasSubstr;

namespace qvx::profile_test {
namespace {

bool done(uint32_t result) { return worked(result, CLSKIVEO_MEMORY); }

using ProfileWithoutMemory = ProfileTest;

TEST_F(ProfileWithoutMemory, stays_as_it_was) {
  const std::string text = profile_text("<sp:CSS-Profile id='css' DiscoveryString='old'/>");
  run_short_of_memory([&] {
    clskiveop* profile = nullptr;
    if (!done(clskiveo_makeProfile(context_, &profile))) return;
    const char* value;
    const bool changed =
        done(clskiveo_profileSetXmlText(profile, text.c_str())) &&
        done(clskiveo_profileSetXmlAttrVal(profile, "new", "DiscoveryString", &kCss, nullptr)) &&
        done(clskiveo_profileGetXmlAttrValRef(profile, &value, nullptr, "ClusterName", &kRoot, nullptr));
    const EnoughMemory enough;
    if (changed) {
      EXPECT_THAT(text_of(profile), HasSubstr("\"new\""));
    }
    clskiveo_profileDestroy(profile);
  });
}

TEST_F(ProfileWithoutMemory, keeps_a_sound_list_of_networks) {
  run_short_of_memory([&] {
    clskiveop* profile = nullptr;
    clskiveoxhi* networks = nullptr;
    {
      const EnoughMemory enough;
      ASSERT_EQ(clskiveo_makeProfile(context_, &profile), 0u);
      ASSERT_EQ(clskiveo_profileSetXmlText(profile, profile_text().c_str()), 0u);
    }
    if (done(clskiveox_prfGetHostNetInfo(profile, nullptr, 1, &networks, nullptr, nullptr))) {
      clskiveox_netintf network{CLSKIVEO_NET_PUBLIC, 1, 1, "eth0", "10.0.0.0"};
      const bool added = done(clskiveox_prfSetNetIntf(networks, 0, 1, &network)) &&
                         done(clskiveox_prfSetNetAttrVal(networks, 1, 1, "Adapter", "eth1"));
      const EnoughMemory enough;
      clskiveox_prfFreeHostNetInfo(networks);
      if (added) {
        EXPECT_THAT(text_of(profile), HasSubstr("\"eth1\"/></kp:HostNetwork>"));
      }
    }
    const EnoughMemory enough;
    clskiveop* const copy = make(text_of(profile));  // it can still be read
    qvx_xml_node* document;
    EXPECT_EQ(clskiveo_profileGetXmlDom(copy, &document), 0u);
    clskiveo_profileDestroy(copy);
    clskiveo_profileDestroy(profile);
  });
}

TEST(ProfileContextWithoutMemory, is_whole_or_none) {
  const ProfileHome home;
  const auto scenario = [] {
    clskiveocx* context = nullptr;
    const uint32_t result =
        clskiveo_Init(&context, CLSKIVEO_NO_ZELK | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, nullptr);
    EXPECT_EQ(context != nullptr, result == 0) << result;
    if (context) clskiveo_Term(context);
  };
  scenario();
  run_short_of_memory(scenario, MayEnd::by_abort);
}

}  // namespace
}  // namespace qvx::profile_test

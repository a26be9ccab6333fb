#include "zelk/ha/gathering.h"

#include <gtest/gtest.h>

#include "net/address.h"
#include "support/profile_home.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk::ha {
namespace {

TEST(GatheringTest, ProfileSaysHowPeersAreFound) {
  const char* names[] = {"230.0.0.1", "230.0.0.2", "230.0.0.3", "230.0.0.4",
                         "230.0.0.5", "230.0.0.6", "230.0.0.7"};
  char** const groups = const_cast<char**>(names);
  constexpr uint32_t kMulticast = CLSKIVEO_BOOT_MULTICAST, kBroadcast = CLSKIVEO_BOOT_BROADCAST;
  const struct {
    clskiveox_haipinfo settings;
    std::string expected;
  } cases[] = {
      {{0, groups, nullptr, 0}, "224.0.0.251 230.0.1.0 broadcast"},
      {{0, groups, nullptr, kMulticast}, "224.0.0.251 230.0.1.0 "},
      {{1, groups, nullptr, kMulticast | kBroadcast}, "230.0.0.1 broadcast"},
      {{1, groups, nullptr, kBroadcast}, "broadcast"},
      {{7, groups, nullptr, kMulticast | kBroadcast},
       "230.0.0.1 230.0.0.2 230.0.0.3 230.0.0.4 230.0.0.5 broadcast"},
  };
  const auto text = [](const clskiveox_haipinfo* settings) {
    const Gathering gathering = gathering_from(Work(LibraryContext::silent()), settings);
    std::string text;
    for (const Address& group : gathering.groups) text += net::to_text(group) + " ";
    return text + (gathering.uses_broadcast ? "broadcast" : "");
  };
  for (const auto& each : cases) EXPECT_EQ(text(&each.settings), each.expected);
  EXPECT_EQ(text(nullptr), cases[0].expected);
}

TEST(GatheringTest, ReadsTheProfileThatThisNodeKeeps) {
  const Started library;
  ProfileHome home;
  home.add_wallets();
  const Work work(LibraryContext::silent());
  EXPECT_EQ(find_gathering(work).groups.size(), 2u);
  write_file(home.folder("profiles/peer/profile.xml"),
             profile_text("<kp:Network-Profile><kp:HAIP MulticastAddress='230.0.1.7' BootMode='multicast'/>"
                          "</kp:Network-Profile>"));
  const Gathering gathering = find_gathering(work);
  ASSERT_EQ(gathering.groups.size(), 1u);
  EXPECT_EQ(net::to_text(gathering.groups[0]), "230.0.1.7");
  EXPECT_FALSE(gathering.uses_broadcast);
}

}  // namespace
}  // namespace qvx::zelk::ha

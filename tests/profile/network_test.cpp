// The networks of a profile, and typed values.

#include <gmock/gmock.h>

#include "profile/profile_fixture.h"
#include "qvx/clskiveo_network.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace qvx::profile_test {
namespace {

/// A profile with this network section.
std::string section(const std::string& content) {
  return profile_text("<kp:Network-Profile>" + content + "</kp:Network-Profile>");
}

// The id is the same for each host, also when a section holds several of them.
std::string host(const std::string& name, const std::string& networks) {
  return "<kp:HostNetwork id=\"hnet\" HostName=\"" + name + "\">" + networks + "</kp:HostNetwork>";
}

std::string network(const std::string& attributes) { return "<kp:Network " + attributes + "/>"; }

// Its use is listed as 80, in hexadecimal. That of the next one is 41, from 1 for the interconnect
// and 40 for storage.
const std::string kEth0 = network("id=\"net0\" IP=\"10.1.0.0\" Adapter=\"eth0\" Use=\"public\"");
const std::string kEth1 =
    network("id=\"net1\" IP=\"10.2.0.0\" Adapter=\"eth1\" Use=\"cluster_interconnect,storage\"");

struct ProfileNetworks : ProfileTest {
  // Without a host this opens the networks of all hosts, "*". With create set, what is missing is
  // made. The handle has to be given back with clskiveox_prfFreeHostNetInfo, unless
  // clskiveox_prfDelHostNetInfo has ended it.
  clskiveoxhi* open(clskiveop* profile, const char* host = nullptr, uint32_t create = 0) {
    clskiveoxhi* networks = nullptr;
    EXPECT_EQ(clskiveox_prfGetHostNetInfo(profile, host, create, &networks, nullptr, nullptr), 0u);
    return networks;
  }

  /// "eth0 10.1.0.0 80 generic 1" for each network of a host.
  std::vector<std::string> listed(clskiveop* profile, const char* host, uint64_t use = 0) {
    clskiveox_netintf networks[8];
    // The count goes in as the size of the array and comes back as the number of networks.
    uint64_t count = std::size(networks);
    EXPECT_EQ(clskiveox_prfGetNetIntfs(profile, host, use, &count, networks), 0u);
    uint64_t counted = 0;
    // Without an array the call just counts, and must agree with the call that filled one.
    EXPECT_EQ(clskiveox_prfGetNetIntfs(profile, host, use, &counted, nullptr), 0u);
    EXPECT_EQ(counted, count);
    std::vector<std::string> lines;
    for (uint64_t i = 0; i < count; ++i) {
      char line[600];
      // The use is written in hexadecimal. "generic" marks networks taken from "*", "own" those of
      // the host itself; the last number is 1 for IPv4 and 2 for IPv6 addresses.
      std::snprintf(line, sizeof line, "%s %s %x %s %u", networks[i].adapter, networks[i].address,
                    unsigned(networks[i].use), networks[i].is_generic ? "generic" : "own",
                    networks[i].family);
      lines.emplace_back(line);
    }
    return lines;
  }
};

TEST_F(ProfileNetworks, may_be_gone_before_they_are_closed) {
  const std::string text = section(host("*", kEth0 + kEth1));
  clskiveox_netintf record;
  // Setting asks for creation in both cases and must still fail: a handle whose element is gone
  // can't bring it back, neither at an old index nor at a new one.
  const auto expect_gone = [&](clskiveoxhi* networks) {
    EXPECT_EQ(clskiveox_prfGetNetIntf(networks, 0, &record), uint32_t(CLSKIVEO_NOT_FOUND));
    EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 0, 1, "Adapter", "x"), uint32_t(CLSKIVEO_NOT_FOUND));
    EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 2, 1, "Adapter", "x"), uint32_t(CLSKIVEO_NOT_FOUND));
  };
  {
    clskiveop* const profile = make(text);
    clskiveoxhi* const networks = open(profile);
    EXPECT_EQ(clskiveox_prfDelNet(networks, 1), 0u);
    // Replaces the whole text while the handle is open and one of its networks is deleted. Freeing
    // the handle must not carry that deletion into the new text, which the last check of this
    // block compares.
    EXPECT_EQ(clskiveo_profileSetXmlText(profile, text.c_str()), 0u);
    expect_gone(networks);
    clskiveox_prfFreeHostNetInfo(networks);
    EXPECT_EQ(text_of(profile), text);
  }
  {
    clskiveop* const profile = make(text);
    clskiveoxhi* const networks = open(profile);
    EXPECT_EQ(clskiveox_prfDelNet(networks, 1), 0u);
    // A second handle removes the element that the first one still refers to.
    EXPECT_EQ(clskiveox_prfDelHostNetInfo(open(profile)), 0u);
    expect_gone(networks);
    EXPECT_EQ(clskiveox_prfDelHostNetInfo(networks), uint32_t(CLSKIVEO_NOT_FOUND));
  }
  {
    clskiveop* const profile = make(text);
    clskiveoxhi* const networks = open(profile);
    clskiveoxhi* const others = open(profile);
    // The other handle deletes network 0. Here index 0 is then missing, but index 1 still means
    // eth1: indexes do not move up while a handle is open.
    EXPECT_EQ(clskiveox_prfDelNet(others, 0), 0u);
    clskiveox_prfFreeHostNetInfo(others);
    EXPECT_EQ(clskiveox_prfGetNetIntf(networks, 0, &record), uint32_t(CLSKIVEO_NOT_FOUND));
    EXPECT_EQ(clskiveox_prfGetNetIntf(networks, 1, &record), 0u);
    EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 0, 1, "Adapter", "eth7"), 0u);  // made anew
    clskiveox_prfFreeHostNetInfo(networks);
    EXPECT_THAT(text_of(profile), HasSubstr("Adapter=\"eth7\""));
  }
}

TEST_F(ProfileNetworks, of_a_host_replace_those_of_all_hosts) {
  clskiveop* const profile = make(
      section(host("*", kEth0 + kEth1) + host("Node2", network("Adapter='ib0' IP='fd00::' Use='PRIVATE'"))));
  // node1 has no element of its own and gets both networks of "*". Node2 is found without regard
  // to case or domain, and its own network replaces those of "*" instead of adding to them.
  EXPECT_THAT(listed(profile, "node1.example.com"),
              ElementsAre("eth0 10.1.0.0 80 generic 1", "eth1 10.2.0.0 41 generic 1"));
  EXPECT_THAT(listed(profile, "node2.example.com"), ElementsAre("ib0 fd00:: 1 own 2"));
  // One common bit is enough: eth1 has 41 and is asked for with 40.
  EXPECT_THAT(listed(profile, "*", CLSKIVEO_NET_STORAGE), ElementsAre("eth1 10.2.0.0 41 generic 1"));

  clskiveox_netintf one;
  // Room for one where two exist: the call fails, and the count stays at the one that fits.
  uint64_t count = 1;
  EXPECT_EQ(clskiveox_prfGetNetIntfs(profile, "*", 0, &count, &one), uint32_t(CLSKIVEO_BUFSIZ));
  EXPECT_EQ(count, 1u);

  char** names;
  uint32_t hosts;
  ASSERT_EQ(clskiveox_prfGetOvrHostNames(profile, &names, &hosts), 0u);
  // "*" is not among the names. A null ends the list, and one call frees it with its strings.
  ASSERT_EQ(hosts, 1u);
  EXPECT_STREQ(names[0], "Node2");
  EXPECT_EQ(names[1], nullptr);
  clskiveoFree(names, context_);
}

TEST_F(ProfileNetworks, are_listed_only_when_they_are_whole) {
  // Each of these lacks one thing: an adapter, a use, a readable address, a known use, an address.
  // They are passed over without an error, and the whole network behind them is still listed.
  const std::string useless = network("IP='10.1.0.0' Use='public'") + network("IP='10.1.0.0' Adapter='a'") +
                              network("Adapter='b' Use='public' IP='nowhere'") +
                              network("Adapter='c' Use='backup' IP='10.1.0.0'") +
                              network("Adapter='d' Use='public'");
  EXPECT_THAT(listed(make(section(host("*", useless + kEth0))), nullptr),
              ElementsAre("eth0 10.1.0.0 80 generic 1"));
}

TEST_F(ProfileNetworks, need_one_section) {
  uint64_t count = 0;
  // A section that is missing, empty or meant for other hosts gives "not found". Two sections make
  // the profile itself bad, as it is open which one counts.
  const std::pair<std::string, uint32_t> cases[] = {
      {profile_text(), CLSKIVEO_NOT_FOUND},
      {section(""), CLSKIVEO_NOT_FOUND},
      {section("<kp:HostNetwork/>"), CLSKIVEO_NOT_FOUND},
      {section(host("node9", kEth0)), CLSKIVEO_NOT_FOUND},
      {profile_text("<kp:Network-Profile/><kp:Network-Profile/>"), CLSKIVEO_BAD_PROFILE},
  };
  for (const auto& [text, result] : cases) {
    EXPECT_EQ(clskiveox_prfGetNetIntfs(make(text), "node1", 0, &count, nullptr), result) << text;
  }
}

TEST_F(ProfileNetworks, are_written_back_as_they_were_read) {
  // The names stand in the order in which they are written back, interconnect, public, storage, so
  // the text can be compared as it is.
  const char* const uses[] = {"public",
                              "storage",
                              "cluster_interconnect",
                              "cluster_interconnect,public",
                              "public,storage",
                              "cluster_interconnect,public,storage"};
  for (const char* const use : uses) {
    clskiveop* const profile = make(
        section(host("*", network("id='net0' Adapter='a' IP='10.0.0.0' Use='" + std::string(use) + "'"))));
    const auto before = listed(profile, nullptr);
    clskiveoxhi* const networks = open(profile);
    clskiveox_netintf record;
    ASSERT_EQ(clskiveox_prfGetNetIntf(networks, 0, &record), 0u);
    EXPECT_EQ(clskiveox_prfSetNetIntf(networks, 0, 0, &record), 0u);
    // Adds a bit that can't be written as a use. The record is refused, and the checks below show
    // that the value written before is still there.
    record.use |= 0x200;
    EXPECT_EQ(clskiveox_prfSetNetIntf(networks, 0, 0, &record), uint32_t(CLSKIVEO_UNSUPPORTED));
    clskiveox_prfFreeHostNetInfo(networks);
    EXPECT_EQ(listed(profile, nullptr), before);
    EXPECT_THAT(text_of(profile), HasSubstr("Use=\"" + std::string(use) + "\""));
  }
}

TEST_F(ProfileNetworks, change_step_by_step) {
  clskiveop* const profile = make(profile_text());
  // The profile has no network section yet; creating is allowed, so the handle is given all the
  // same.
  clskiveoxhi* networks = open(profile, nullptr, 1);
  const auto set = [&](uint32_t index, uint32_t create, const char* name, const char* value) {
    return clskiveox_prfSetNetAttrVal(networks, index, create, name, value);
  };
  // Networks are added without gaps: with none there, index 1 can't be made even with create set,
  // and index 0 can't be made without it.
  EXPECT_EQ(set(1, 1, "IP", "10.1.0.0"), uint32_t(CLSKIVEO_NOT_FOUND));
  EXPECT_EQ(set(0, 0, "IP", "10.1.0.0"), uint32_t(CLSKIVEO_NOT_FOUND));
  EXPECT_EQ(set(0, 1, "Colour", "red"), uint32_t(CLSKIVEO_UNSUPPORTED));
  // A null value removes an attribute. Where there is no such network there is nothing to remove,
  // and that counts as success.
  EXPECT_EQ(set(7, 0, "IP", nullptr), 0u);
  EXPECT_EQ(set(0, 1, "IP", "10.1.0.0"), 0u);
  // Ids are compared without regard to case, so NET2 occupies "net2" and the next network becomes
  // "net3".
  EXPECT_EQ(set(1, 1, "id", "NET2"), 0u);
  EXPECT_EQ(set(2, 1, "AutoIP", "yes"), 0u);  // "net2" is taken
  EXPECT_EQ(set(3, 1, "NameTempl", "x"), 0u);

  const char* before;
  ASSERT_EQ(clskiveox_prfGetNetAttrVal(networks, 0, "IP", &before), 0u);
  EXPECT_EQ(set(0, 0, "IP", "10.2.0.0"), 0u);
  // A value that was handed out keeps its old text after the attribute has been changed.
  EXPECT_STREQ(before, "10.1.0.0");
  // The network exists but has no Use, and without create an attribute is not added either.
  EXPECT_EQ(set(0, 0, "Use", "public"), uint32_t(CLSKIVEO_NOT_FOUND));

  // Deleting works once. After that the index is as unknown as 4, which did not exist, and its
  // attributes can't be read.
  EXPECT_EQ(clskiveox_prfDelNet(networks, 3), 0u);
  EXPECT_EQ(clskiveox_prfDelNet(networks, 3), uint32_t(CLSKIVEO_NOT_FOUND));
  EXPECT_EQ(clskiveox_prfDelNet(networks, 4), uint32_t(CLSKIVEO_NOT_FOUND));
  EXPECT_EQ(clskiveox_prfGetNetAttrVal(networks, 3, "id", &before), uint32_t(CLSKIVEO_NOT_FOUND));
  // The network at index 1 was given nothing but an id, and none is left of it in the text below.
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_THAT(text_of(profile),
              EndsWith("<kp:Network-Profile><kp:HostNetwork id=\"hnet\" HostName=\"*\">"
                       "<kp:Network id=\"net0\" IP=\"10.2.0.0\"/><kp:Network id=\"net3\" AutoIP=\"yes\"/>"
                       "</kp:HostNetwork></kp:Network-Profile></kp:Kiveo-Profile>"));

  // Opened anew, the two networks that are left have the indexes 0 and 1.
  networks = open(profile);
  EXPECT_EQ(clskiveox_prfDelNet(networks, 0), 0u);
  EXPECT_EQ(set(0, 1, "Adapter", "eth7"), 0u);  // in the place of the removed one
  EXPECT_EQ(clskiveox_prfDelNet(networks, 1), 0u);
  clskiveox_prfFreeHostNetInfo(networks);
  // The new network has an id of its own and not the net0 of the one it replaced.
  EXPECT_THAT(text_of(profile), HasSubstr("<kp:Network id=\"net2\" Adapter=\"eth7\"/></kp:HostNetwork>"));

  networks = open(profile);
  // With its last network the host's element goes too, while the empty section stays.
  EXPECT_EQ(clskiveox_prfDelNet(networks, 0), 0u);
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_THAT(text_of(profile), HasSubstr("<kp:Network-Profile/>"));
}

TEST_F(ProfileNetworks, are_not_written_by_halves) {
  const std::string text = section(host("*", kEth0));
  clskiveop* const profile = make(text);
  clskiveoxhi* const networks = open(profile);
  // The byte ff does not occur in UTF-8, so the address can't be written, though the adapter
  // before it could.
  const clskiveox_netintf broken{CLSKIVEO_NET_PUBLIC, 1, 1, "eth1", "\xff"};
  // Index 0 would change a network and index 1 would add one. Both must fail without leaving
  // "eth1" behind, which the comparison of the whole text shows.
  for (const uint32_t index : {0, 1}) {
    EXPECT_EQ(clskiveox_prfSetNetIntf(networks, index, 1, &broken), uint32_t(CLSKIVEO_ERR));
  }
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_EQ(text_of(profile), text);
}

TEST_F(ProfileNetworks, are_written_whole_without_making_any) {
  clskiveop* const profile = make(section(host("*", network("id='net0' Adapter='eth0'"))));
  clskiveoxhi* const networks = open(profile);
  const clskiveox_netintf record{CLSKIVEO_NET_PUBLIC, 1, 1, "eth1", "10.1.0.0"};
  // Writing a whole record may add the missing IP and Use without create, which setting a single
  // attribute may not. A network that does not exist is not made, as the next call shows.
  EXPECT_EQ(clskiveox_prfSetNetIntf(networks, 0, 0, &record), 0u);
  EXPECT_EQ(clskiveox_prfSetNetIntf(networks, 1, 0, &record), uint32_t(CLSKIVEO_NOT_FOUND));
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_THAT(listed(profile, nullptr), ElementsAre("eth1 10.1.0.0 80 generic 1"));

  // The path from the host's element to the network. The steps are passed one by one, and a null
  // ends them.
  constexpr clsxutil_step kStep[] = {{"HostNetwork", 11, CLSKIVEO_PROFILE_URI, 0, 0},
                                     {"Network", 7, CLSKIVEO_PROFILE_URI, 0, 0}};
  clskiveop* const empty = make(profile_text());
  // This call does not build the path: without these elements the value has no place and the
  // profile stays as it was.
  EXPECT_EQ(clskiveo_profileSetXmlAttrVal(empty, "eth0", "Adapter", &kStep[0], &kStep[1], nullptr),
            uint32_t(CLSKIVEO_NOT_FOUND));
  EXPECT_THAT(text_of(empty), Not(HasSubstr("eth0")));
}

/// Whoever signs takes what the profile has then.
TEST_F(ProfileNetworks, leave_the_profile_when_they_are_deleted) {
  clskiveop* const profile = make(section(host("*", kEth0) + host("node1", kEth1)));
  clskiveoxhi* const networks = open(profile, "node1");
  EXPECT_EQ(clskiveox_prfDelNet(networks, 0), 0u);
  // The deletion shows in the text while the handle is still open; it does not wait until the
  // handle is freed.
  EXPECT_THAT(text_of(profile), Not(HasSubstr("eth1")));
  // Without networks of its own node1 falls back on those of "*". Adding one through the same
  // handle then gives it its own again.
  EXPECT_THAT(listed(profile, "node1"), ElementsAre("eth0 10.1.0.0 80 generic 1"));
  const clskiveox_netintf record{CLSKIVEO_NET_PUBLIC, 0, 1, "ib0", "10.3.0.0"};
  EXPECT_EQ(clskiveox_prfSetNetIntf(networks, 0, 1, &record), 0u);
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_THAT(listed(profile, "node1"), ElementsAre("ib0 10.3.0.0 80 own 1"));
}

/// The network of each host has its name for an adapter.
TEST_F(ProfileNetworks, of_one_host_are_found_with_and_without_its_domain) {
  const struct {
    std::vector<std::string> hosts;
    const char *name, *found;
  } cases[] = {
      {{"Db.east.example"}, "db.East.example", "Db.east.example"},
      {{"Db.east.example"}, "DB", "Db.east.example"},
      {{"Db.east.example"}, "db.west.example", "*"},
      {{"db"}, "DB.west.example", "db"},
      {{"db.east.example", "db.west.example"}, "db.east.example", "db.east.example"},
      {{"db.east.example", "db.west.example"}, "db.west.example", "db.west.example"},
      {{"db.east.example", "db.west.example"}, "db", "*"},
      {{"db", "db.west.example"}, "db.west.example", "db.west.example"},
      {{"db.west.example", "db"}, "db", "db"},
      {{"10.1.2.3"}, "10.9.9.9", "*"},
  };
  for (const auto& [hosts, name, found] : cases) {
    SCOPED_TRACE(hosts.back() + " " + name);
    std::string elements;
    for (const std::string& one : hosts)
      elements += host(one, network("IP='10.1.0.0' Use='public' Adapter='" + one + "'"));
    clskiveop* const profile =
        make(section(elements + host("*", network("IP='10.1.0.0' Use='public' Adapter='*'"))));
    // Networks of "*" are listed as generic, those of a matching host as its own.
    const bool is_own = *found != '*';
    EXPECT_THAT(listed(profile, name),
                ElementsAre(found + std::string(" 10.1.0.0 80 ") + (is_own ? "own 1" : "generic 1")));
    // Either opens the element that was found or makes a new one for this host.
    clskiveoxhi* const networks = open(profile, name, 1);
    EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 0, 1, "Adapter", "new"), 0u);
    clskiveox_prfFreeHostNetInfo(networks);
    // The bool is the number of entries. An element that was found keeps its address and use and
    // is listed with the new adapter. A new one has nothing but the adapter, so it is not whole,
    // and it still hides the networks of "*": the list is empty.
    EXPECT_EQ(listed(profile, name), std::vector<std::string>(is_own, "new 10.1.0.0 80 own 1"));
    // The old adapter name must be gone for the host that was found and still be there for the
    // others. With "*" no host may have changed.
    for (const std::string& one : hosts)
      EXPECT_EQ(text_of(profile).find("Adapter=\"" + one + "\"") == std::string::npos, one == found) << one;
  }
}

/// Programs that compare whole names find them, too.
TEST_F(ProfileNetworks, of_one_host_have_the_name_that_was_given) {
  clskiveop* const profile = make(section(host("db.east.example", kEth0)));
  // The domain differs, so the element of db.east.example is not used and a new one is made. Its
  // id and name keep the spelling of the call.
  clskiveoxhi* const networks = open(profile, "Db.west.example", 1);
  EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 0, 1, "Adapter", "ib0"), 0u);
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_THAT(text_of(profile),
              HasSubstr("<kp:HostNetwork id=\"hnet-Db.west.example\" HostName=\"Db.west.example\">"));
}

TEST_F(ProfileNetworks, of_one_host_are_removed_alone) {
  clskiveop* const profile = make(section(host("*", kEth0)));
  clskiveoxhi* networks;
  uint32_t count, has_own;
  EXPECT_EQ(clskiveox_prfGetHostNetInfo(profile, "node1", 1, &networks, &count, &has_own), 0u);
  // The handle starts without networks instead of with a copy of those of "*", and already counts
  // as the host's own.
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(has_own, 1u);
  EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 0, 1, "Adapter", "ib0"), 0u);
  // Without an attribute's name neither setting nor reading is possible.
  EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 0, 1, nullptr, "ib0"), uint32_t(CLSKIVEO_ERR));
  EXPECT_EQ(clskiveox_prfGetNetAttrVal(networks, 0, nullptr, nullptr), uint32_t(CLSKIVEO_ERR));
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_THAT(text_of(profile), HasSubstr("<kp:HostNetwork id=\"hnet-node1\" HostName=\"node1\">"));
  EXPECT_EQ(clskiveox_prfGetHostNetInfo(profile, "NODE1", 0, &networks, &count, &has_own), 0u);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(has_own, 1u);
  // Removes the element of this host, leaves "*" alone and ends the handle too, so it must not be
  // freed or used after this.
  EXPECT_EQ(clskiveox_prfDelHostNetInfo(networks), 0u);
  EXPECT_THAT(text_of(profile), Not(HasSubstr("node1")));
  EXPECT_THAT(text_of(profile), HasSubstr("eth0"));
  // An ended handle stops the program instead of returning a status. That happens in a child
  // process, so the test goes on.
  EXPECT_DEATH(clskiveox_prfDelNet(networks, 0), "invalid clskiveoxhi context");
}

TEST_F(ProfileNetworks, may_be_more_than_can_be_added) {
  std::string many;
  // The indexes run from 0 to 2048, more than may be added through a handle. Such a profile can
  // still be opened, read and shortened: adding a network at 2049 is refused, deleting the one at
  // 2048 is not.
  for (int i = 0; i < 2049; ++i) many += network("Adapter='e" + std::to_string(i) + "'");
  clskiveop* const profile = make(section(host("*", many)));
  clskiveoxhi* const networks = open(profile);
  EXPECT_EQ(clskiveox_prfSetNetAttrVal(networks, 2049, 1, "Adapter", "x"), uint32_t(CLSKIVEO_UNSUPPORTED));
  EXPECT_EQ(clskiveox_prfDelNet(networks, 2048), 0u);
  clskiveox_prfFreeHostNetInfo(networks);
  EXPECT_THAT(text_of(profile), HasSubstr("\"e2047\"/></kp:HostNetwork>"));
}

TEST_F(ProfileNetworks, have_names_for_their_uses) {
  // public is 80 and cluster_interconnect 1, together 81. A blank after the comma is not accepted;
  // the call then fails but leaves the bits of the names before it.
  const std::tuple<const char*, uint64_t, uint32_t> names[] = {
      {"public,cluster_interconnect", 0x81, 0},        {"PRIVATE", 0x1, 0}, {"storage", 0x40, 0},
      {"public, storage", 0x80, CLSKIVEO_UNSUPPORTED}, {"", 0, 0},          {nullptr, 0, 0}};
  for (const auto& [text, bits, result] : names) {
    // A value that no row expects, so that a call that leaves it alone is noticed.
    uint64_t use = 9;
    EXPECT_EQ(clskiveox_netUseNames2Types(context_, text, &use), result);
    EXPECT_EQ(use, bits);
  }
  // The fields are use, size of the buffer, result, reported length and text.
  // "cluster_interconnect,public" has 20 + 1 + 6 = 27 characters and needs 28 with its end. In 27
  // bytes just the first name fits, since names are not cut. That name alone needs 21, so 20 bytes
  // give an empty text. The needed length is reported in both cases.
  const std::tuple<uint64_t, uint64_t, uint32_t, uint64_t, const char*> bits[] = {
      {0x81, 64, 0, 28, "cluster_interconnect,public"},
      {0x81, 27, CLSKIVEO_BUFSIZ, 28, "cluster_interconnect"},
      {0x1, 21, 0, 21, "cluster_interconnect"},
      {0x1, 20, CLSKIVEO_BUFSIZ, 21, ""},
      {0, 20, 0, 0, ""}};
  for (const auto& [use, size, result, length, text] : bits) {
    // The old content must be overwritten even when the call fails.
    char buffer[64] = "old";
    uint64_t reported = size;
    EXPECT_EQ(clskiveox_netUseTypes2Names(context_, use, &reported, buffer), result) << use << " " << size;
    EXPECT_EQ(reported, length);
    EXPECT_STREQ(buffer, text);
  }
  uint64_t length = 64;
  char buffer[64];
  // Storage alone can be read from its name but is not turned into one by this call.
  EXPECT_EQ(clskiveox_netUseTypes2Names(context_, 0x40, &length, buffer), uint32_t(CLSKIVEO_UNSUPPORTED));
}

TEST_F(ProfileNetworks, have_settings_of_the_interconnect) {
  // Addresses are separated by blanks or commas, so the first row has 3. Modes add up, 1 for
  // multicast and 2 for broadcast; unknown ones are passed over and case does not matter. One
  // filled attribute is enough for a result, but an empty address or mode makes the call fail even
  // beside a filled one.
  const struct {
    std::string attributes;
    uint32_t result, count, modes;
  } cases[] = {
      {"MulticastAddress='230.0.1.0 224.0.0.251,224.0.0.1' BootMode='BROADCAST,other' Subnet='169.254.0.0'",
       0, 3, 2},
      {"MulticastAddress='x'", 0, 1, 0},
      {"Subnet='169.254.0.0'", 0, 0, 0},
      {"BootMode='multicast broadcast'", 0, 0, 3},
      {"MulticastAddress='' BootMode='multicast'", CLSKIVEO_NOT_FOUND, 0, 0},
      {"MulticastAddress='x' BootMode=''", CLSKIVEO_NOT_FOUND, 0, 0},
      {"id='haip'", CLSKIVEO_NOT_FOUND, 0, 0},
  };
  for (const auto& [attributes, result, count, modes] : cases) {
    SCOPED_TRACE(attributes);
    clskiveox_haipinfo* settings;
    ASSERT_EQ(clskiveox_prfGetNetHAIPInfo(make(section("<kp:HAIP " + attributes + "/>")), 0, &settings),
              result);
    // The pointer has no value before the call, so a failing call has to set it to null itself.
    ASSERT_EQ(settings != nullptr, result == 0);
    if (!settings) continue;
    EXPECT_EQ(settings->count, count);
    EXPECT_EQ(settings->boot_modes, modes);
    // A null follows the last address, also when there are none.
    EXPECT_EQ(settings->multicast[count], nullptr);
    EXPECT_EQ(settings->subnet != nullptr, attributes.find("Subnet") != attributes.npos);
    clskiveoFree(settings, context_);
  }
  clskiveop* const profile = make(profile_text());
  clskiveox_haipinfo* settings;
  EXPECT_EQ(clskiveox_prfGetNetHAIPInfo(profile, 0, &settings), uint32_t(CLSKIVEO_NOT_FOUND));
  // With 1 instead of 0 the call hands out settings even though the profile has none.
  ASSERT_EQ(clskiveox_prfGetNetHAIPInfo(profile, 1, &settings), 0u);
  clskiveoFree(settings, context_);

  char first[] = "230.0.1.0", none[] = "", second[] = "224.0.0.251", subnet[] = "169.254.0.0";
  // Four entries, two of which hold no address. They are skipped, so the text below has two
  // addresses and no empty places.
  char* addresses[] = {first, none, nullptr, second};
  char no_text[] = "\xff";
  // The subnet is not valid UTF-8. The addresses could be written, but the call must leave neither
  // them nor a new section behind, even after the text has been made anew.
  const clskiveox_haipinfo broken{4, addresses, no_text, 3};
  EXPECT_EQ(clskiveox_prfSetNetHAIPInfo(profile, &broken), uint32_t(CLSKIVEO_ERR));
  EXPECT_EQ(clskiveo_profileSyncXmlText(profile), 0u);
  EXPECT_THAT(text_of(profile), Not(HasSubstr("Network-Profile")));

  clskiveox_haipinfo wanted{4, addresses, subnet, 3};
  ASSERT_EQ(clskiveox_prfSetNetHAIPInfo(profile, &wanted), 0u);
  EXPECT_THAT(text_of(profile),
              HasSubstr("<kp:Network-Profile><kp:HAIP MulticastAddress=\"230.0.1.0,224.0.0.251\" "
                        "Subnet=\"169.254.0.0\" BootMode=\"multicast,broadcast\" id=\"haip\"/>"));
  // Null instead of settings removes the element and leaves the section. A second time there is
  // nothing to remove.
  EXPECT_EQ(clskiveox_prfSetNetHAIPInfo(profile, nullptr), 0u);
  EXPECT_THAT(text_of(profile), HasSubstr("<kp:Network-Profile/>"));
  EXPECT_EQ(clskiveox_prfSetNetHAIPInfo(profile, nullptr), uint32_t(CLSKIVEO_NOT_FOUND));
}

TEST_F(ProfileNetworks, stand_beside_values_of_other_types) {
  clskiveop* const profile =
      make(profile_text("", " n='4294967296' hex='ff' yes='YES' word='maybe' empty='' list='a b,c'"));
  uint64_t wide;
  uint32_t number;
  // 4294967296 is 2 to the power of 32: it fits into 64 bits, and the first row below shows that
  // 32 bits are too few.
  EXPECT_EQ(clskiveox_prfGetAttrVal_ub8(profile, &wide, 10, "n", &kRoot, nullptr), 0u);
  EXPECT_EQ(wide, 4294967296u);
  // The fields are name, base, result and value. "ff" is 255 in base 16 and no number in base 10,
  // and 99 is not accepted as a base. An empty attribute has a bad value, while a missing one is
  // not found.
  const std::tuple<const char*, uint32_t, uint32_t, uint32_t> numbers[] = {
      {"n", 10, CLSKIVEO_BAD_VALUE, 0},     {"hex", 16, 0, 255},
      {"hex", 10, CLSKIVEO_BAD_VALUE, 0},   {"hex", 99, CLSKIVEO_BAD_VALUE, 0},
      {"empty", 10, CLSKIVEO_BAD_VALUE, 0}, {"none", 10, CLSKIVEO_NOT_FOUND, 0}};
  for (const auto& [name, base, result, value] : numbers) {
    number = 0;
    EXPECT_EQ(clskiveox_prfGetAttrVal_ub4(profile, &number, base, name, &kRoot, nullptr), result) << name;
    EXPECT_EQ(number, value);
  }
  for (const auto& [name, value] : {std::pair("yes", 1u), std::pair("word", 0u)}) {
    // "maybe" is no truth value, yet reading it from an attribute succeeds with 0. The conversion
    // of a text below is stricter and reports it.
    EXPECT_EQ(clskiveox_prfGetAttrVal_bool(profile, &number, name, &kRoot, nullptr), 0u);
    EXPECT_EQ(number, value);
  }
  EXPECT_EQ(clskiveox_xmlString2boolean(context_, "", &number), uint32_t(CLSKIVEO_NOT_FOUND));
  // The result may be left out when just the check is wanted.
  EXPECT_EQ(clskiveox_xmlString2boolean(context_, "maybe", nullptr), uint32_t(CLSKIVEO_BAD_VALUE));
  EXPECT_EQ(clskiveox_xmlString2boolean(context_, "No", nullptr), 0u);
  char** texts;
  // 'a b,c' is split at the blank and the comma into 3 texts. Either the texts or their number may
  // be left out.
  ASSERT_EQ(clskiveox_prfGetAttrVal_argv(profile, &texts, nullptr, "list", &kRoot, nullptr), 0u);
  EXPECT_STREQ(texts[2], "c");
  clskiveoFree(texts, context_);
  ASSERT_EQ(clskiveox_prfGetAttrVal_argv(profile, nullptr, &number, "list", &kRoot, nullptr), 0u);
  EXPECT_EQ(number, 3u);
  ASSERT_EQ(clskiveox_prfGetAttrVal_argv(profile, &texts, &number, "list", &kRoot, nullptr), 0u);
  ASSERT_EQ(number, 3u);
  EXPECT_STREQ(texts[2], "c");
  clskiveoFree(texts, context_);
}

}  // namespace
}  // namespace qvx::profile_test

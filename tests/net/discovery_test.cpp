#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>
#include <vector>

#include "platform/clock.h"
#include "platform/registry/key_store.h"
#include "profile/core/context.h"
#include "qvx/clsinet_netdata.h"
#include "support/network_namespace.h"
#include "support/profile_daemon.h"
#include "support/profile_home.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

using Uses = std::vector<const char*>;

struct Discovery : testing::Test {
  void SetUp() override {
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    for (const std::string name : {"eth1", "veth1"}) {
      ip("link add " + name + " type veth peer name " + name + "p");
      ip("link set " + name + " up");
    }
    ip("addr add 10.1.0.1/24 dev eth1");
    ip("addr add 10.1.0.2/24 dev eth1 label eth1:1");
    ip("addr add 10.2.0.1/24 dev eth1 label eth1:2");
    ip("addr add 10.1.0.3/24 dev veth1");
    ::setenv("RUVO_DEVELOPMENT_ENVIRONMENT", "True", 1);
    ASSERT_EQ(clsinet_init(&context, nullptr, 0), 0u);
  }

  void TearDown() override {
    if (data) clsinet_FreeNetData(context, data);
    clsinet_term(context);
  }

  std::string get(const char* networks, const char* name, Uses include, Uses exclude = {},
                  uint32_t flags = 0) {
    ::setenv("QVX_NETWORK_CLASS", networks, 1);
    if (data) clsinet_FreeNetData(context, data);
    include.push_back(nullptr), exclude.push_back(nullptr);
    const uint32_t code = clsinet_GetNetData(context, name, include.data(), exclude.data(), &data, flags);
    return code == 0 ? found() : "code " + std::to_string(code);
  }

  std::string filter(const char* name, uint32_t flags = 0) {
    const uint32_t code = clsinet_FilterNetData(context, name, nullptr, nullptr, data, flags);
    return code == 0 ? found() : "code " + std::to_string(code);
  }

  /// The last numbers of the chosen addresses, each with its uses.
  std::string found() const {
    std::string text;
    for (uint32_t i = 0; i < data->count; ++i) {
      const clsinet_infdata& one = *data->interfaces[i];
      text += std::string(text.empty() ? "" : " ") + (one.ip + 3) + (one.use ? "=" : "") +
              (one.use ? one.use : "");
    }
    return text;
  }

  const TempDir folder;
  clsinetctx* context = nullptr;
  clsinet_netdata* data = nullptr;
};

TEST_F(Discovery, ChoosesWhatADefinitionNames) {
  const struct {
    const char *networks, *name;
    Uses include, exclude;
    const char* expected;
  } rows[] = {
      {"eth1:10.1.0.0,private", nullptr, {}, {}, "1.0.1=private 1.0.2=private"},
      {"eth1:10.1.0.0,cluster_interconnect",
       "*",
       {"private"},
       {},
       "1.0.1=cluster_interconnect 1.0.2=cluster_interconnect"},
      {"eth1:10.1.0.0,public;veth1:10.1.0.0,storage,vip", "*", {"storage"}, {}, "1.0.3=storage,vip"},
      {"eth1:10.1.0.0,public;veth1:10.1.0.0,storage", "*", {}, {"public"}, "1.0.3=storage"},
      {"eth1:,public", "*", {}, {}, "1.0.1=public 2.0.1=public 1.0.2=public"},
      {"eth1,public", "*", {}, {}, "1.0.1=public 2.0.1=public 1.0.2=public"},
      {"eth1:,public", "eth1:1", {}, {}, "1.0.2=public"},
      {"eth1:,public", "eth1.*:10\\.2\\.0\\.0", {}, {}, "2.0.1=public"},
      {"eth1:,public", "*", {"vip"}, {}, ""},
      {":,public;eth1:10.2.0.0,public", "*", {}, {}, "2.0.1=public"},
      {"eth1:,public", "(", {}, {}, "code 1"},
  };
  for (const auto& row : rows)
    EXPECT_EQ(get(row.networks, row.name, row.include, row.exclude), row.expected) << row.networks;
  const std::string all = "=cluster_interconnect,public,private,storage,vip,haip,haip:cluster_interconnect";
  EXPECT_EQ(get("eth1:10.2.0.0", "*", {}), "2.0.1" + all);
}

TEST_F(Discovery, ChoosesAgain) {
  EXPECT_EQ(get("", "*", {"IPv4"}, {}, CLSINET_FLAG_IFLIST_ONLY), "1.0.1 2.0.1 1.0.2 1.0.3");
  EXPECT_STREQ(data->interfaces[0]->net, "10.1.0.0");
  EXPECT_STREQ(data->interfaces[0]->mask, "255.255.255.0");
  EXPECT_STREQ(data->interfaces[2]->ifname, "eth1:1");
  EXPECT_EQ(std::string(data->interfaces[0]->mac).size(), 17u);
  EXPECT_EQ(filter("eth1.*", CLSINET_FLAG_IFLIST_ONLY), "1.0.1 2.0.1 1.0.2");
  EXPECT_EQ(filter("veth1", CLSINET_FLAG_IFLIST_ONLY), "");
  EXPECT_EQ(filter("veth1", CLSINET_FLAG_IFLIST_ONLY), "code 1");  // none is left
  EXPECT_EQ(filter("veth1", CLSINET_FLAG_IFLIST_ONLY | CLSINET_FLAG_RESET_ALL), "1.0.3");
  EXPECT_EQ(get("", "*", {"public"}, {}, CLSINET_FLAG_IFLIST_ONLY), "code 5");
}

TEST_F(Discovery, FindsHighlyAvailableAddressesInTheRegistry) {
  ::setenv("QVX_STATE_DIR", folder.path().c_str(), 1);
  const KeyStore store(0x30000);
  store.set("SYSTEM.network.haip.group.cluster_interconnect.interface.valid",
            KeyValue::text("10.2.0.1,10.9.9.9"));
  store.set("SYSTEM.network.haip.group.storage.interface.valid", KeyValue::text("10.1.0.3"));
  store.set("SYSTEM.network.haip.group.broken", KeyValue::text("10.1.0.3"));
  ::unsetenv("RUVO_DEVELOPMENT_ENVIRONMENT");
  EXPECT_EQ(get("", "*", {"haip"}), "2.0.1=haip:cluster_interconnect 1.0.3=haip:storage");
  EXPECT_EQ(get("", "*", {"haip:storage"}), "1.0.3=haip:storage");
  EXPECT_EQ(get("", "*", {"haip:other"}), "");
}

TEST_F(Discovery, ReadsTheProfilesNetworks) {
  ::unsetenv("RUVO_DEVELOPMENT_ENVIRONMENT");
  ProfileHome home;
  home.add_wallets();
  clsinet_term(context);
  ASSERT_EQ(clsinet_init(&context, nullptr, CLSINET_INIT_THREADED), 0u);
  EXPECT_EQ(get("", nullptr, {}), "code 1");  // there is no daemon

  constexpr char kNetworks[] =
      "<kp:Network-Profile><kp:HostNetwork id=\"gen\" HostName=\"*\">"
      "<kp:Network id=\"n1\" IP=\"10.1.0.0\" Adapter=\"eth1\" Use=\"cluster_interconnect,public\"/>"
      "<kp:Network id=\"n2\" IP=\"10.1.0.0\" Adapter=\"veth1\" Use=\"storage\"/>"
      "</kp:HostNetwork></kp:Network-Profile>";
  std::optional<ProfileDaemon> daemon(ProfileDaemon::reply(CLSKIVEOM_OK, home.signed_profile(kNetworks)));
  EXPECT_EQ(get("", "*", {"private"}), "1.0.1=public,cluster_interconnect 1.0.2=public,cluster_interconnect");
  EXPECT_EQ(get("", "*", {"storage"}), "1.0.3=storage");

  home.add_wallets();  // they are renewed while the context lives on
  daemon.reset();
  daemon.emplace(ProfileDaemon::reply(CLSKIVEOM_OK, home.signed_profile(kNetworks)));
  profile::time_source.tick = [] { return tick_ms() + 3100; };
  EXPECT_EQ(get("", "*", {"storage"}), "1.0.3=storage");
}

}  // namespace
}  // namespace qvx

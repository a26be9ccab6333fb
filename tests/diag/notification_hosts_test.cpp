/*
 * Checks how hosts and their ports for notifications are read from the cluster's registry.
 * configure() stores a host as the text of a key and its ports as the text of the subkey PORT, and
 * the library reads them through the handle that SetUp opens. QVX_STATE_DIR must point to the
 * fixture's directory before that, or the registry would be looked for elsewhere. Arrays the
 * library hands out go back through its release calls.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/registry/key_store.h"
#include "qvx/clsrtenu.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

class NotificationHostsTest : public testing::Test {
 protected:
  void SetUp() override {
    ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1);
    ASSERT_EQ(0u, clsrtenu_init(&handle_, &result_));
  }
  ~NotificationHostsTest() override { clsrtenu_cln(handle_); }

  static void configure(const std::string& key, const char* host, const char* ports) {
    const KeyStore store(3);
    store.set("DATABASE.TENU_HOSTS." + key, KeyValue::text(host));
    store.set("DATABASE.TENU_HOSTS." + key + ".PORT", KeyValue::text(ports));
  }

  std::vector<uint16_t> ports_of(const char* host) {
    uint16_t* ports = nullptr;
    uint32_t count = 99;
    EXPECT_EQ(0u, clsrtenu_get_port(handle_, host, &ports, &count, &result_));
    EXPECT_EQ(0u, result_);
    const std::vector<uint16_t> found(ports, ports + count);
    // The ports were copied above, because the array is not to be read after this. An empty list
    // leaves nothing to release, which the call answers with 501.
    EXPECT_EQ(count ? 0u : 501u, clsrtenu_release_port(handle_, ports));
    return found;
  }

  TempDir dir_;
  clsrtenucx* handle_ = nullptr;
  uint32_t result_ = 99;
};

TEST_F(NotificationHostsTest, ReadsPortsAsTheyAreWritten) {
  using Ports = std::vector<uint16_t>;
  // Ports are cut to 16 bits, so 70000 becomes 70000 - 65536 = 4464. Reading stops at the first
  // character that is no digit: 12x gives 12 and none gives 0, while blank text gives no port.
  const struct {
    const char* text;
    Ports ports;
  } cases[] = {{"6100 6200", {6100, 6200}},
               {"  6200   6100 ", {6200, 6100}},
               {"", {}},
               {"   ", {}},
               {"none", {0}},
               {"70000", {4464}},
               {"12x", {12}}};
  for (const auto& [text, ports] : cases) {
    // The key has ! where the host has dots, as a dot parts the levels of a key. The lookup below
    // uses other capitals than the stored name, so case must not matter.
    configure("node1!site!org", "Node1.site.org", text);
    EXPECT_EQ(ports, ports_of("NODE1.Site.org")) << text;
  }
  EXPECT_EQ(Ports(), ports_of("node2"));
}

TEST_F(NotificationHostsTest, ListsAllHosts) {
  clsrtenuent** entries = nullptr;
  uint32_t count = 99;
  EXPECT_EQ(0u, clsrtenu_get_tenucfg(handle_, &entries, &count, &result_));
  EXPECT_EQ(0u, count);
  EXPECT_EQ(nullptr, entries);

  configure("a", "Alpha", "1 2");
  configure("b", "Beta", "");
  configure("c", "Gamma", "3");
  KeyStore(3).set("DATABASE.TENU_HOSTS.d", KeyValue::text("Delta"));  // no ports at all
  ASSERT_EQ(0u, clsrtenu_get_tenucfg(handle_, &entries, &count, &result_));
  std::string all;
  for (uint32_t i = 0; i < count; ++i) all += entries[i]->host + std::to_string(entries[i]->port) + " ";
  // An entry is one pair of host and port: Alpha comes twice, while Beta with empty text and Delta
  // without a PORT key do not come at all.
  EXPECT_EQ("Alpha1 Alpha2 Gamma3 ", all);
  EXPECT_EQ(0u, clsrtenu_release_tenucfg(handle_, entries, int32_t(count)));
}

TEST_F(NotificationHostsTest, TellsWhyItFailed) {
  EXPECT_EQ(506u, clsrtenu_cln(nullptr));
  uint16_t* ports = nullptr;
  uint32_t count = 0;
  EXPECT_EQ(501u, clsrtenu_get_port(handle_, nullptr, &ports, &count, &result_));

  std::filesystem::remove_all(dir_.file("registry/cluster"));
  clsrtenucx* other = nullptr;
  EXPECT_EQ(504u, clsrtenu_init(&other, &result_));
  EXPECT_EQ(32u, result_);
}

}  // namespace
}  // namespace qvx

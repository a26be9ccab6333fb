// What the client reads in the cluster's registry, and what it does when that fails.

#include "css/core/registry_values.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/nodes/node_lookup.h"
#include "css/scripted_peer.h"
#include "support/closing_daemon.h"

namespace qvx::css {
namespace {

constexpr char kKey[] = "SYSTEM.css.test";

// Gives the value or, if reading fails, the error code in decimal, so one comparison covers both.
// A result of "21" is thus a failure with code 21, and test values must not look like numbers.
std::string read(ClusterRegistry& registry, const char* key = kKey) {
  std::string data;
  const uint32_t code = code_of([&] { data = clsssReadPEGRA(registry, key).data; });
  return code ? std::to_string(code) : data;
}

TEST(RegistryValues, AreMadeAndReplaced) {
  ClusterRegistry registry(false);
  EXPECT_EQ(read(registry), "21");
  EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, "first"));
  // A value far longer than the first must replace it whole and come back uncut.
  EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, std::string(100'000, 'x')));
  EXPECT_EQ(read(registry), std::string(100'000, 'x'));
  const KeyRights rights = KeyStore(3).rights(kKey);
  EXPECT_EQ(rights.user, KeyRights::kAll);
  EXPECT_EQ(rights.other, KeyRights::kRead);
  // An empty key is refused by the return value, not by an exception.
  EXPECT_FALSE(clsssSetPEGRAKeys(registry, "", "value"));
}

TEST(RegistryValues, AreReadAfterOneFailure) {
  ClusterRegistry registry(true);
  EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, "value"));
  registry.open().lose_handle();
  // The lost handle is noticed and replaced within this one read, so the caller sees no error. The
  // new handle can only read, which is why the next write fails.
  EXPECT_EQ(read(registry), "value");
  EXPECT_FALSE(clsssSetPEGRAKeys(registry, kKey, "new"));  // it's open for reading only now
  registry.open().lose_handle();
  // A second loss is reported instead of being repaired on the spot, but the read after it works
  // again. That one returns "value", which also proves that "new" was never stored.
  EXPECT_EQ(read(registry), "21");
  EXPECT_EQ(read(registry), "value");
}

TEST(RegistryValues, StayWritableWhenTheRegistryWasAwayForAMoment) {
  ClusterRegistry registry(true);
  EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, "value"));
  // QVX_STATE_DIR must be set, since a std::string can't be made from a null pointer.
  const std::string place = std::string(std::getenv("QVX_STATE_DIR")) + "/registry/cluster";
  std::filesystem::rename(place, place + ".away");
  // Unlike a lost handle, a registry that can't be found for a while costs only this read: once
  // the directory is back, the same object reads and still writes.
  EXPECT_EQ(read(registry), "21");
  std::filesystem::rename(place + ".away", place);
  EXPECT_EQ(read(registry), "value");
  EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, "new"));
}

TEST(RegistryValues, StayWritableInADaemonThatClosesAllDescriptors) {
  ClusterRegistry registry(true);
  EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, "value"));
  serve_with_own_files([&] {
    EXPECT_EQ(read(registry), "value");
    EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, "new"));
  });
  // Read again outside the served function, to show that the write in there reached the common
  // store.
  EXPECT_EQ(read(registry), "new");
}

TEST(RegistryValues, StayWritableAfterAnImpossibleName) {
  ClusterRegistry registry(true);
  EXPECT_EQ(read(registry, "SYSTEM.css.hostnames..nodenum"), "16");  // that of a host without a name
  // The bad name is the caller's mistake and no sign of a broken handle, so the registry must not
  // fall back to reading only.
  EXPECT_TRUE(clsssSetPEGRAKeys(registry, kKey, "value"));
}

/// Names go to the registry as they are when they are host names, and else in lower case.
TEST(RegistryValues, TellNodesWithoutTheDaemon) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  // CLSSS_MAY_CONNECT lets the context come into being although no daemon runs; TestContext
  // expects success.
  const TestContext context(CLSSS_MAY_CONNECT);
  Global& global = *look_up<Context>(context)->global;
  const KeyStore registry(3);
  // The three numbers differ, so a lookup under the wrong family of keys would show.
  registry.set("SYSTEM.css.hostnames.Host.nodenum", KeyValue::number(1));
  registry.set("SYSTEM.css.node_names.node.nodenum", KeyValue::number(2));
  registry.set("SYSTEM.css.privatenames.priv.nodenum", KeyValue::number(3));
  registry.set("SYSTEM.css.node_numbers.node1.hostname", KeyValue::text("Host"));
  registry.set("SYSTEM.css.node_numbers.node1.nodename", KeyValue::text("node"));
  EXPECT_EQ(number_of_node(global, NameKind::host, "Host"), 1u);
  EXPECT_EQ(number_of_node(global, NameKind::node, "Node"), 2u);
  EXPECT_EQ(number_of_node(global, NameKind::interconnect, "PRIV"), 3u);
  EXPECT_EQ(name_of_node(global, NameKind::host, 1), "Host");
  EXPECT_EQ(name_of_node(global, NameKind::node, 1), "node");
  // The key was stored as "Host" and host names keep their case, so "host" finds nothing, whereas
  // "Node" and "PRIV" above are found in lower case.
  EXPECT_THROW(number_of_node(global, NameKind::host, "host"), Failure);
  EXPECT_THROW(name_of_node(global, NameKind::cluster, 0), Failure);
}

}  // namespace
}  // namespace qvx::css

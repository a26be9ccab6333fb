// Releases of the cluster and its nodes, and who the local node is.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "css/core/context.h"
#include "css/nodes/node_identity.h"
#include "css/scripted_peer.h"
#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "platform/release.h"
#include "platform/state_dir.h"
#include "qvx/clsg.h"
#include "qvx/clsu.h"
#include "qvx/clsv.h"
#include "qvx/clsz.h"

namespace qvx::css {
namespace {

/// Three nodes with the numbers 0 to 2: "N0" on "host0", and so on.
class VersionsTest : public testing::Test {
 protected:
  VersionsTest() {
    daemon_.answer(37, Bytes::reply(37, 81).u16(64, 3).u16(66, 80).text(80, "\x07"));
    daemon_.answer(31, [](const ScriptedPeer::Sent& sent) {
      return std::vector<std::string>{Bytes::reply(31, 64).u32(60, uint32_t(sent.bytes[81] - '0'))};
    });
    daemon_.answer(30, [](const ScriptedPeer::Sent& sent) {
      const std::string name = (sent.bytes[64] == 1 ? "host" : "N") + std::to_string(sent.bytes[60]);
      Bytes reply = Bytes::reply(30, 100).u16(74, 80).u16(76, uint16_t(name.size() + 1));
      return std::vector<std::string>{reply.text(80, name)};
    });
    EXPECT_EQ(qvx_registry_open(3, &registry_, nullptr, 0), 0u);
  }
  ~VersionsTest() override { qvx_registry_close(registry_); }

  static void record(const std::string& key, const std::string& version) {
    KeyStore(3).set("SYSTEM.version." + key, KeyValue::text(version));
  }

  std::string software_version(const char* host) {
    char text[61];
    uint32_t length = sizeof text;
    const uint32_t result = clsvswversion(registry_, context_, host, text, &length);
    if (result) return std::to_string(result);
    EXPECT_EQ(length, std::strlen(text) + 1);
    return text;
  }
  /// "consistent: matching | others", or the result.
  std::string consistency(uint32_t version, uint32_t flags, uint32_t size = 100) {
    uint32_t is_consistent = 9;
    char matching[100] = "x", others[100] = "x";
    const uint32_t result = clsv_cluster_consistent(registry_, context_, version, &is_consistent, matching,
                                                    size, others, sizeof others, flags);
    if (result) return std::to_string(result);
    return std::to_string(is_consistent) + ": " + matching + " | " + others;
  }
  std::string last_node(uint32_t flags) {
    uint32_t is_last = 9;
    const uint32_t result = clsv_lastnode_upgrade(registry_, context_, &is_last, flags);
    return result ? "failed " + std::to_string(result) : std::to_string(is_last);
  }

  ScriptedPeer daemon_;
  TestContext context_;
  qvx_registry* registry_ = nullptr;
};

TEST_F(VersionsTest, HaveDefaultsUntilTheyAreRecorded) {
  char text[60];
  uint32_t length = sizeof text, is_forced = 9;
  EXPECT_EQ(clsvactversion2(registry_, text, &length, &is_forced), 0u);
  EXPECT_STREQ(text, "10.1.0.2.0");
  EXPECT_EQ(length, 11u);
  EXPECT_EQ(is_forced, 0u);
  record("activeversion", "11.2.0.1.0");
  record("activeversion.force", "");
  length = sizeof text;
  EXPECT_EQ(clsvactversion2(registry_, text, &length, &is_forced), 0u);
  EXPECT_STREQ(text, "11.2.0.1.0");
  EXPECT_EQ(is_forced, 1u);

  EXPECT_EQ(software_version("n1"), "11.2.0.0.0");
  record("node_numbers.node1", "11.2.0.2.0");
  EXPECT_EQ(software_version("N1"), "11.2.0.2.0");
  record("hostnames.host1", "11.2.0.3.0");
  EXPECT_EQ(software_version("N1"), "11.2.0.3.0");
  EXPECT_EQ(software_version(nullptr), "3");
  record("localhost", "11.2.0.4.0");
  EXPECT_EQ(software_version(nullptr), "11.2.0.4.0");
  EXPECT_EQ(software_version(std::string(256, 'n').c_str()), "4");
}

TEST_F(VersionsTest, NeedTheirArguments) {
  char text[60];
  uint32_t length = 59, flag = 0;
  EXPECT_EQ(clsvrelversion(text, &length), uint32_t(CLSV_TOO_SMALL));
  EXPECT_EQ(length, 60u);
  EXPECT_EQ(clsvrelversion(text, &length), 0u);
  EXPECT_STREQ(text, QVX_RELEASE);
  length = sizeof text;
  for (const uint32_t result :
       {clsvrelversion(nullptr, &length), clsvactversion(nullptr, text, &length),
        clsvactversion(registry_, nullptr, &length), clsvswversion(registry_, nullptr, "n1", text, &length),
        clsv_cluster_consistent(nullptr, context_, 0, &flag, nullptr, 0, nullptr, 0, 0),
        clsv_cluster_consistent(registry_, context_, 0, nullptr, nullptr, 0, nullptr, 0, 0),
        clsv_cluster_consistent(registry_, nullptr, 0, &flag, nullptr, 0, nullptr, 0, 0),
        clsv_lastnode_upgrade(registry_, nullptr, &flag, 0),
        clsv_lastnode_upgrade(registry_, context_, nullptr, 0)}) {
    EXPECT_EQ(result, uint32_t(CLSV_MISSING));
  }
}

TEST_F(VersionsTest, AreComparedOnAllNodes) {
  EXPECT_EQ(consistency(kRelease, 0), "1: host0, host1, host2 | ");
  EXPECT_EQ(last_node(0), "1");
  record("hostnames.host0", "11.2.0.3.0");
  EXPECT_EQ(consistency(kRelease, 0), "0: host1, host2 | host0");
  EXPECT_EQ(consistency(kRelease, 0, 12), "0: host1 | host0");
  EXPECT_EQ(consistency(kRelease, 0, 13), "0: host1, host2 | host0");
  EXPECT_EQ(consistency(kRelease, CLSV_ONLY_ACTIVE), "0: host1, host2 | host0");
  EXPECT_EQ(daemon_.sent(37).back(), std::string(Bytes::request(37, 80).u32(56, 68).u32(60, 1).u16(66, 80)));
  EXPECT_EQ(last_node(0), "0");
  EXPECT_EQ(daemon_.sent(37).back(), std::string(Bytes::request(37, 80).u32(56, 68).u32(60, 4).u16(66, 80)));

  record("hostnames.host0", "11.2.0.0.0");
  record("hostnames.host1", "11.2.0.3.0");  // the local node, number 1
  EXPECT_EQ(last_node(0), "1");
  record("hostnames.host2", "new");
  EXPECT_EQ(consistency(kRelease, 0), "1");
  EXPECT_EQ(last_node(0), "failed 1");
  daemon_.answer(37, Bytes::reply(37, 80, -3));
  EXPECT_EQ(consistency(kRelease, 0), "4");
}

TEST_F(VersionsTest, AreComparedWithoutTheDaemon) {
  char host[256];
  ASSERT_TRUE(clsuhost(host, sizeof host, nullptr));
  EXPECT_EQ(consistency(kRelease, CLSV_OFFLINE), "1");  // the active version is too low
  record("activeversion", "11.2.0.0.0");
  EXPECT_EQ(consistency(kRelease, CLSV_OFFLINE), "3");
  record(std::string("hostnames.") + host, "11.2.0.0.0");
  EXPECT_EQ(consistency(kRelease, CLSV_OFFLINE), std::string("1: ") + host + " | ");
  record(std::string("hostnames.") + host, "11.2.0.3.0");
  record("hostnames.other", "11.2.0.0.0");
  EXPECT_EQ(consistency(kRelease, CLSV_OFFLINE), std::string("0: other | ") + host);
  EXPECT_EQ(last_node(CLSV_OFFLINE), "1");
  record("hostnames.other", "11.2.0.3.0");
  EXPECT_EQ(last_node(CLSV_OFFLINE), "0");
}

TEST_F(VersionsTest, TellTheLocalNodeOnce) {
  daemon_.answer(30, Bytes::reply(30, 100).u16(74, 80).u16(76, 12).text(80, "node.domain"));
  char name[5] = "xxxx";
  uint32_t number = 9;
  EXPECT_EQ(clsz_getnodenm(name, 4), 0xffffffff);
  EXPECT_STREQ(name, "");
  EXPECT_EQ(clsz_getnodenm(name, 5), 0u);
  EXPECT_STREQ(name, "node");
  const size_t sent = daemon_.types().size();
  EXPECT_EQ(clsz_getnodenum(&number), 0u);
  EXPECT_EQ(number, 1u);
  EXPECT_EQ(clsz_Init(), 0u);
  EXPECT_EQ(clsz_getnodenm(name, 4), 0xffffffff);
  EXPECT_STREQ(name, "");
  EXPECT_EQ(daemon_.types().size(), sent);
}

TEST(NodeIdentity, IsUnknownWithoutTheDaemon) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  uint32_t number = 9;
  EXPECT_EQ(clsz_Init(), 0xffffffff);
  EXPECT_EQ(clsz_getnodenum(&number), 0xffffffff);
  EXPECT_EQ(number, 9u);
  daemon.set_running(true);
  EXPECT_EQ(clsz_getnodenum(&number), 0u);
}

TEST(NodeIdentity, MayComeLaterThanTheConnection) {
  ScriptedPeer daemon;
  daemon.answer(3, Bytes::reply(15, 80).u32(60, 0xffffffff).u32(72, 1));
  daemon.answer(24, Bytes::reply(24, 64).u32(60, 7));
  uint32_t number = 9;
  EXPECT_EQ(clsz_getnodenum(&number), 0u);
  EXPECT_EQ(number, 7u);
}

/// The first of the process's contexts decides for those that others make meanwhile.
TEST(NodeIdentity, LeavesOthersTheirThreadsAndTheClientsLog) {
  set_env("QVX_CSS_TRACE_LVL", "3");
  ScriptedPeer daemon;
  bool is_threaded = false;
  daemon.answer(30, [&](const ScriptedPeer::Sent& sent) {
    is_threaded = Context(own_record(), CLSSS_THREADED).global->is(CLSSS_THREADED);
    return ScriptedPeer::first_answers().at(30)(sent);
  });
  EXPECT_EQ(clsz_Init(), 0u);
  EXPECT_TRUE(is_threaded);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(state_dir() + "/log"))
    EXPECT_TRUE(entry.is_directory() || entry.path().filename() == "css.log") << entry.path();
  EXPECT_NE(logged(), "");
}

TEST(NodeIdentity, HasATraceOfItsOwn) {
  write_identity_trace(nullptr, "lost\n");
  const std::string home = state_dir();
  set_env("QVX_VOREL_HOME", home.c_str());
  state_folder("log");
  write_identity_trace(nullptr, "code %d\n", 7);
  write_identity_trace(nullptr, "%s", std::string(600, 'x').c_str());
  char host[256];
  ASSERT_TRUE(clsuhost(host, sizeof host, nullptr));
  std::ifstream file(home + "/log/clsz_" + host + ".trc");
  std::string line;
  std::getline(file, line);
  EXPECT_EQ(line.substr(23), ": code 7");
  std::getline(file, line);
  EXPECT_EQ(line.size(), 511u);
}

}  // namespace
}  // namespace qvx::css

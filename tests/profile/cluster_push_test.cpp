#include "announced_daemons.h"
#include "cluster_node.h"
#include "profile/core/context.h"
#include "profile_fixture.h"
#include "qvx/clsk.h"
#include "qvx/clskiveo_cluster.h"
#include "qvx/clskiveo_signature.h"
#include "support/profile_daemon.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace qvx::profile_test {
namespace {

/// Errors of hosts, as a caller holds them.
struct HostTexts {
  explicit HostTexts(size_t count) : errors(count) {}
  ~HostTexts() {
    for (clskErr* error : errors) {
      if (error) clskErrDelete(error);
    }
  }
  std::vector<std::string> texts() const {
    std::vector<std::string> texts;
    for (const clskErr* error : errors) {
      char text[8192] = "";
      clskErrGetBufExt(error, 1, text, sizeof text);
      texts.push_back(text);
    }
    return texts;
  }
  std::vector<clskErr*> errors;
};

class ClusterPushTest : protected AnnouncedDaemons, public ProfileTest {
 protected:
  ClusterPushTest() : ProfileTest(CLSKIVEO_THREADED) {
    profile::time_source.length = [](uint32_t milliseconds) { return milliseconds / 100; };
    profile::time_source.tick = [] { return 100 * tick_ms(); };
  }

  /// A signed profile of version `sequence`.
  clskiveop* make_signed(uint32_t sequence, const std::string& content = "") {
    std::string text = profile_text("", content);
    text.replace(text.find("\"7\"") + 1, 1, std::to_string(sequence));
    clskiveop* const profile = make(text);
    EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u);
    return profile;
  }

  void start(const std::vector<std::pair<uint32_t, Manner>>& nodes) {
    for (const auto& [sequence, manner] : nodes) {
      const std::string host = "node" + std::to_string(names_.size() + 1);
      names_.push_back(host);
      nodes_.push_back(std::make_unique<Node>(text_of(make_signed(sequence, " Old=\"1\"")), manner));
      announce("clu", host, nodes_.back()->port());
    }
  }
  std::vector<const char*> hosts() const {
    std::vector<const char*> hosts;
    for (const std::string& name : names_) hosts.push_back(name.c_str());
    return hosts;
  }

  uint32_t push(HostTexts& errors, uint32_t& pushed) {
    const auto names = hosts();
    const uint32_t sequence = sequence_of(nodes_[0]->profile());
    return clskiveo_vorel_ensuredSignAndPush(make_signed(sequence, " Old=\"1\""),
                                             make_signed(sequence, " New=\"1\""), uint32_t(names.size()),
                                             names.data(), errors.errors.data(), &pushed);
  }

  std::vector<std::string> names_;
  std::vector<std::unique_ptr<Node>> nodes_;
};

struct PushCase {
  const char* name;
  std::vector<std::pair<uint32_t, Manner>> nodes;
  uint32_t pushed;
  uint32_t sequence;  ///< that all have afterwards
};

std::ostream& operator<<(std::ostream& out, const PushCase& row) { return out << row.name; }

class PushOutcomeTest : public ClusterPushTest, public testing::WithParamInterface<PushCase> {};

TEST_P(PushOutcomeTest, AllNodesEndWithOneProfile) {
  start(GetParam().nodes);
  uint32_t pushed = 2;
  HostTexts errors(names_.size());
  EXPECT_EQ(push(errors, pushed), CLSKIVEO_OK);
  EXPECT_EQ(pushed, GetParam().pushed);
  for (const auto& node : nodes_) {
    EXPECT_EQ(sequence_of(node->profile()), GetParam().sequence);
    EXPECT_THAT(node->profile(), HasSubstr(pushed ? " New=\"1\"" : " Old=\"1\""));
    EXPECT_EQ(node->profile(), nodes_[0]->profile());
  }
  for (size_t i = 0; i < names_.size(); ++i) {
    EXPECT_EQ(errors.errors[i] != nullptr, GetParam().nodes[i].second == Manner::refuses) << names_[i];
  }
}

using enum Manner;
INSTANTIATE_TEST_SUITE_P(
    Push, PushOutcomeTest,
    testing::Values(PushCase{"all_take_it", {{7, takes}, {9, takes}, {8, takes}}, 1, 10},
                    PushCase{"numbers_begin_anew", {{UINT32_MAX, takes}, {UINT32_MAX, takes}}, 1, 1},
                    PushCase{"one_takes_it_but_fails", {{7, takes}, {7, takes_and_fails}}, 1, 8},
                    PushCase{"the_first_refuses", {{7, refuses}, {7, takes}, {7, takes}}, 0, 9},
                    PushCase{"the_last_refuses", {{7, takes}, {7, takes}, {7, refuses}}, 0, 9}),
    [](const auto& row) { return row.param.name; });

TEST_F(ClusterPushTest, OneLostNodeLeavesTheOthersWithOneProfile) {
  start({{7, takes}, {7, refuses_all}, {7, takes}});
  uint32_t pushed = 2;
  HostTexts errors(names_.size());
  EXPECT_NE(push(errors, pushed), CLSKIVEO_OK);
  EXPECT_EQ(pushed, 0u);
  EXPECT_EQ(nodes_[0]->profile(), nodes_[2]->profile());
  EXPECT_THAT(nodes_[0]->profile(), HasSubstr(" Old=\"1\""));
  EXPECT_EQ(sequence_of(nodes_[0]->profile()), 9u);
}

TEST_F(ClusterPushTest, SaysWhichHostIsMissing) {
  start({{7, takes}, {7, takes}});
  names_.insert(names_.begin() + 1, "absent");
  uint32_t pushed = 2;
  HostTexts errors(names_.size());
  EXPECT_EQ(push(errors, pushed), CLSKIVEO_NOT_FOUND);
  EXPECT_EQ(pushed, 0u);
  EXPECT_THAT(errors.texts(), ElementsAre("", HasSubstr("absent"), ""));
  for (const auto& node : nodes_) EXPECT_EQ(sequence_of(node->profile()), 7u);
}

TEST_F(ClusterPushTest, ChangesNothingWhileAHostIsSilent) {
  start({{7, takes}});
  names_.push_back("silent");
  announce("clu", "silent", 1);  // nobody listens there
  uint32_t pushed = 2;
  HostTexts errors(names_.size());
  EXPECT_EQ(push(errors, pushed), CLSKIVEO_ERR);
  EXPECT_EQ(pushed, 0u);
  EXPECT_THAT(errors.texts(), ElementsAre("", HasSubstr("silent")));
  EXPECT_EQ(sequence_of(nodes_[0]->profile()), 7u);
}

/// The cluster's lock is held meanwhile. One that has restarted is asked again.
TEST_F(ClusterPushTest, AsksAResponderThatHangsOnce) {
  start({{7, takes}});
  static uint32_t now, answer_time, questions;
  profile::time_source.tick = [] { return now; };
  rd::dns_sd().browse = [](DNSServiceRef*, DNSServiceFlags, uint32_t, const char*, const char*,
                           DNSServiceBrowseReply, void*) -> DNSServiceErrorType {
    now += answer_time;
    ++questions;
    return kDNSServiceErr_BadState;
  };
  for (const auto& [time, expected] : {std::pair(25'000u, 1u), {1500u, 6u}}) {
    answer_time = time;
    questions = 0;
    uint32_t count = 0;
    EXPECT_EQ(clskiveo_vorel_gethosts(context_, 0, nullptr, &count, "clu", 1), CLSKIVEO_RD_ERR);
    EXPECT_EQ(questions, expected);
  }
}

TEST_F(ClusterPushTest, ChecksVersions) {
  start({{8, takes}, {7, takes}, {8, takes}});
  clskiveop* const profile = make_signed(8);
  const auto names = hosts();
  HostTexts errors(names.size());
  EXPECT_EQ(clskiveo_vorel_checkHosts(context_, profile, 3, names.data(), errors.errors.data(), 0),
            CLSKIVEO_TOO_OLD);
  EXPECT_THAT(errors.texts(), ElementsAre("", HasSubstr("node2"), ""));
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, profile, "node1"), CLSKIVEO_OK);
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, profile, "node2"), CLSKIVEO_TOO_OLD);
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, profile, nullptr), CLSKIVEO_ERR);
}

TEST_F(ClusterPushTest, TriesAllDaemonsOfAHost) {
  announce("clu", "node1", 1);  // nobody listens there
  start({{7, takes}});
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, make_signed(7), "node1"), CLSKIVEO_OK);
}

TEST_F(ClusterPushTest, ListsHosts) {
  uint32_t count = 0;
  char* found[2];
  EXPECT_EQ(clskiveo_vorel_gethosts(context_, 2, found, &count, "clu", 1), CLSKIVEO_NOT_FOUND);
  for (const char* host : {"a", "b", "c"}) announce("clu", host, 1);
  announce("other", "d", 1);
  EXPECT_EQ(clskiveo_vorel_gethosts(context_, 2, found, &count, "clu", 1), CLSKIVEO_BUFSIZ);
  EXPECT_EQ(count, 3u);
  rd_cx* discovery = nullptr;
  clskiveo_getRDcx(context_, &discovery);
  EXPECT_STREQ(found[0], "a");
  EXPECT_STREQ(found[1], "b");
  for (char* name : found) rd_cxStrFree(discovery, name);
}

}  // namespace
}  // namespace qvx::profile_test

#include "announced_daemons.h"
#include "cluster_node.h"
#include "platform/stream.h"
#include "profile/core/context.h"
#include "profile_fixture.h"
#include "qvx/clsk.h"
#include "qvx/clskiveo_cluster.h"
#include "qvx/clskiveo_discovery.h"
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
  /// Announces a daemon under the name of a node that comes later.
  void add_stranger(const std::string& host, Manner manner) {
    strangers_.push_back(std::make_unique<Node>(text_of(make_signed(7, " Old=\"1\"")), manner));
    announce("clu", host, strangers_.back()->port());
  }
  std::vector<const char*> hosts() const {
    std::vector<const char*> hosts;
    for (const std::string& name : names_) hosts.push_back(name.c_str());
    return hosts;
  }

  uint32_t push(HostTexts& errors, uint32_t& pushed) {
    const auto names = hosts();
    uint32_t sequence = 0;
    for (const auto& node : nodes_) sequence = std::max(sequence, sequence_of(node->profile()));
    return clskiveo_vorel_ensuredSignAndPush(make_signed(sequence, " Old=\"1\""),
                                             make_signed(sequence, " New=\"1\""), uint32_t(names.size()),
                                             names.data(), errors.errors.data(), &pushed);
  }

  std::vector<std::string> names_;
  std::vector<std::unique_ptr<Node>> nodes_, strangers_;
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
    const Manner manner = GetParam().nodes[i].second;
    EXPECT_EQ(errors.errors[i] != nullptr, manner == Manner::refuses || manner == Manner::cannot_save);
  }
}

using enum Manner;
INSTANTIATE_TEST_SUITE_P(
    Push, PushOutcomeTest,
    testing::Values(PushCase{"all_take_it", {{7, takes}, {9, takes}, {8, takes}}, 1, 10},
                    PushCase{"numbers_begin_anew", {{UINT32_MAX, takes}, {UINT32_MAX, takes}}, 1, 1},
                    PushCase{"one_takes_it_but_fails", {{7, takes}, {7, takes_and_fails}}, 1, 8},
                    PushCase{"the_first_refuses", {{7, refuses}, {7, takes}, {7, takes}}, 0, 9},
                    PushCase{"the_last_refuses", {{7, takes}, {7, takes}, {7, refuses}}, 0, 9},
                    PushCase{"one_cannot_save_it", {{7, takes}, {7, cannot_save}}, 0, 9}),
    [](const auto& row) { return row.param.name; });

struct StrangerCase {
  const char* name;
  Manner stranger;
  bool is_told;  ///< in the errors of the host
};

std::ostream& operator<<(std::ostream& out, const StrangerCase& row) { return out << row.name; }

class StrangerTest : public ClusterPushTest, public testing::WithParamInterface<StrangerCase> {};

/// Anybody can announce a daemon under a node's name, and can have the cluster's signed profile.
TEST_P(StrangerTest, NeitherTakesAChangeForHimselfNorStopsIt) {
  add_stranger("node2", GetParam().stranger);
  start({{7, takes}, {7, takes}});
  add_stranger("node1", GetParam().stranger);
  uint32_t pushed = 0;
  HostTexts errors(names_.size());
  EXPECT_EQ(push(errors, pushed), CLSKIVEO_OK);
  EXPECT_EQ(pushed, 1u);
  for (const auto& node : nodes_) EXPECT_THAT(node->profile(), HasSubstr(" New=\"1\""));
  for (const clskErr* error : errors.errors) EXPECT_EQ(error != nullptr, GetParam().is_told);
}

INSTANTIATE_TEST_SUITE_P(Push, StrangerTest,
                         testing::Values(StrangerCase{"who_takes_it", takes, false},
                                         StrangerCase{"who_refuses", refuses_all, true}),
                         [](const auto& row) { return row.param.name; });

/// Each of them lets callers wait until their time is over.
TEST_F(ClusterPushTest, IsNotHeldUpForLongByManySilentStrangers) {
  profile::time_source.length = [](uint32_t milliseconds) { return milliseconds; };
  const Stream silent = Stream::listen(Endpoint::tcp("127.0.0.1", 0));
  for (int i = 0; i < 75; ++i) announce("clu", "node1", silent.local_end().port);
  start({{7, takes}});
  for (int i = 0; i < 75; ++i) announce("clu", "node1", silent.local_end().port);
  const uint32_t begin = tick_ms();
  uint32_t pushed = 0;
  HostTexts errors(1);
  EXPECT_EQ(push(errors, pushed), CLSKIVEO_OK);
  EXPECT_EQ(pushed, 1u);
  EXPECT_LT(tick_ms() - begin, 30'000u);
}

/// So a saved profile can be restored, and who keeps his handles can push again.
TEST_F(ClusterPushTest, TakesAProfileThatWasMadeOfAnyOther) {
  start({{7, takes}, {9, takes}});
  const auto names = hosts();
  clskiveop *const old_profile = make_signed(6, " Saved=\"1\""), *const new_profile =
                                                                     make_signed(6, " New=\"1\"");
  for (const uint32_t sequence : {10, 11}) {
    uint32_t pushed = 2;
    EXPECT_EQ(clskiveo_vorel_ensuredSignAndPush(old_profile, new_profile, 2, names.data(), nullptr, &pushed),
              CLSKIVEO_OK);
    EXPECT_EQ(pushed, 1u);
    for (const auto& node : nodes_) {
      EXPECT_EQ(sequence_of(node->profile()), sequence);
      EXPECT_THAT(node->profile(), HasSubstr(" New=\"1\""));
    }
  }
}

TEST_F(ClusterPushTest, GivesHostsBackWhatTheyHad) {
  for (const auto& [content, status] :
       {std::pair(" Old=\"1\"", CLSKIVEO_OK), {" Saved=\"1\"", CLSKIVEO_TOO_OLD}}) {
    SCOPED_TRACE(content);
    start({{7, refuses}});
    clskiveop* const old_profile = make_signed(7, content);
    const char* const host = names_.back().c_str();
    uint32_t pushed = 2;
    EXPECT_EQ(clskiveo_vorel_ensuredSignAndPush(old_profile, make_signed(7, " New=\"1\""), 1, &host, nullptr,
                                                &pushed),
              CLSKIVEO_OK);
    EXPECT_EQ(pushed, 0u);
    EXPECT_THAT(nodes_.back()->profile(), HasSubstr(" Old=\"1\""));
    EXPECT_EQ(clskiveo_vorel_checkMatch(context_, old_profile, host), status);
  }
}

/// Who changes a profile in place has no old one any more, but it still has its old signature.
TEST_F(ClusterPushTest, TakesBackWhatTheCallerHasChangedInPlace) {
  for (const bool has_copy : {false, true}) {
    SCOPED_TRACE(has_copy);
    start({{7, refuses}});
    clskiveop* const profile = make_signed(7, " Old=\"1\"");
    ASSERT_EQ(clskiveo_profileSetXmlAttrVal(profile, "refused", "DiscoveryString", &kCss, nullptr), 0u);
    clskiveop* const new_profile = has_copy ? make(text_of(profile)) : profile;
    const char* const host = names_.back().c_str();
    uint32_t pushed = 2;
    EXPECT_EQ(clskiveo_vorel_ensuredSignAndPush(profile, new_profile, 1, &host, nullptr, &pushed),
              CLSKIVEO_OK);
    EXPECT_EQ(pushed, 0u);
    EXPECT_EQ(nodes_.back()->profile().find("refused"), std::string::npos);
  }
}

TEST_F(ClusterPushTest, TakesAVersionThatTheCallerHasRaised) {
  start({{7, takes}});
  for (const uint32_t times : {1, 3}) {
    const uint32_t before = sequence_of(nodes_[0]->profile());
    clskiveop *const old_profile = make(nodes_[0]->profile()), *const new_profile =
                                                                   make(nodes_[0]->profile());
    for (uint32_t i = 0; i < times; ++i) EXPECT_EQ(clskiveo_profileIncrSequence(new_profile), CLSKIVEO_OK);
    const char* const host = "node1";
    uint32_t pushed = 0;
    clskiveo_vorel_ensuredSignAndPush(old_profile, new_profile, 1, &host, nullptr, &pushed);
    EXPECT_EQ(pushed, 1u);
    EXPECT_EQ(sequence_of(nodes_[0]->profile()), before + times);
  }
}

/// Somebody without the lock has given it another profile of the same version.
TEST_F(ClusterPushTest, SeesThatAHostHasAnotherProfileOfThatVersion) {
  std::string profile = text_of(make_signed(7, " Old=\"1\""));
  const std::string other = text_of(make_signed(8, " Other=\"1\""));
  int offers = 0;
  const ProfileDaemon daemon(ProfileDaemon::play([&](clskiveocx*, const clskiveom_msgparts& request) {
                               if (request.type == CLSKIVEOM_GET_PROFILE)
                                 return std::pair(uint32_t(CLSKIVEOM_OK), offers == 0 ? profile : other);
                               return std::pair(uint32_t(++offers == 1 ? CLSKIVEOM_DUPLICATE : CLSKIVEOM_OK),
                                                std::string());
                             }),
                             "tcp://127.0.0.1");
  announce("clu", "node1", daemon.port());
  const char* const host = "node1";
  uint32_t pushed = 2;
  clskiveo_vorel_ensuredSignAndPush(make(profile), make_signed(7, " New=\"1\""), 1, &host, nullptr, &pushed);
  EXPECT_EQ(pushed, 0u);
  EXPECT_EQ(offers, 2) << "it got the old one back";
}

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
  clskiveop* const profile = make_signed(8, " Old=\"1\"");
  const auto names = hosts();
  HostTexts errors(names.size());
  EXPECT_EQ(clskiveo_vorel_checkHosts(context_, profile, 3, names.data(), errors.errors.data(), 0),
            CLSKIVEO_TOO_OLD);
  EXPECT_THAT(errors.texts(), ElementsAre("", HasSubstr("node2"), ""));
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, profile, "node1"), CLSKIVEO_OK);
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, profile, "node2"), CLSKIVEO_TOO_OLD);
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, profile, nullptr), CLSKIVEO_ERR);
  clskiveop* const other = make_signed(8, " New=\"1\"");
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, other, "node1"), CLSKIVEO_TOO_OLD)
      << "another of that version";
}

TEST_F(ClusterPushTest, TriesAllDaemonsOfAHost) {
  announce("clu", "node1", 1);  // nobody listens there
  start({{7, takes}});
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, make_signed(7, " Old=\"1\""), "node1"), CLSKIVEO_OK);
}

/// A push looks for a host that is away for half a minute.
TEST_F(ClusterPushTest, HoldsUpNoOtherSearch) {
  profile::time_source.tick = tick_ms;
  profile::time_source.length = [](uint32_t milliseconds) { return milliseconds; };  // also of its pauses
  rd_cx* discovery = nullptr;
  rdl* results = nullptr;
  clskiveo_getRDcx(context_, &discovery);
  ASSERT_EQ(rd_cxCreateList(discovery, "results", &results, nullptr, nullptr), 0u);
  std::atomic<bool> is_over = false;
  std::thread push([&] {
    uint32_t count = 0;
    EXPECT_EQ(clskiveo_vorel_gethosts(context_, 0, nullptr, &count, "clu", 1), CLSKIVEO_NOT_FOUND);
    is_over = true;
  });
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(clskiveo_findSrv2(context_, 100, 1, nullptr, "other", nullptr, 0, 0, 0, results), 0u);
  }
  EXPECT_FALSE(is_over);
  push.join();
  rdl_Destroy(results);
}

TEST_F(ClusterPushTest, FindsOneAmongManyThatAreNowhere) {
  profile::time_source.tick = tick_ms;
  for (int i = 0; i < 100; ++i) announce("clu", "node1", 0);
  start({{7, takes}});
  const uint32_t begin = tick_ms();
  EXPECT_EQ(clskiveo_vorel_checkMatch(context_, make_signed(7, " Old=\"1\""), "node1"), CLSKIVEO_OK);
  EXPECT_LT(tick_ms() - begin, 25'000u);
}

TEST_F(ClusterPushTest, HostWhoseNameOnlyBeginsAlikeEndsNoSearch) {
  announce("clu", "node1", 1);
  rd_cx* discovery = nullptr;
  rdl* results = nullptr;
  ASSERT_EQ(clskiveo_getRDcx(context_, &discovery), 0u);
  ASSERT_EQ(rd_cxCreateList(discovery, "results", &results, nullptr, nullptr), 0u);
  const char* const missing = "node10";
  const uint32_t start = profile::time_source.tick();
  EXPECT_EQ(
      clskiveo_findSrv2(context_, 20'000, 2, nullptr, "clu", &missing, 1, 0, CLSKIVEO_FIND_HOSTS, results),
      0u);
  EXPECT_GE(profile::time_source.tick() - start, 40'000u);
  rdl_Destroy(results);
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

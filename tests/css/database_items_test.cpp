#include <gtest/gtest.h>

#include "css/scripted_peer.h"
#include "platform/clock.h"
#include "profile/announced_daemons.h"
#include "profile/cluster_node.h"
#include "profile/core/context.h"
#include "qvx/clskiveo_cluster.h"
#include "qvx/clskiveo_signature.h"
#include "support/profile_home.h"

namespace qvx::css {
namespace {

using profile_test::Manner;

/// A cluster, seen from its first node, with its synchronization services and profile daemons.
class DatabaseItemsTest : public testing::Test, protected profile_test::AnnouncedDaemons {
 protected:
  DatabaseItemsTest() {
    profile::time_source.length = [](uint32_t milliseconds) { return milliseconds / 100; };
    home_.add_wallets();
    EXPECT_EQ(clskiveo_Init(&context_, CLSKIVEO_THREADED, CLSKIVEO_PEER, 0, nullptr), 0u);
    peer_.answer(6, [this](const ScriptedPeer::Sent& join) {
      const bool only_tries = join.bytes[60] & 0x10;
      if (others_work_ && only_tries) return std::vector<std::string>{Bytes::reply(6, 56, -10)};
      if (others_work_) std::exchange(others_work_, nullptr)();
      Bytes reply = Bytes::reply(6, 540);
      return std::vector<std::string>{reply.text(56, std::string_view(join.bytes).substr(56, 4)),
                                      Bytes::reply(2, 60).u32(56, 1)};  // the lock is granted
    });
    peer_.answer(37, [this](const ScriptedPeer::Sent&) {
      const char nodes = char((2u << nodes_.size()) - 2);
      return std::vector<std::string>{Bytes::reply(37, 71).u16(64, 8).u16(66, 70).text(70, {&nodes, 1})};
    });
    peer_.answer(30, [](const ScriptedPeer::Sent& question) {
      const std::string name = "node" + std::to_string(int(question.bytes[60]));
      return std::vector<std::string>{Bytes::reply(30, 86).u16(74, 80).u16(76, 6).text(80, name)};
    });
    services_.emplace();
  }
  ~DatabaseItemsTest() override { clskiveo_Term(context_); }

  clskiveop* make(const std::string& value) {
    clskiveop* profile = nullptr;
    clskiveo_makeProfile(context_, &profile);
    clskiveo_profileSetXmlText(
        profile, profile_text("<sp:CSS-Profile id=\"css\" DiscoveryString=\"" + value + "\"/>").c_str());
    return profile;
  }

  /// Adds a node whose profile has this version and value.
  void start(Manner manner, uint32_t sequence = 7, const std::string& value = "old") {
    clskiveop* const profile = make(value);
    const char* text = nullptr;
    uint32_t length = 0;
    if (sequence != 7) clskiveo_profileSetSequence(profile, std::to_string(sequence).c_str());
    EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), 0u);
    clskiveo_profileGetXmlTextRef(profile, &text, &length);
    nodes_.push_back(std::make_unique<profile_test::Node>(std::string(text, length), manner));
    announce("clu", "node" + std::to_string(nodes_.size()), nodes_.back()->port());
    clskiveo_profileDestroy(profile);
    if (here_) return;
    here_.emplace(ProfileDaemon::play([this](clskiveocx*, const clskiveom_msgparts&) {
      return std::pair(uint32_t(CLSKIVEOM_OK), nodes_[0]->profile());
    }));
  }

  /// Ends all nodes, so that others can come.
  void leave() {
    forget();
    here_.reset();
    nodes_.clear();
  }

  /// What another program does that has the lock.
  void push(const std::string& value) {
    clskiveop *const old_profile = make("old"), *const new_profile = make(value);
    const uint32_t sequence = profile_test::sequence_of(nodes_[0]->profile());
    clskiveo_profileSetSequence(old_profile, std::to_string(sequence).c_str());
    const char* const host = "node1";
    uint32_t pushed = 0;
    clskiveo_vorel_ensuredSignAndPush(old_profile, new_profile, 1, &host, nullptr, &pushed);
    EXPECT_EQ(pushed, 1u);
    for (clskiveop* profile : {old_profile, new_profile}) clskiveo_profileDestroy(profile);
  }

  std::string get(uint32_t expected = CLSKIVEO_OK, uint64_t size = 64) {
    char buffer[64] = "-";
    uint64_t length = 0;
    EXPECT_EQ(clskiveo_dbmsGetItem(context_, CLSKIVEO_DB_VOTING_FILES, size, buffer, &length), expected);
    return std::string(buffer) + " " + std::to_string(length);
  }
  uint32_t set(const char* value, uint32_t& was_set, uint32_t item = CLSKIVEO_DB_VOTING_FILES) {
    return clskiveo_dbmsSetItem(context_, *services_, item, std::strlen(value), value, &was_set);
  }

  ProfileHome home_;
  ScriptedPeer peer_;
  std::optional<TestContext> services_;
  clskiveocx* context_ = nullptr;
  std::vector<std::unique_ptr<profile_test::Node>> nodes_;
  std::optional<ProfileDaemon> here_;
  std::function<void()> others_work_;  ///< others hold the lock, and do this before they give it back
};

TEST_F(DatabaseItemsTest, AreReadAndChangedEverywhere) {
  start(Manner::takes);
  EXPECT_EQ(get(), "old 3");
  EXPECT_EQ(get(CLSKIVEO_BUFSIZ, 3), " 3");
  uint32_t was_set = 7;
  EXPECT_EQ(set("old", was_set), CLSKIVEO_DUPLICATE_VAL);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(set("new", was_set), CLSKIVEO_OK);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(get(), "new 3");
  EXPECT_EQ(peer_.sent(6).size(), peer_.sent(7).size()) << "the lock was given back";
  EXPECT_EQ(peer_.sent(6).size(), 1u) << "nobody waits for who sets what is there";
}

TEST_F(DatabaseItemsTest, StayWhenANodeRefuses) {
  start(Manner::refuses);
  uint32_t was_set = 7;
  EXPECT_EQ(set("new", was_set), CLSKIVEO_OK);
  EXPECT_EQ(was_set, 0u);
  EXPECT_EQ(get(), "old 3");
  EXPECT_EQ(set("new", was_set, 4), CLSKIVEO_BAD_VALUE);
  EXPECT_EQ(set("new", was_set, CLSKIVEO_DB_STORAGE), CLSKIVEO_NOT_FOUND);
  EXPECT_EQ(peer_.sent(6).size(), peer_.sent(7).size());
}

/// The first node has missed the last change.
TEST_F(DatabaseItemsTest, AreChangedInTheNewestProfile) {
  start(Manner::takes, 7, "old");
  start(Manner::refuses, 9, "last");
  uint32_t was_set = 7;
  EXPECT_EQ(set("new", was_set), CLSKIVEO_OK);
  EXPECT_EQ(was_set, 0u);
  EXPECT_EQ(get(), "last 4");
  EXPECT_EQ(set("old", was_set), CLSKIVEO_OK);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(get(), "old 3");
  EXPECT_EQ(nodes_[0]->profile(), nodes_[1]->profile());
}

/// A change that is refused shows what it was made of.
TEST_F(DatabaseItemsTest, AreChangedInTheClustersProfile) {
  const struct {
    uint32_t first_version;
    const char *first, *others, *expected, *kept = "";
  } rows[] = {
      // Who changed the first node's profile was killed, and then it was away while the others went on.
      {9, "lost", "last", "last 4"},
      // The others were away.
      {10, "alone", "old", "alone 5"},
      {10, "old\" Address=\"2\" Adapter=\"2", "old\" Address=\"1\" Adapter=\"1", "old 3", " Adapter=\"2\""},
  };
  for (const auto& [version, first, others, expected, kept] : rows) {
    start(Manner::takes, version, first);
    start(Manner::takes, 9, others);
    start(Manner::refuses, 9, others);
    uint32_t was_set = 7;
    EXPECT_EQ(set("new", was_set), CLSKIVEO_OK);
    EXPECT_EQ(was_set, 0u);
    EXPECT_EQ(get(), expected) << first;
    EXPECT_NE(nodes_[1]->profile().find(kept), std::string::npos) << first;
    leave();
  }
}

/// The first node gets it with the others.
TEST_F(DatabaseItemsTest, AreSetToTheValueThatOnlyThisNodeHasMissed) {
  start(Manner::takes, 7, "old");
  start(Manner::takes, 9, "last");
  uint32_t was_set = 7;
  EXPECT_EQ(set("last", was_set), CLSKIVEO_OK);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(get(), "last 4");
  EXPECT_EQ(set("last", was_set), CLSKIVEO_DUPLICATE_VAL);
}

/// Nobody finds the daemon of the second node.
TEST_F(DatabaseItemsTest, StayWhileANodeIsAway) {
  profile::time_source.tick = [] { return 100 * tick_ms(); };
  start(Manner::takes);
  nodes_.push_back(std::make_unique<profile_test::Node>(nodes_[0]->profile(), Manner::takes));
  uint32_t was_set = 7;
  EXPECT_EQ(set("old", was_set), CLSKIVEO_DUPLICATE_VAL);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(peer_.sent(6).size(), 1u) << "the value may come from a change that is taken back yet";
  EXPECT_EQ(set("new", was_set), CLSKIVEO_NOT_FOUND);
  EXPECT_EQ(was_set, 0u);
  EXPECT_EQ(get(), "old 3");
  EXPECT_EQ(peer_.sent(6).size(), 1u) << "nobody waits for who can't change anything";
}

/// Another program's change has reached the first node, and the second one is silent. So all get the old
/// value again.
TEST_F(DatabaseItemsTest, AreNotSetWhenAnotherChangeIsTakenBack) {
  profile::time_source.tick = [] { return 100 * tick_ms(); };
  start(Manner::takes, 8, "new");
  nodes_.push_back(std::make_unique<profile_test::Node>(nodes_[0]->profile(), Manner::takes));
  others_work_ = [this] { push("old"); };
  uint32_t was_set = 7;
  EXPECT_EQ(set("new", was_set), CLSKIVEO_NOT_FOUND);
  EXPECT_EQ(was_set, 0u);
  EXPECT_EQ(get(), "old 3");
}

/// Nobody finds the daemon of the second node, and others change the profile again and again.
TEST_F(DatabaseItemsTest, AreFoundThereWhileOthersChangeOthers) {
  profile::time_source.tick = [] { return 100 * tick_ms(); };
  start(Manner::takes);
  nodes_.push_back(std::make_unique<profile_test::Node>(nodes_[0]->profile(), Manner::takes));
  int changes = 0;
  const std::function<void()> change = [&] {
    push("old");
    if (++changes < 10) others_work_ = change;
  };
  others_work_ = change;
  uint32_t was_set = 7;
  EXPECT_EQ(set("old", was_set), CLSKIVEO_DUPLICATE_VAL);
  EXPECT_EQ(changes, 1);
}

/// The daemon of the second node is silent, and that of the third one always asks for another try.
TEST_F(DatabaseItemsTest, AreFoundThereWhileOtherNodesAreBusy) {
  profile::time_source.length = [](uint32_t milliseconds) { return milliseconds / 10; };
  start(Manner::takes);
  const ProfileDaemon silent(ProfileDaemon::send({}), "tcp://127.0.0.1");
  const ProfileDaemon busy(ProfileDaemon::fail(CLSKIVEO_CALL_AGAIN), "tcp://127.0.0.1");
  for (const ProfileDaemon* const daemon : {&silent, &busy}) {
    nodes_.push_back(std::make_unique<profile_test::Node>(nodes_[0]->profile(), Manner::takes));
    announce("clu", "node" + std::to_string(nodes_.size()), daemon->port());
  }
  const uint32_t begin = tick_ms();
  uint32_t was_set = 7;
  EXPECT_EQ(set("old", was_set), CLSKIVEO_DUPLICATE_VAL);
  EXPECT_EQ(was_set, 1u);
  EXPECT_LT(tick_ms() - begin, 20'000u);
}

TEST_F(DatabaseItemsTest, AreSetOnceWhenManyWantTheSame) {
  start(Manner::takes);
  others_work_ = [this] { push("new"); };
  uint32_t was_set = 7;
  EXPECT_EQ(set("new", was_set), CLSKIVEO_DUPLICATE_VAL);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(profile_test::sequence_of(nodes_[0]->profile()), 8u);
}

/// Who set the value was killed on the way, and the daemon of the third node isn't found.
TEST_F(DatabaseItemsTest, AreNotSetWhileOneNodeHasTheOldValueAndAnotherIsAway) {
  profile::time_source.tick = [] { return 100 * tick_ms(); };
  start(Manner::takes, 8, "new");
  start(Manner::takes, 7, "old");
  nodes_.push_back(std::make_unique<profile_test::Node>(nodes_[0]->profile(), Manner::takes));
  uint32_t was_set = 7;
  EXPECT_EQ(set("new", was_set), CLSKIVEO_NOT_FOUND);
  EXPECT_EQ(was_set, 0u);
}

/// The first node was alone for a while, or who set the value was killed before the others got it.
TEST_F(DatabaseItemsTest, AreChangedInTheLocalProfileWhenItIsNewest) {
  start(Manner::takes, 9, "mine");
  start(Manner::takes, 7, "old");
  uint32_t was_set = 7;
  EXPECT_EQ(set("mine", was_set), CLSKIVEO_OK);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(nodes_[0]->profile(), nodes_[1]->profile());
  EXPECT_EQ(get(), "mine 4");
  EXPECT_EQ(set("mine", was_set), CLSKIVEO_DUPLICATE_VAL);
  EXPECT_EQ(set("new", was_set), CLSKIVEO_OK);
  EXPECT_EQ(was_set, 1u);
  EXPECT_EQ(nodes_[0]->profile(), nodes_[1]->profile());
}

}  // namespace
}  // namespace qvx::css

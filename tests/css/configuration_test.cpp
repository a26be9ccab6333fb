// The configuration as callers see it, against a daemon that keeps one.

#include <gtest/gtest.h>

#include <optional>

#include "css/core/lock_structure.h"
#include "css/scripted_peer.h"
#include "platform/registry/key_store.h"
#include "platform/release.h"
#include "qvx/clsscfg.h"
#include "qvx/clsss_config.h"
#include "qvx/clsss_votedisk.h"
#include "support/short_of_memory.h"

namespace qvx::css {
namespace {

constexpr char kFirstId[] = "0123456789abcdef", kSecondId[] = "fedcba9876543210";

/// A configuration as the daemon has it, with two voting files.
Bytes configuration(size_t at) {
  Bytes reply = Bytes::reply(39, at + 68).u16(64, uint16_t(at)).u16(66, 68);
  reply.u16(at, 36).u16(at + 2, 2).u16(at + 4, 16).u32(at + 8, 1000).u32(at + 12, 30).u32(at + 16, 200);
  reply.u32(at + 20, 3).u32(at + 24, 5).u32(at + 28, 6).u32(at + 32, 0x0B200000);
  return reply.text(at + 36, kFirstId).text(at + 52, kSecondId);
}

class ConfigurationTest : public testing::Test {
 protected:
  ConfigurationTest() {
    daemon_.answer(39, configuration(80));
    // The group of the configuration lock: this client is its only member, with the number 4.
    daemon_.answer(
        6, Bytes::reply(6, 540).u32(56, 2).u32(60, 4).u32(64, 5).u32(340, 7).u32(344, 1).u32(348, 16));
    daemon_.answer(42, [this](const ScriptedPeer::Sent& sent) {
      if (sent.bytes[60] == 3) data_ = sent.bytes.substr(78, sent.bytes.size() - 76 - 8);
      return say(sent, Bytes::reply(42, 56));
    });
    daemon_.answer(21, [this](const ScriptedPeer::Sent& sent) {
      Bytes reply = Bytes::reply(21, 72 + data_.size() + 1).u16(56, 72).u32(64, uint32_t(data_.size()));
      return say(sent, data_.empty() ? reply : reply.text(72, data_));
    });
  }

  /// Lets the daemon answer pushes and checks with a status, and everything else with the configuration.
  void answer_changes(int32_t status) {
    daemon_.answer(39, [this, status](const ScriptedPeer::Sent& sent) -> std::vector<std::string> {
      if (sent.bytes[62] == 1) return {configuration(76)};
      return say(sent, Bytes::reply(39, 76, status));
    });
  }

  /// What a daemon that is stopped would say comes when it goes on.
  std::vector<std::string> say(const ScriptedPeer::Sent& sent, std::string reply) {
    if (answers_until_stopped_ > 0) {
      --answers_until_stopped_;
      return {std::move(reply)};
    }
    late_.emplace_back(sent.link, std::move(reply));
    return {};
  }
  void go_on() {
    answers_until_stopped_ = SIZE_MAX;
    for (const auto& [link, reply] : std::exchange(late_, {})) daemon_.say(link, reply);
  }

  ScriptedPeer daemon_;
  std::string data_;  ///< of the group
  size_t answers_until_stopped_ = SIZE_MAX;
  std::vector<std::pair<size_t, std::string>> late_;  ///< by link
  TestContext context_;
};

TEST_F(ConfigurationTest, IsRetrievedAndChanged) {
  clssscfg* configuration = nullptr;
  ASSERT_EQ(clsssConfigRetrieve(context_, &configuration, 0), 0u);
  EXPECT_EQ(daemon_.sent(39)[0],
            std::string(Bytes::request(39, 76).u16(56, 76).u16(58, 1).u16(62, 1).u16(64, 76)));

  const struct {
    uint32_t (*get)(clsssctx*, const clssscfg*, uint32_t*);
    uint32_t value;
  } getters[] = {{clsssConfigGetMisscount, 30},           {clsssConfigGetDiskTimeout, 200},
                 {clsssConfigGetRebootLatency, 3},        {clsssConfigGetDiagwait, 5},
                 {clsssConfigGetActiveVersion, kRelease}, {clsssConfigGetVFListSZ, 2}};
  for (const auto& [get, expected] : getters) {
    uint32_t value = 0;
    EXPECT_EQ(get(context_, configuration, &value), 0u);
    EXPECT_EQ(value, expected);
    EXPECT_EQ(get(context_, nullptr, &value), uint32_t(CLSSRET_BADARG));
    EXPECT_EQ(get(nullptr, configuration, &value), uint32_t(CLSSRET_BADARG));
  }
  char id[17] = {};
  EXPECT_EQ(clsssConfigGetVFGuid(context_, configuration, reinterpret_cast<uint8_t*>(id), 1), 0u);
  EXPECT_STREQ(id, kSecondId);
  EXPECT_EQ(clsssConfigGetVFGuid(context_, configuration, reinterpret_cast<uint8_t*>(id), 2), 16u);

  using Set = uint32_t (*)(clsssctx*, clssscfg*, uint32_t);
  const struct {
    Set set;
    uint32_t value, result;
  } changes[] = {{clsssConfigSetMisscount, 3, 16},     {clsssConfigSetMisscount, 4, 0},
                 {clsssConfigSetRebootLatency, 4, 16}, {clsssConfigSetRebootLatency, 0xffffffff, 0},
                 {clsssConfigSetMisscount, 3, 0},      {clsssConfigSetMisscount, 0xffffffff, 0},
                 {clsssConfigSetDiskTimeout, 2, 0},    {clsssConfigSetRebootLatency, 3, 0},
                 {clsssConfigSetMisscount, 60, 0},     {clsssConfigSetDiskTimeout, 60, 16},
                 {clsssConfigSetDiskTimeout, 61, 0},   {clsssConfigSetDiagwait, 13, 0}};
  for (const auto& [set, value, result] : changes) {
    EXPECT_EQ(set(context_, configuration, value), result) << value;
    EXPECT_EQ(set(context_, nullptr, value), 16u);
  }
  uint32_t timeout = 0;
  EXPECT_EQ(clsssConfigGetDiskTimeout(context_, configuration, &timeout), 0u);
  EXPECT_EQ(timeout, 61u);
  EXPECT_EQ(clsssConfigDestroy(context_, configuration), 0u);
  EXPECT_EQ(clsssConfigDestroy(context_, nullptr), 16u);
}

/// Programs keep the settings of a cluster, and use them when its voting files are gone.
TEST_F(ConfigurationTest, ServesAsACopyToo) {
  clssscfg* configuration = nullptr;
  uint32_t size = 0, value = 0;
  ASSERT_EQ(clsssConfigRetrieve(context_, &configuration, 0), 0u);
  ASSERT_EQ(clsssGetMaxConfigSZ(context_, &size), 0u);
  ASSERT_EQ(size, 532u);
  std::string file = "x" + std::string(reinterpret_cast<const char*>(configuration), size);
  EXPECT_EQ(file.substr(1, 68), std::string(css::configuration(76)).substr(76));
  EXPECT_EQ(clsssConfigDestroy(context_, configuration), 0u);
  EXPECT_EQ(clsssConfigDestroy(context_, configuration), uint32_t(CLSSRET_BADARG));

  const auto kept = reinterpret_cast<clssscfg*>(&file[1]);
  EXPECT_EQ(clsssConfigSetDiagwait(context_, kept, 99), 0u);
  EXPECT_EQ(clsssConfigGetDiagwait(context_, kept, &value), 0u);
  EXPECT_EQ(value, 99u);
  ASSERT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), 0u);
  answer_changes(0);
  EXPECT_EQ(clsssConfigPush(context_, kept, CLSSS_NO_LIMIT, 0), 0u);
  EXPECT_EQ(daemon_.sent(39).back().substr(76), file.substr(1, 68));

  const uint16_t id_size = 1;
  clsscfgfmt* format = nullptr;
  ASSERT_EQ(
      clsscfgVFFormatBegin(&format, 512, kept, nullptr, nullptr, 0, nullptr, nullptr, 0, "", &id_size, 0),
      0u);
  std::string block(512, 'x');
  EXPECT_EQ(clsscfgVFFormatBlock(format, block.data(), 6, 2), 0u);
  EXPECT_EQ(block.substr(64, 4), std::string("c\0\0\0", 4));
  EXPECT_EQ(block.substr(80, 32), std::string(kFirstId) + kSecondId);
  EXPECT_EQ(clsscfgVFFormatEnd(format), 0u);

  EXPECT_EQ(clsssConfigDestroy(context_, kept), uint32_t(CLSSRET_BADARG));
  file[3] = 127;  // so many voting files don't fit
  EXPECT_EQ(clsssConfigGetDiagwait(context_, kept, &value), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsssConfigPush(context_, kept, CLSSS_NO_LIMIT, 0), uint32_t(CLSSRET_BADARG));
}

TEST_F(ConfigurationTest, IsRefusedWhenItDoesNotFit) {
  const struct {
    Bytes reply;
    uint32_t result;
  } rows[] = {
      {Bytes::reply(39, 144, -3), CLSSRET_FAILURE},  {configuration(76).u16(66, 533), CLSSRET_FAILURE},
      {configuration(76).u16(66, 67), CLSSRET_COMM}, {configuration(76).u16(64, 77), CLSSRET_COMM},
      {configuration(76).u16(78, 3), CLSSRET_COMM},  {configuration(76).u16(76, 35), CLSSRET_COMM}};
  for (const auto& [reply, result] : rows) {
    daemon_.answer(39, reply);
    clssscfg* configuration = nullptr;
    EXPECT_EQ(clsssConfigRetrieve(context_, &configuration, 0), result);
    EXPECT_EQ(configuration, nullptr);
  }
  EXPECT_EQ(clsssConfigRetrieve(context_, nullptr, 0), uint32_t(CLSSRET_BADARG));
}

TEST_F(ConfigurationTest, LetsADiscoveryStringBeChecked) {
  answer_changes(-18);
  EXPECT_EQ(clsssDiscoStrCheck(context_, "/dev/x*", CLSSS_CHECK_VOTING_FILES), uint32_t(CLSSRET_REFUSED));
  Bytes request = Bytes::request(39, 120).u16(56, 76).u16(58, 1).u16(62, 3).u16(64, 76).u16(66, 36);
  request.u16(68, 112).u16(70, 8).u16(76, 36).u16(80, 16).u32(84, 1000).u32(88, 30).u32(92, 200).u32(96, 3);
  request.u32(100, 5).u32(104, 6).u32(108, 0x0B200000).text(112, "/dev/x*");
  EXPECT_EQ(daemon_.sent(39).back(), std::string(request));
  answer_changes(0);
  EXPECT_EQ(clsssDiscoStrCheck(context_, "/dev/x*", 0), 0u);
  EXPECT_EQ(daemon_.sent(39).back(), std::string(request.u16(62, 0)));
  answer_changes(-1);
  EXPECT_EQ(clsssDiscoStrCheck(context_, "", 0), 1u);
  EXPECT_EQ(clsssDiscoStrCheck(context_, nullptr, 0), 1u);
  EXPECT_EQ(clsssDiscoStrCheck(context_, std::string(65'535, 'x').c_str(), 0), uint32_t(CLSSRET_BADARG));
}

TEST_F(ConfigurationTest, IsPushedUnderTheLock) {
  clssscfg* configuration = nullptr;
  ASSERT_EQ(clsssConfigRetrieve(context_, &configuration, 0), 0u);
  EXPECT_EQ(clsssConfigPush(context_, configuration, CLSSS_NO_LIMIT, 0), 1u);
  ASSERT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), 0u);
  EXPECT_EQ(daemon_.sent(6)[0], std::string(Bytes::request(6, 348)
                                                .u32(56, 2)
                                                .u32(60, 0x142000)
                                                .u32(64, 0xffffffff)
                                                .text(68, "#CLSS_CONFIG_LOCK")
                                                .u32(328, 1)));
  EXPECT_EQ(read_lock_structure(data_).entries[4], Hold::exclusive);

  const struct {
    int32_t status;
    uint32_t result;
  } rows[] = {{0, 0},          {-21, CLSSRET_27},          {-13, CLSSRET_NOACCESS},
              {-3, CLSSRET_8}, {-1, CLSSRET_NOTSUPPORTED}, {-9, 1}};
  for (const auto& [status, result] : rows) {
    answer_changes(status);
    EXPECT_EQ(clsssConfigPush(context_, configuration, 600'000, 0), result);
    EXPECT_FALSE(read_lock_structure(data_).is_pushing);
  }
  Bytes request = Bytes::request(39, 144).u16(56, 76).u16(58, 1).u16(62, 2).u16(64, 76).u16(66, 68);
  EXPECT_EQ(daemon_.sent(39).back(),
            std::string(request.text(76, std::string(css::configuration(76)).substr(76))));

  daemon_.answer(39, [](const ScriptedPeer::Sent&) { return std::vector<std::string>{}; });
  EXPECT_EQ(clsssConfigPush(context_, configuration, 1, 0), uint32_t(CLSSRET_24));
  EXPECT_FALSE(read_lock_structure(data_).is_pushing);
  EXPECT_EQ(clsssConfigUnlock(context_, 0), 0u);
  EXPECT_EQ(read_lock_structure(data_).state, Hold::none);
  EXPECT_EQ(daemon_.sent(7).size(), 1u);
  EXPECT_EQ(clsssConfigDestroy(context_, configuration), 0u);
}

TEST_F(ConfigurationTest, AsksForTheLockAsTheDaemonExpects) {
  ASSERT_EQ(clsssConfigLock(context_, CLSSS_LOCK_SHARED | CLSSS_LOCK_TRY), 0u);
  Bytes take = Bytes::request(42, 84).u16(56, 84).u16(58, 1).u32(60, 2).u32(64, 2).u16(68, 76).u16(70, 8);
  take.u32(72, 0xffffffff).u32(76, 4).u32(80, 4);
  Bytes write = Bytes::request(42, 76 + 1096).u16(56, 1172).u16(58, 1).u32(60, 3).u32(64, 2).u16(68, 76);
  write.u16(70, 1096).u16(76, 1088).text(78, data_);
  const std::vector<std::string> expected{take, write, Bytes(take).u32(72, 1).u32(76, 0xffffffff)};
  EXPECT_TRUE(daemon_.sent(42) == expected);
  EXPECT_EQ(daemon_.sent(21), std::vector<std::string>{Bytes::request(21, 72).u32(56, 3).u16(62, 72)});
}

TEST_F(ConfigurationTest, TriesForTheLockAgainWhenAnotherMemberIsDoneWithTheGroup) {
  bool is_changed_by_another = true;
  daemon_.answer(42, [&](const ScriptedPeer::Sent&) -> std::vector<std::string> {
    if (!std::exchange(is_changed_by_another, false)) return {Bytes::reply(42, 56)};
    return {Bytes::reply(42, 56, -7), Bytes::reply(1, 144).u32(56, 20).u32(68, 3)};  // his third time
  });
  EXPECT_EQ(clsssConfigLock(context_, CLSSS_LOCK_SHARED), 0u);
}

/// Whatever fails, the lock can be had again, and no push stays marked.
TEST_F(ConfigurationTest, LeavesNoLockWhenMemoryIsShort) {
  answer_changes(0);
  run_short_of_memory([this] {
    std::optional<EnoughMemory> enough(std::in_place);
    TestContext context;
    enough.reset();
    const auto done = [](uint32_t code) { return worked(code, CLSSRET_NOMEM); };
    clssscfg* configuration = nullptr;
    if (done(clsssConfigLock(context, CLSSS_LOCK_EXCLUSIVE))) {
      if (done(clsssConfigRetrieve(context, &configuration, 0)))
        done(clsssConfigPush(context, configuration, CLSSS_NO_LIMIT, 0));
      clsssConfigUnlock(context, 0);
    }
    enough.emplace();
    if (configuration) {
      EXPECT_EQ(clsssConfigDestroy(context, configuration), 0u);
    }
    EXPECT_EQ(clsssConfigLock(context, CLSSS_LOCK_EXCLUSIVE), 0u);
    EXPECT_EQ(clsssConfigUnlock(context, 0), 0u);
    EXPECT_FALSE(read_lock_structure(data_).is_pushing);
    context.end();
  });
}

TEST_F(ConfigurationTest, TellsThatTheGroupCannotBeFollowed) {
  ASSERT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), 0u);
  daemon_.hang_up(1);
  EXPECT_EQ(clsssConfigUnlock(context_, 0), uint32_t(CLSSRET_8));
}

TEST_F(ConfigurationTest, HasNoPlaceForAnImpossibleMember) {
  daemon_.answer(6, Bytes::reply(6, 540).u32(56, 2).u32(60, 70'000'000).u32(64, 5).u32(340, 7).u32(344, 1));
  EXPECT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), uint32_t(CLSSRET_COMM));
  EXPECT_EQ(daemon_.sent(7).size(), 1u);
}

TEST_F(ConfigurationTest, HasNoLockWithoutTheDaemon) {
  context_.end();
  daemon_.set_running(false);
  const TestContext context(CLSSS_MAY_CONNECT);
  EXPECT_EQ(clsssConfigLock(context, CLSSS_LOCK_EXCLUSIVE), uint32_t(CLSSRET_COMM));
}

/// Wherever the daemon stops, the limit holds, and what was begun ends when it goes on.
TEST_F(ConfigurationTest, IsPushedInTimeOrNot) {
  clssscfg* configuration = nullptr;
  ASSERT_EQ(clsssConfigRetrieve(context_, &configuration, 0), 0u);
  ASSERT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), 0u);
  answer_changes(0);
  constexpr size_t kPushed = 4;  // after the turn, the structure and its mark; two more requests follow
  for (size_t answers = 0; answers <= kPushed + 2; ++answers) {
    SCOPED_TRACE(answers);
    answers_until_stopped_ = answers;
    EXPECT_EQ(clsssConfigPush(context_, configuration, 20, 0), answers < kPushed ? uint32_t(CLSSRET_24) : 0u);
    EXPECT_FALSE(read_lock_structure(data_).is_pushing);
    const std::string last = daemon_.sent(42).back();
    EXPECT_EQ(last.substr(60, 4) + last.substr(76, 4), std::string("\2\0\0\0\xff\xff\xff\xff", 8));
    go_on();
  }
  EXPECT_EQ(clsssConfigUnlock(context_, 0), 0u);
  EXPECT_EQ(read_lock_structure(data_).state, Hold::none);
  EXPECT_EQ(clsssConfigDestroy(context_, configuration), 0u);
}

TEST_F(ConfigurationTest, IsNotHeldByOneWhoTriedWhileTheDaemonWasStopped) {
  surroundings.patience = 20;
  for (size_t answers = 0; answers <= 4; ++answers) {
    SCOPED_TRACE(answers);
    answers_until_stopped_ = answers;
    EXPECT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE | CLSSS_LOCK_TRY),
              answers < 4 ? uint32_t(CLSSRET_NOMSG) : 0u);
    EXPECT_EQ(daemon_.sent(7).size(), std::min<size_t>(answers + 1, 4));
    go_on();
  }
}

TEST_F(ConfigurationTest, EndsWithItsContextWhateverItHolds) {
  ASSERT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), 0u);
  context_.end();
  EXPECT_EQ(daemon_.sent(7).size(), 1u);
  EXPECT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), 16u);
}

TEST_F(ConfigurationTest, GetsOtherVotingFiles) {
  answer_changes(0);
  ASSERT_EQ(clsssConfigLock(context_, CLSSS_LOCK_EXCLUSIVE), 0u);
  const char* const removed[] = {"30313233-34353637/38396162|636465#66"};
  const char* const added[] = {"00010203-04050607-08090a0b-0C0D0E0F"};
  EXPECT_EQ(clsssVoteDiskUpdate(context_, removed, 1, added, 1, 0), 0u);
  Bytes pushed = Bytes::request(39, 144).u16(56, 76).u16(58, 1).u16(62, 2).u16(64, 76).u16(66, 68);
  pushed.text(76, std::string(configuration(76)).substr(76)).u32(76 + 28, 1234).text(112, kSecondId);
  for (uint16_t i = 0; i < 8; ++i) pushed.u16(128 + 2 * i, uint16_t(0x100 + 0x202 * i));
  EXPECT_EQ(daemon_.sent(39).back(), std::string(pushed));
  EXPECT_EQ(clsssVoteDiskUpdate(context_, nullptr, 1, added, 1, 0), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsssVoteDiskUpdate(context_, removed, 1, added, 1, 2), uint32_t(CLSSRET_BADARG));
}

TEST_F(ConfigurationTest, RaisesTheActiveVersionAndIsBackedUp) {
  answer_changes(0);
  daemon_.answer(44,
                 Bytes::reply(44, 91).u32(64, 3).u32(68, 80).u32(72, 8).u32(76, 83).text(80, "cinthelease"));
  const KeyStore registry(3);
  const uint32_t current = kRelease, lower = kRelease - 1, higher = kRelease + 1;
  EXPECT_EQ(clsssSetActiveVersion(context_, &current, 0, 0), 0u);
  EXPECT_EQ(clsssSetActiveVersion(context_, &lower, 0, 0), 1u);
  EXPECT_FALSE(registry.contains("SYSTEM.css.backup_cin"));
  EXPECT_EQ(daemon_.sent(39).size(), 2u);

  EXPECT_EQ(clsssSetActiveVersion(context_, &higher, 0, 0), 0u);
  EXPECT_EQ(daemon_.sent(39).back().substr(76 + 32, 4), std::string("\x01\0\x20\x0b", 4));
  EXPECT_EQ(daemon_.sent(44), std::vector<std::string>{Bytes::request(44, 80).u32(60, 3)});
  EXPECT_EQ(registry.read("SYSTEM.css.backup_cin"), KeyValue::bytes("cin"));
  EXPECT_EQ(registry.read("SYSTEM.css.backup_lease"), KeyValue::bytes("thelease"));

  daemon_.answer(44, Bytes::reply(44, 80, -1));
  EXPECT_EQ(clsssSetActiveVersion(context_, &higher, 0, 0), uint32_t(CLSSRET_REGISTRY));
  answer_changes(-13);
  EXPECT_EQ(clsssSetActiveVersion(context_, &higher, 0, 0), uint32_t(CLSSRET_NOACCESS));
  EXPECT_EQ(read_lock_structure(data_).state, Hold::none);
}

}  // namespace
}  // namespace qvx::css

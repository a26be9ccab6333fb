#include <gtest/gtest.h>

#include "css/scripted_peer.h"
#include "qvx/clssls.h"
#include "support/waiter.h"

namespace qvx::css {
namespace {

constexpr int32_t kFree = 0, kHeld = -10, kTrouble = -12;

/// Grants all locks but that of the members, for which each attempt to have it alone finds the next of these
/// statuses. Its incarnations tell nothing about members.
class Members : public ScriptedPeer {
 public:
  explicit Members(std::vector<int32_t> statuses) : statuses_(std::move(statuses)) {
    answer(6, [this](const Sent& join) {
      const bool is_theirs = join.bytes.compare(68, 19, std::string("CLSUSYNC_p_MBR_LCK\0", 19)) == 0;
      const bool is_alone = join.bytes[60] & 2;
      const int32_t status =
          is_theirs && is_alone ? statuses_.at(std::min(next_++, statuses_.size() - 1)) : kFree;
      if (status != kFree) return std::vector<std::string>{Bytes::reply(6, 56, status)};
      return std::vector<std::string>{Bytes::reply(6, 540).u32(56, 3).u32(64, incarnation_ += 3),
                                      Bytes::reply(2, 60).u32(56, 1)};
    });
  }

 private:
  const std::vector<int32_t> statuses_;
  size_t next_ = 0;
  uint32_t incarnation_ = 0;
};

TEST(SyncPoint, WaitsUntilMembersHaveComeAndGone) {
  struct Case {
    std::vector<int32_t> statuses;  ///< the last one stays
    int result;
    size_t pauses;
    const char* says;
  };
  const Case cases[] = {
      {{kFree, kTrouble, kHeld, kHeld, kTrouble, kFree}, 1, 4, ""},
      {{kFree}, 0, 6, "Sync p no members found"},
      {{kTrouble}, 0, 6, "Sync p no members found"},
      {{kFree, kHeld}, 0, 6, "Sync p monitor failed to get mbr lock CLSUSYNC_p_MBR_LCK"},
  };
  for (const Case& expected : cases) {
    Members daemon(expected.statuses);
    testing::internal::CaptureStdout();
    EXPECT_EQ(clsusync_monitor("p", 120, 0), expected.result);
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_NE(output.find(expected.says), output.npos) << output;
    EXPECT_EQ(daemon.slept(), std::vector<uint32_t>(expected.pauses, 20'000));
    EXPECT_EQ(clsusync_member("p", 7), 0);
  }
}

TEST(SyncPoint, WaitsForAnotherMonitorNoLongerThanItMay) {
  ScriptedPeer daemon;  // grants nothing
  testing::internal::CaptureStdout();
  EXPECT_EQ(clsusync_monitor("p", 0, 1), 0);
  const std::string output = testing::internal::GetCapturedStdout();
  EXPECT_NE(output.find("Sync p failed to get mon lock CLSUSYNC_p_MON_LCK1"), output.npos) << output;
  EXPECT_EQ(daemon.sent(7).size(), 1u);
}

TEST(SyncPoint, KeepsTheLimitOfAMonitorWhileAnotherThreadConnects) {
  ScriptedPeer daemon;
  daemon.answer(3, [](const auto&) { return std::vector<std::string>(); });
  const Waiter connecting([] { const TestContext context; });
  EXPECT_EQ(clsusync_monitor("p", 0, 1), 0);
  daemon.say(0, ScriptedPeer::first_answers()[3]({})[0]);
}

TEST(SyncPoint, SaysWhenThereIsNoDaemon) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  testing::internal::CaptureStdout();
  EXPECT_EQ(clsusync_monitor("p", 1, 1), 0);
  const std::string output = testing::internal::GetCapturedStdout();
  EXPECT_NE(output.find("Sync point p failed to initialize CSS, rc 3"), output.npos) << output;
}

}  // namespace
}  // namespace qvx::css

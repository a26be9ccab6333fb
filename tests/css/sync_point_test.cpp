#include <gtest/gtest.h>

#include "css/scripted_peer.h"
#include "qvx/clssls.h"

namespace qvx::css {
namespace {

constexpr int32_t kFree = 0, kHeld = -10, kTrouble = -12;

/// Grants all locks but that of the members, for which each attempt finds the next of these statuses.
class Members : public ScriptedPeer {
 public:
  explicit Members(std::vector<int32_t> statuses) : statuses_(std::move(statuses)) {
    answer(6, [this, let_in = first_answers()[6]](const Sent& join) {
      const bool is_theirs = join.bytes.compare(68, 19, std::string("CLSUSYNC_p_MBR_LCK\0", 19)) == 0;
      const int32_t status = is_theirs ? statuses_.at(std::min(next_++, statuses_.size() - 1)) : kFree;
      if (status != kFree) return std::vector<std::string>{Bytes::reply(6, 56, status)};
      std::vector<std::string> answers = let_in(join);
      answers.push_back(Bytes::reply(2, 60).u32(56, 1));
      return answers;
    });
  }

 private:
  const std::vector<int32_t> statuses_;
  size_t next_ = 0;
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

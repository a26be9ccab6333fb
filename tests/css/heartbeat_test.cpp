#include "css/groups/heartbeat.h"

#include <gtest/gtest.h>

#include "css/scripted_peer.h"

namespace qvx::css {
namespace {

constexpr uint32_t kNone = Heartbeat::kNoDiskTimeout;

Heartbeat heartbeat(clssgstime time, uint32_t clock, uint32_t disk_timeout) {
  const std::string bytes = Bytes::reply(22, 104)
                                .u32(68, time.seconds)
                                .u32(72, time.milliseconds)
                                .u32(76, clock)
                                .u32(84, 11)
                                .u32(88, 12)
                                .u32(92, 600)
                                .u32(96, disk_timeout)
                                .u32(100, 5000);
  return Heartbeat(Reply(const_cast<char*>(bytes.data()), bytes.size(), [](void*) {}));
}

/// The first heartbeat leaves at 1000.000 s, when both clocks show 4,294,967,000, and arrives at once. Then
/// the clocks wrap.
TEST(Heartbeat, FollowsClocksThatAreChanged) {
  constexpr uint32_t kStart = 4'294'967'000;
  struct Case {
    uint32_t passed;         ///< by the local clock
    clssgstime local_time;   ///< that is reached then
    uint32_t daemon_passed;  ///< by the daemon's clock, when it sends
    clssgstime daemon_time;
    uint32_t disk_timeout;
    uint32_t code;
    clssgstime time;  ///< what the daemon's is taken for
    uint32_t sent;    ///< after the first one
    uint32_t left;    ///< of the disk timeout
  };
  const Case cases[] = {
      {1000, {1001, 0}, 1000, {1001, 0}, 900, 0, {1001, 0}, 1000, 900},
      {1020, {1001, 20}, 1000, {1001, 0}, 900, 0, {1001, 0}, 1000, 900},
      // Both are set forward by 5 s, then back by 2 s.
      {1000, {1006, 0}, 1000, {1006, 0}, 900, 0, {1006, 0}, 1000, 900},
      {1000, {999, 0}, 1000, {999, 0}, 900, CLSSRET_24, {999, 0}, 1000, 900},
      // Only here: the daemon's time is told by the clocks.
      {1020, {999, 20}, 1000, {1001, 0}, 900, CLSSRET_24, {999, 0}, 1000, 900},
      {1000, {1006, 0}, 1000, {1001, 0}, 900, 0, {1006, 0}, 1000, 900},
      // The daemon seems to be ahead.
      {1000, {1001, 0}, 1000, {1001, 30}, 900, 0, {1001, 0}, 1000, 900},
      // Changes of up to 50 ms are nothing to tell.
      {1000, {1000, 950}, 1000, {1000, 950}, 900, 0, {1000, 950}, 1000, 900},
      {1000, {1000, 949}, 1000, {1000, 949}, 900, CLSSRET_24, {1000, 949}, 1000, 900},
      // The voting files are offline.
      {700, {1000, 700}, 700, {1000, 700}, kNone, 0, {1000, 700}, 700, 300},
      {1200, {1001, 200}, 1200, {1001, 200}, kNone, 0, {1001, 200}, 1200, 0},
      // A heartbeat that took longer than it is apart from the last one.
      {10, {1000, 10}, 0, {999, 970}, kNone, 0, {999, 970}, uint32_t(-30), 1000},
  };
  int number = 0;
  for (const Case& expected : cases) {
    SCOPED_TRACE(number++);
    clssgsheartbeat last{};
    begin_heartbeats(last, heartbeat({1000, 0}, kStart, 1000), {kStart, {1000, 0}});
    EXPECT_EQ(last.timeout, 1000u);
    const auto next = heartbeat(expected.daemon_time, kStart + expected.daemon_passed, expected.disk_timeout);
    const uint32_t code = clssgsHBProcess(last, next, {kStart + expected.passed, expected.local_time});
    EXPECT_EQ(code, expected.code);
    EXPECT_EQ(last.daemon_time.seconds, expected.time.seconds);
    EXPECT_EQ(last.daemon_time.milliseconds, expected.time.milliseconds);
    EXPECT_EQ(last.sent - kStart, expected.sent);
    EXPECT_EQ(last.disk_timeout, expected.left);
    EXPECT_EQ(last.timeout, std::max(expected.left, 600u));
    EXPECT_EQ(last.local_clock, kStart + expected.passed);
    EXPECT_EQ(last.daemon_clock, kStart + expected.daemon_passed);
    EXPECT_EQ(last.words[1], 12u);
  }
}

TEST(Heartbeat, TellsADaemonThatIsStuck) {
  ScriptedPeer daemon;  // its clock stands at 0
  clssgsheartbeat last{};
  last.limit = 5000;
  last.daemon_clock = uint32_t(-5000);
  EXPECT_EQ(clssgsHBStuck(nullptr, &last), 0u);
  --last.daemon_clock;
  EXPECT_EQ(clssgsHBStuck(nullptr, &last), 1u);
  EXPECT_EQ(clssgsHBStuck(nullptr, nullptr), 0u);
}

}  // namespace
}  // namespace qvx::css

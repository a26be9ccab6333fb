/*
 * Checks the arithmetic of slewing the clock, the refusal of bad arguments and the recognition of
 * a running time service. The plans are compared with the gain they would bring and are never
 * carried out.
 */
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cmath>
#include <ctime>

#include "osd/clock_slew.h"
#include "platform/time_service.h"
#include "qvx/sclsctss.h"
#include "support/child.h"

namespace qvx {
namespace {

// Nothing here touches the machine's clock.

TEST(ClockTest, SlewsByTheAmount) {
  for (const long usual : {10'000L, 10'003L, 9'995L}) {
    for (const int64_t amount :
         {1000L, -1000L, 1L, -1L, 899L, 131'071L, -1'000'000L, 214'000'000L, -214'000'000L}) {
      const Slew slew = plan_slew(amount, usual);
      EXPECT_TRUE(slew.tick >= 9000 && slew.tick <= 11'000) << slew.tick;  // what the kernel takes
      // The clock counts slew.tick where it would have counted the usual one.
      const double gained = double(slew.duration) * double(slew.tick - usual) / double(slew.tick);
      // For example, a tick of 11'000 instead of 10'000 gains 1'000'000 while the clock counts
      // 11'000'000. The plan may miss the amount by 1 at most.
      EXPECT_NEAR(double(amount), gained, 1) << usual;
    }
    EXPECT_EQ(0, plan_slew(0, usual).duration);
  }
}

TEST(ClockTest, ForgetsWhatAKilledCallLeft) {
  EXPECT_EQ(10'003, usual_tick(10'003));
  // Values this far from 10'000 are taken as the remains of a slew and not as the machine's usual
  // tick, while the 10'003 above is kept.
  for (const long tick : {9'100, 10'900}) EXPECT_EQ(10'000, usual_tick(tick));
}

TEST(ClockTest, LimitsFollowTheTick) {
  EXPECT_EQ(131'071u, slew_limit(15'625));
  EXPECT_EQ(200'000u, slew_limit(100'000));
}

TEST(ClockTest, RefusesWhatItCannotDo) {
  slosError error{};
  EXPECT_EQ(9, sclsctss_set_time_adj(nullptr, {}));
  // One second more than the 214 that are planned above. The next case has a value that cannot be
  // negated in 32 bits.
  EXPECT_EQ(1, sclsctss_set_time_adj(&error, {215, 0}));
  EXPECT_EQ(1, sclsctss_set_time_adj(&error, {INT32_MIN, INT32_MIN}));
  EXPECT_EQ(9, sclsctss_set_timeofday(&error, nullptr));
  EXPECT_STREQ("Parameter [intime] passed was NULL", error.other);
  EXPECT_EQ(9, sclsctss_get_timeofday(&error, nullptr));
  EXPECT_EQ(9, sclsctss_get_adj_limit(&error, nullptr));
  sclsctss_time now{};
  EXPECT_EQ(0, sclsctss_get_timeofday(&error, &now));
  EXPECT_NEAR(double(std::time(nullptr)), double(now.seconds), 2);
}

TEST(ClockTest, StrangersAreNoTimeService) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become others";
  // With a real service the answer would be 1 for everybody, and the second check below would
  // fail.
  if (time_service_runs()) GTEST_SKIP() << "there is one on this machine";
  // Only the process's name changes, and the answer comes back as the exit status. The name counts
  // when the process is root's but not when it is nobody's.
  const auto pretend = [] {
    ::prctl(PR_SET_NAME, "chronyd");
    return int(time_service_runs());
  };
  EXPECT_EQ(1, Child(pretend).wait());
  EXPECT_EQ(0, Child(pretend, "nobody").wait());
}

}  // namespace
}  // namespace qvx

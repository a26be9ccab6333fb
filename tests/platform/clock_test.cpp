/*
 * Checks the extremes of deadlines: the longest span must become never instead of overflowing, and
 * a past one must not give `poll` a negative timeout, which waits for ever.
 */
#include "platform/clock.h"

#include <gtest/gtest.h>

namespace qvx {
namespace {

TEST(Deadline, HugeLimitsAreNever) {
  EXPECT_EQ(Deadline::never().poll_timeout(), -1);
  EXPECT_TRUE(Deadline::after(std::chrono::milliseconds::max()).is_never());
  EXPECT_TRUE(Deadline::after(std::chrono::milliseconds(-5)).passed());
  EXPECT_EQ(Deadline::after(std::chrono::milliseconds(-5)).poll_timeout(), 0);
}

}  // namespace
}  // namespace qvx

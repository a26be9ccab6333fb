#include "platform/environment.h"

#include <gtest/gtest.h>

#include "platform/clock.h"

namespace qvx {
namespace {

TEST(Environment, EmptyAndOverlongValuesCountAsAbsent) {
  ASSERT_TRUE(set_env("QVX_TEST_VALUE", "12345"));
  EXPECT_EQ(env("QVX_TEST_VALUE", 5), "12345");
  EXPECT_EQ(env("QVX_TEST_VALUE", 4), std::nullopt);
  ASSERT_TRUE(set_env("QVX_TEST_VALUE", ""));
  EXPECT_EQ(env("QVX_TEST_VALUE"), std::nullopt);
  unset_env("QVX_TEST_VALUE");
  EXPECT_EQ(env("QVX_TEST_VALUE"), std::nullopt);
}

TEST(Deadline, HugeLimitsAreNever) {
  EXPECT_EQ(Deadline::never().poll_timeout(), -1);
  EXPECT_TRUE(Deadline::after(std::chrono::milliseconds::max()).is_never());
  EXPECT_TRUE(Deadline::after(std::chrono::milliseconds(-5)).passed());
  EXPECT_EQ(Deadline::after(std::chrono::milliseconds(-5)).poll_timeout(), 0);
}

}  // namespace
}  // namespace qvx

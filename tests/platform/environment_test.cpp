#include "platform/environment.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace qvx

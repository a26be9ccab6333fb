#include "platform/environment.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "support/child.h"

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

TEST(Environment, ForkedProcessesCanUseItWhateverOtherThreadsDid) {
  std::atomic<bool> is_over = false;
  std::thread reader([&] {
    while (!is_over) whole_env();
  });
  int hung = 0;
  for (int i = 0; i < 20; ++i) {
    Child child([] {
      ::alarm(10);
      return env("PATH") ? 0 : 1;
    });
    hung += child.wait() != 0;
  }
  is_over = true;
  reader.join();
  EXPECT_EQ(hung, 0);
}

}  // namespace
}  // namespace qvx

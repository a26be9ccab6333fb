/*
 * Checks formatting, copying into fixed buffers and strict reading of numbers, mostly at their
 * limits.
 */
#include "platform/text.h"

#include <gtest/gtest.h>

namespace qvx {
namespace {

TEST(Text, FormatsTextsOfAnyLength) {
  EXPECT_EQ(format("%s-%d", "a", 7), "a-7");
  const std::string longer(1000, 'x');
  EXPECT_EQ(format("[%s]", longer.c_str()), "[" + longer + "]");
}

TEST(Text, PutCutsAndTerminates) {
  char out[4] = {'#', '#', '#', '#'};
  EXPECT_TRUE(put(out, 4, "abc"));
  EXPECT_STREQ(out, "abc");
  // The size counts the terminator, so 3 leaves room for two characters.
  EXPECT_FALSE(put(out, 3, "xyz"));
  EXPECT_STREQ(out, "xy");
  EXPECT_FALSE(put(out, 0, ""));
  EXPECT_STREQ(out, "xy");
}

TEST(Text, NumbersMakeUpTheWholeText) {
  EXPECT_EQ(to_number<int>("-12"), -12);
  EXPECT_EQ(to_number<uint32_t>("ff", 16), 255u);
  // The last one is 2 to the power of 32, one too many.
  for (const char* bad : {"", " 1", "1 ", "1x", "-1", "4294967296"}) {
    EXPECT_EQ(to_number<uint32_t>(bad), std::nullopt) << bad;
  }
}

}  // namespace
}  // namespace qvx

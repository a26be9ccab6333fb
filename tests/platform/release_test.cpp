#include "platform/release.h"

#include <gtest/gtest.h>

namespace qvx {
namespace {

TEST(Release, has_a_number_and_a_text) {
  const struct {
    uint32_t number;
    const char* text;
  } rows[] = {{kRelease, QVX_RELEASE},
              {0x0A100200, "10.1.0.2.0"},
              {0xFFFFFFFF, "255.15.255.15.255"},
              {0x01234567, "1.2.52.5.103"}};
  for (const auto& [number, text] : rows) {
    EXPECT_EQ(release_text(number), text);
    EXPECT_EQ(to_release(text), number) << text;
  }
  for (const char* const text : {"", "11.2", "11.2.0.0", "11.2.0.0.", "11.2.0.0.0.0", "11.16.0.0.0",
                                 "256.0.0.0.0", "a.2.0.0.0", "11.2.0.0.0 ", "11.-2.0.0.0"}) {
    EXPECT_FALSE(to_release(text)) << text;
  }
}

}  // namespace
}  // namespace qvx

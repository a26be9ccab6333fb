/*
 * Writes numbers, padded texts and raw bytes with WireWriter, reads them back in the same order
 * with WireReader, and checks that reading too much throws.
 */
#include "platform/wire.h"

#include <gtest/gtest.h>

namespace qvx {
namespace {

TEST(Wire, ReadsBackWhatWasWritten) {
  WireWriter writer;
  writer.number<uint32_t>(0).number<uint16_t>(0x1234).text_field("ab", 4).bytes("xyz");
  writer.patch<uint32_t>(0, 0xfa3b8654);
  // The length is given because of the zeros: 4 + 2 + 4 + 3 = 13. The literal is split because "a"
  // and "b" would otherwise continue the hexadecimal escape.
  EXPECT_EQ(writer.bytes(), std::string_view("\x54\x86\x3b\xfa\x34\x12"
                                             "ab\0\0xyz",
                                             13));

  WireReader reader(writer.bytes());
  EXPECT_EQ(reader.number<uint32_t>(), 0xfa3b8654);
  EXPECT_EQ(reader.number<uint16_t>(), 0x1234);
  EXPECT_EQ(reader.text_field(4), "ab");
  EXPECT_EQ(reader.bytes(3), "xyz");
  EXPECT_TRUE(reader.at_end());
}

TEST(Wire, NeverReadsBeyondTheEnd) {
  WireReader reader(std::string_view("abc"));
  EXPECT_THROW(reader.number<uint32_t>(), WireError);
  // Adding this length to a position would wrap around. After both failures all three bytes are
  // still left.
  EXPECT_THROW(reader.bytes(UINT64_MAX), WireError);
  EXPECT_EQ(reader.left(), 3u);
}

}  // namespace
}  // namespace qvx

// What stands in a new voting file, byte by byte.

#include "css/configuration/voting_file.h"

#include <gtest/gtest.h>

#include "css/configuration/configuration.h"
#include "platform/environment.h"
#include "platform/wire.h"
#include "qvx/clsscfg.h"

namespace qvx::css {
namespace {

using Filled = VotingFile::Filled;

// The purpose under which `block` expects Filled::yes by default. Purposes 3 and 6 leave some
// blocks out.
constexpr uint32_t kCreate = 2;

struct VotingFileTest : testing::Test {
  VotingFileTest() {
    // Sixteen different bytes, so a shifted or swapped one would show.
    file_.id = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    // The length of 8 includes the closing zero, which is part of the id in the block.
    file_.cluster_id = std::string("cluster", 8);
  }

  /// The block without the zeros at its end, in hexadecimal digits and words of four bytes.
  std::string block(uint32_t number, uint32_t purpose = kCreate, Filled expected = Filled::yes) const {
    // Starts with letters, so bytes that fill() leaves alone show up in the text.
    std::string bytes(512, 'x');
    EXPECT_EQ(file_.fill(bytes, number, purpose), expected) << number;
    // Rounds up to whole words: if the last byte that isn't zero is number 8, (8 + 4) / 4 * 4 = 12
    // bytes stay. For a block of zeros npos + 4 wraps to 3, which gives 0 and so an empty text.
    bytes.resize((bytes.find_last_not_of('\0') + 4) / 4 * 4);
    std::string text;
    for (size_t i = 0; i < bytes.size(); ++i) {
      char digits[4];
      // A space, two digits and the closing zero just fit into the four characters. The cast keeps
      // bytes from 0x80 on from being printed as negative numbers with more digits.
      std::snprintf(digits, sizeof digits, "%s%02x", i && i % 4 == 0 ? " " : "", uint8_t(bytes[i]));
      text += digits;
    }
    return text;
  }

  VotingFile file_;
};

TEST_F(VotingFileTest, is_empty_but_for_the_blocks_of_the_directory) {
  for (const uint32_t number : {0u, 1u, 2u, 7u, 9u, 11u, 12u, 13u, 14u, 15u, 1552u, 41023u}) {
    EXPECT_EQ(block(number), "") << number;
    EXPECT_EQ(block(number, 3), "") << number;
  }
  // Blocks run from 0 to 41023. The first one beyond is still filled with zeros, but reported.
  EXPECT_EQ(block(41024, kCreate, Filled::beyond_the_end), "");
}

TEST_F(VotingFileTest, begins_with_what_the_daemons_look_for) {
  // Numbers are little-endian. 18001000 means 16 bytes at 24, the id, and 28000800 means 8 bytes
  // at 40, the cluster's id right behind it.
  EXPECT_EQ(block(3),
            "73734c63 6f666e49 01040000 18000000 18001000 28000800 00010203 04050607 08090a0b 0c0d0e0f "
            "636c7573 74657200");
  // The directory agrees with the blocks tested here: 40a00000 is 41024, the number of blocks.
  // 10000000 is 16, 10020000 is 528 and 10040002 is 1040 with 512 blocks. The last four numbers
  // are 6, 8, 10 and 3.
  EXPECT_EQ(block(4),
            "73734c63 6b636f54 01040000 00020000 00000000 00000000 40a00000 00020000 00000000 10000000 "
            "05000000 10000000 00020000 10020000 00020000 10040002 06000800 0a000300");
  EXPECT_EQ(block(5), "73536c63 72457030 02000000");
  EXPECT_EQ(block(10), "73734c63 6f626d4c 01040000 00000000 18000000");
  EXPECT_EQ(block(16), "66534c43 00000000 01040000");
  // Blocks 16 to 527 are 512 in number, and the last is like the first.
  EXPECT_EQ(block(527), block(16));
}

// The word 28230000, 9000, is a third of the miss count less the reboot time, in thousandths: (30
// - 3) * 1000 / 3.
TEST_F(VotingFileTest, has_default_settings_without_a_configuration) {
  const std::string settings =
      "73734c63 6e696356 01040000 01000000 50000000 00000000 00000000 00000000 00000000 00010000 30000000 "
      "10003000 e8030000 1e000000 c8000000 03000000 00000000 28230000 00000000 0000200b";
  EXPECT_EQ(block(6), settings);
  // The settings stand in two blocks, which must agree.
  EXPECT_EQ(block(8), settings);
}

TEST_F(VotingFileTest, takes_settings_from_the_environment) {
  for (const char* const name : {"CSS_MISS_COUNT", "CSS_DISK_TIMEOUT", "CSS_REBOOT_TIME", "CSS_DIAGWAIT"})
    set_env(name, "10");
  // A word and its space take nine characters, so 108 skips twelve words and the settings begin.
  // With miss count and reboot time both 10 their difference is 0, and e8030000 shows the least
  // value used instead, 1000.
  EXPECT_EQ(block(6).substr(108), "c8000000 0a000000 0a000000 0a000000 0a000000 e8030000 00000000 0000200b");
  set_env("CSS_HEART_BEAT", "11");
  // A value that isn't a number counts as 0, as the fifth word below shows.
  set_env("CSS_DIAGWAIT", "none");
  EXPECT_EQ(block(6).substr(108), "0b000000 0a000000 0a000000 0a000000 00000000 e8030000 00000000 0000200b");
}

TEST_F(VotingFileTest, holds_the_configuration_that_it_is_made_with) {
  ConfigBlock configuration;
  configuration.heartbeat = 1;
  configuration.misscount = 60;
  configuration.disk_timeout = 2;
  configuration.reboot_latency = 4;
  configuration.diagnostic_wait = 5;
  configuration.profile_sequence = 6;
  configuration.active_version = 7;
  ASSERT_TRUE(configuration.add("0123456789abcdef"));
  ASSERT_TRUE(configuration.add("fedcba9876543210"));
  file_.configuration = configuration;
  // 70000000 is 112: the 80 bytes of a block without files and 16 for each of the two ids.
  // ea480000 is 18666, from (60 - 4) * 1000 / 3, rounded down. The profile sequence, 6, isn't
  // among the words.
  EXPECT_EQ(block(8),
            "73734c63 6e696356 01040000 01000000 70000000 00000000 00000000 00000000 00000000 00010000 "
            "30000200 10003000 01000000 3c000000 02000000 04000000 05000000 ea480000 00000000 07000000 "
            "30313233 34353637 38396162 63646566 66656463 62613938 37363534 33323130");
}

/// The registry's backup of leases, written by hand.
std::string leases(std::initializer_list<std::pair<uint32_t, std::string>> nodes) {
  WireWriter writer;
  // The header is 2 + 6 + 4 + 4 = 16 bytes long, and the 16 in it points to the first record. Each
  // record takes 256 bytes: four numbers, then the name, filled up to 240.
  writer.number<uint16_t>(nodes.size()).zeros(6).number<uint32_t>(16).zeros(4);
  for (const auto& [node, name] : nodes) {
    writer.number<uint32_t>(16).number<uint32_t>(name.size()).number<uint32_t>(node).number<uint32_t>(1);
    writer.bytes(name).zeros(240 - name.size());
  }
  return writer.take();
}

TEST_F(VotingFileTest, keeps_the_leases_of_more_nodes_than_two) {
  file_.leases = read_leases(leases({{0, "one"}, {1, "two"}, {2, "three"}}));
  // 38000300 is a name of 3 bytes at 56. The three empty texts after it all stand at 59, where it
  // ends.
  EXPECT_EQ(block(1040),
            "73734c63 7361654c 01040000 00000000 38000300 3b000000 3b000000 3b000000 01000000 00000000 "
            "01003800 00000000 00000000 00000000 6f6e6500");
  EXPECT_EQ(block(1042),
            "73734c63 7361654c 01040000 02000000 38000500 3d000000 3d000000 3d000000 01000000 00000000 "
            "01003800 00000000 00000000 00000000 74687265 65000000");
  // The last of the 512 blocks for nodes, number 511 or ff010000. Without a lease its lengths and
  // its mark are zero.
  EXPECT_EQ(block(1551),
            "73734c63 7361654c 01040000 ff010000 38000000 38000000 38000000 38000000 01000000 00000000 "
            "00003800");
}

TEST_F(VotingFileTest, prefers_names_to_leases) {
  file_.leases = read_leases(leases({{0, "one"}, {1, "two"}}));
  file_.nodes = {NodeNames{"a", "bc"}, std::nullopt};
  // Names are stored with their zeros: "a" at 56, "bc" at 58, and the empty ones at 61.
  EXPECT_EQ(block(1040),
            "73734c63 7361654c 01040000 00000000 38000100 3a000200 3d000000 3d000000 01000000 00000000 "
            "01003800 00000000 00000000 00000000 61006263");
  // Node 1 has no names, so its lease still supplies one. Character 126 is where word 14 begins,
  // byte 56.
  EXPECT_EQ(block(1041).substr(126), "74776f00");
}

TEST(VotingFileLeases, are_refused_when_they_promise_too_much) {
  const std::string whole = leases({{0, "one"}, {1, "two"}});
  EXPECT_EQ(read_leases(whole).size(), 2u);
  // The whole is 16 + 2 * 256 = 528 bytes. Three records or a start at 300 would go beyond it, as
  // would a name of 600 bytes. The two huge offsets would wrap round in 32 bits: 0xFFFFFFF0 + 512
  // is 496, which looks as if it fitted.
  for (const auto& [position, value] : std::initializer_list<std::pair<size_t, uint32_t>>{
           {0, 3}, {8, 300}, {8, 0xFFFFFFF0}, {16, 0xFFFFFFFF}, {20, 600}}) {
    WireWriter writer;
    writer.bytes(whole).patch<uint32_t>(position, value);
    EXPECT_THROW(read_leases(writer.bytes()), WireError) << position << " " << value;
  }
  EXPECT_THROW(read_leases("abc"), WireError);
}

TEST_F(VotingFileTest, marks_each_node_as_killed_by_nobody) {
  // The first 44 characters are five words, the last of which is the node's number: 0 here and 1
  // in the next block.
  EXPECT_EQ(block(528).substr(0, 44), "53736c63 4c6c696b ffffffff 00000000 00000000");
  EXPECT_EQ(block(529).substr(36, 8), "01000000");
}

TEST_F(VotingFileTest, says_which_blocks_are_no_part_of_a_purpose) {
  const auto no = Filled::no_part_of_it;
  // Blocks outside the purpose are filled all the same. Only the result tells the caller to leave
  // them out.
  for (const uint32_t number : {3u, 4u, 5u, 6u, 8u, 10u, 16u, 1040u}) EXPECT_NE(block(number, 3, no), "");
  EXPECT_EQ(block(528, 3).substr(54), "08000000");
  for (const uint32_t number : {16u, 528u}) EXPECT_NE(block(number, 6, no), "");
  EXPECT_EQ(block(5, 6, no), "");
  EXPECT_NE(block(1040, 6), "");
  // Indexed by purpose. The loop skips 0 and 3, whose entries only keep the places.
  const char* const operations[] = {"00", "01", "02", "", "03", "04"};
  for (const uint32_t purpose : {1u, 2u, 4u, 5u}) {
    EXPECT_EQ(block(5, purpose).substr(18, 2), operations[purpose]) << purpose;
  }
}

TEST(VotingFileFormat, is_a_dialogue) {
  const uint16_t id_size = 8;
  const char* const names[] = {"node1", nullptr};
  const char* const private_names[] = {"node1-priv", "node2-priv"};
  clsscfgfmt* format = nullptr;
  // Without an id the call makes one. The cluster's id is taken by its size of 8, so what follows
  // the zero is ignored, and the three bytes "bad" don't keep the call from succeeding.
  ASSERT_EQ(clsscfgVFFormatBegin(&format, 512, nullptr, nullptr, "bad", 3, names, private_names, 2,
                                 "cluster\0 and more", &id_size, 0),
            0u);
  uint32_t blocks = 0, ratio = 0;
  EXPECT_EQ(clsscfgVFFormatSize(format, &blocks, &ratio), 0u);
  EXPECT_EQ(blocks, 41024u);
  EXPECT_EQ(ratio, 1u);

  const char* id = nullptr;
  EXPECT_EQ(clsscfgVFFormatVDIN(format, &id), 0u);
  // Bytes 6 and 8 of a made id are fixed. Byte 7 between them is not, so it's masked.
  EXPECT_EQ(std::string(id).substr(12, 6).replace(2, 2, ".."), "4F..BF");
  EXPECT_EQ(std::strlen(id), 32u);

  std::string block(512, 'x');
  EXPECT_EQ(clsscfgVFFormatBlock(format, block.data(), 3, 2), 0u);
  EXPECT_EQ(id_text(block.substr(24, 16)), id);
  EXPECT_EQ(block.substr(40, 10), std::string("cluster\0\0\0", 10));
  EXPECT_EQ(clsscfgVFFormatBlock(format, block.data(), 1040, 2), 0u);
  // The public name comes first, then the private one, each with its zero: 6 + 11 = 17 bytes.
  EXPECT_EQ(block.substr(56, 17), std::string("node1\0node1-priv\0", 17));
  // 5 stands for a block that is no part of the purpose, and 2 below for one beyond the end.
  EXPECT_EQ(clsscfgVFFormatBlock(format, block.data(), 3, 3), 5u);
  EXPECT_EQ(clsscfgVFFormatBlock(format, block.data(), 41024, 2), 2u);

  EXPECT_EQ(clsscfgVFFormatEnd(format), 0u);
  EXPECT_EQ(clsscfgVFFormatBlock(format, block.data(), 3, 2), 1u);
  EXPECT_EQ(clsscfgVFFormatEnd(format), 1u);
}

TEST(VotingFileFormat, begins_only_when_all_of_it_fits) {
  ConfigBlock block;
  block.add("0123456789abcdef");
  ConfigBlock bad_block = block;
  // One more than the 31 files that a block can hold.
  bad_block.file_count = 32;
  const auto configuration = reinterpret_cast<const clssscfg*>(&block);
  const auto damaged = reinterpret_cast<const clssscfg*>(&bad_block);
  const uint8_t id[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  const std::string long_name(30'000, 'n');
  const std::string longer_name(33'000, 'n');
  const char* const name = long_name.c_str();
  // The largest block decides. Settings take 80 bytes and 16 more with one file, hence 96. Two
  // names of 30,000 take 56 + 2 * 30,001 = 60,058. Two of 33,000 would end at 66,058, beyond what
  // a 16-bit offset can say, so no block size helps.
  const struct {
    const clssscfg* configuration;
    const char* name;
    uint32_t block_size, result;
  } rows[] = {
      {nullptr, nullptr, 0, 1},
      {nullptr, nullptr, 79, 1},
      {nullptr, nullptr, 80, 0},
      {configuration, nullptr, 95, 1},
      {configuration, nullptr, 96, 0},
      {damaged, nullptr, 1024, 1},
      {nullptr, name, 60'057, 1},
      {nullptr, name, 60'058, 0},
      {nullptr, longer_name.c_str(), 1'000'000, 1},
  };
  for (const auto& row : rows) {
    const uint16_t size = 1;
    clsscfgfmt* format = nullptr;
    EXPECT_EQ(clsscfgVFFormatBegin(&format, row.block_size, row.configuration, id, nullptr, 0, &row.name,
                                   &row.name, 1, "", &size, 0),
              row.result)
        << row.block_size;
    EXPECT_EQ(format == nullptr, row.result == 1);
    // The expected text is set beforehand, so the comparison below only matters for the row that
    // asks for the id. That id is the one passed in, not that of the configuration's file.
    const char* text = "000102030405060708090A0B0C0D0E0F";
    if (row.configuration && format) {
      EXPECT_EQ(clsscfgVFFormatVDIN(format, &text), 0u);
    }
    EXPECT_STREQ(text, "000102030405060708090A0B0C0D0E0F");
    clsscfgVFFormatEnd(format);
  }
}

}  // namespace
}  // namespace qvx::css

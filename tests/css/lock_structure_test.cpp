// The structure in which clients keep the configuration lock, without any client.

#include "css/core/lock_structure.h"

#include <gtest/gtest.h>

#include "platform/release.h"
#include "platform/wire.h"

namespace qvx::css {
namespace {

constexpr Hold X = Hold::exclusive, S = Hold::shared, x = Hold::awaits_exclusive, s = Hold::awaits_shared,
               none = Hold::none;

GroupState group(std::initializer_list<uint32_t> members, uint32_t incarnation = 5) {
  GroupState group{.id = 7, .instantiation = 2, .incarnation = incarnation, .members = {}};
  for (const uint32_t member : members) group.members.bits[member / 8] |= uint8_t(1 << member % 8);
  return group;
}

LockStructure structure(std::initializer_list<Hold> entries) {
  LockStructure structure(group({}));
  std::copy(entries.begin(), entries.end(), structure.entries);
  return structure;
}

/// "state holders/waiters: entries" of the first members.
std::string text(const LockStructure& structure) {
  std::string text = std::to_string(int(structure.state)) + " " + std::to_string(structure.holders) + "/" +
                     std::to_string(structure.waiters) + ":";
  for (int i = 0; i < 4; ++i) text += " " + std::to_string(int(structure.entries[i]));
  return text;
}

TEST(LockStructureTest, has_the_layout_that_all_clients_share) {
  ConfigBlock block;
  block.misscount = 0x01020304;
  LockStructure lock(group({0}));
  EXPECT_TRUE(lock.request(511, Hold::exclusive, false));
  lock.begin_push(block, 0x11223344);

  WireWriter expected;
  expected.number<uint16_t>(1).number<uint16_t>(1088).number<uint16_t>(24).zeros(2);
  expected.number<uint32_t>(kRelease).number<uint32_t>(7).number<uint32_t>(2).number<uint32_t>(5);
  expected.number<uint16_t>(28).number<uint16_t>(548);
  expected.number<uint16_t>(512).number<uint16_t>(1).number<uint16_t>(0).number<uint8_t>(10);
  expected.zeros(511).number<uint8_t>(10).zeros(1);
  expected.number<uint16_t>(36).number<uint16_t>(0).number<uint16_t>(16).zeros(6);
  expected.number<uint32_t>(0x01020304).zeros(532 - 16);
  expected.number<uint32_t>(0x11223344).number<uint8_t>(1).zeros(3);
  EXPECT_TRUE(lock.bytes() == expected.bytes());
  EXPECT_TRUE(read_lock_structure(expected.bytes()).bytes() == expected.bytes());
}

TEST(LockStructureTest, gives_the_lock_to_who_can_have_it) {
  const struct {
    std::initializer_list<Hold> before;
    Hold wanted;
    bool may_wait, gets_it;
    const char* after;
  } rows[] = {
      {{none, none}, S, false, true, "11 1/0: 11 0 0 0"},
      {{none, S}, S, false, true, "11 2/0: 11 11 0 0"},
      {{none, X}, S, false, false, "10 1/0: 0 10 0 0"},
      {{none, X}, S, true, false, "10 1/1: 3 10 0 0"},
      {{s, none, x}, S, true, true, "11 1/1: 11 0 2 0"},
      {{none, none, s}, X, true, true, "10 1/1: 10 0 3 0"},
      {{none, S}, X, true, false, "11 1/1: 2 11 0 0"},
      {{none, S}, X, false, false, "11 1/0: 0 11 0 0"},
      {{x, X}, X, true, false, "10 1/1: 2 10 0 0"},
      {{x, none}, X, true, true, "10 1/0: 10 0 0 0"},
  };
  for (const auto& row : rows) {
    LockStructure lock = structure(row.before);
    lock.count();
    EXPECT_EQ(lock.request(0, row.wanted, row.may_wait), row.gets_it) << row.after;
    EXPECT_EQ(text(lock), row.after);
  }
}

TEST(LockStructureTest, is_released_only_by_holders) {
  const struct {
    std::initializer_list<Hold> before;
    const char* after;
  } rows[] = {{{none, none}, "0 0/0: 0 0 0 0"},
              {{none, S}, "11 1/0: 0 11 0 0"},
              {{S, S}, "11 1/0: 0 11 0 0"},
              {{X, x}, "0 0/1: 0 2 0 0"},
              {{x, X}, "10 1/1: 2 10 0 0"}};
  for (const auto& row : rows) {
    LockStructure lock = structure(row.before);
    lock.count();
    lock.release_from(0);
    EXPECT_EQ(text(lock), row.after);
  }
}

TEST(LockStructureTest, forgets_who_has_left) {
  const struct {
    std::initializer_list<Hold> before;
    std::initializer_list<uint32_t> members;
    Hold contradiction;
    const char* after;
  } rows[] = {
      {{X, x, s}, {1, 2}, none, "0 0/2: 0 2 3 0"}, {{S, S, x}, {0, 2}, none, "11 1/1: 11 0 2 0"},
      {{S, x}, {}, none, "0 0/0: 0 0 0 0"},        {{X, S}, {1}, none, "11 1/0: 0 11 0 0"},
      {{X, S}, {0, 1}, S, "10 1/0: 10 11 0 0"},    {{S, X}, {0, 1}, X, "11 1/0: 11 10 0 0"},
      {{X, X}, {0, 1}, X, "10 1/0: 10 10 0 0"},
  };
  for (const auto& row : rows) {
    LockStructure lock = structure(row.before);
    EXPECT_EQ(lock.drop_absent(group(row.members, 6)).value_or(none), row.contradiction);
    EXPECT_EQ(text(lock), row.after);
    EXPECT_EQ(lock.incarnation, 6u);
  }
}

TEST(LockStructureTest, is_refused_when_it_does_not_fit) {
  LockStructure lock = structure({X});
  lock.begin_push({}, 0);
  const std::string sound(lock.bytes());
  EXPECT_NO_THROW(read_lock_structure(sound));
  EXPECT_THROW(read_lock_structure(sound.substr(1)), WireError);
  // Size, offset of the table, of the push, number of entries; the push's header and its number of files.
  for (const size_t position : {2, 24, 26, 28, 548, 550}) {
    std::string bad = sound;
    bad[position + 1] = '\x7f';
    EXPECT_THROW(read_lock_structure(bad), WireError) << position;
    bad[0] = 2;
    EXPECT_EQ(read_lock_structure(bad).version, 2) << position;
  }
}

TEST(ConfigBlockTest, never_grows_beyond_its_size) {
  ConfigBlock block;
  for (int i = 0; i < 31; ++i) EXPECT_TRUE(block.add("0123456789abcdef"));
  EXPECT_FALSE(block.add("0123456789abcdef"));
  EXPECT_EQ(block.size(), 532u);
  EXPECT_EQ(block.entry(30), "0123456789abcdef");
}

}  // namespace
}  // namespace qvx::css

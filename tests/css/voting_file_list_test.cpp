/*
 * Changes lists of voting files with change_files and compares what is left, and in which order.
 * Each file is one letter, repeated to an id of 16 bytes; `after` builds a block from such
 * letters, passes the change as texts and returns the letters of the new block. A refused change
 * comes back as its failure code instead, so one string comparison covers both outcomes.
 */
#include "css/configuration/voting_file_list.h"

#include <gtest/gtest.h>

#include "css/daemon/failure.h"

namespace qvx::css {
namespace {

/// The id that consists of one letter.
std::string id(char letter) { return std::string(16, letter); }
std::string text(char letter) { return id_text(id(letter)); }

/// The letters of the files after a change, or the code of the failure.
std::string after(const std::string& files, const std::string& removed, const std::string& added,
                  FileChange change = {}) {
  ConfigBlock block;
  block.misscount = 30;
  for (const char letter : files) EXPECT_TRUE(block.add(id(letter)));
  std::vector<std::string> texts;
  for (const char letter : removed + added) texts.push_back(text(letter));
  std::vector<const char*> pointers;
  // Pointers are taken only when all texts are in place, since a growing vector moves its strings.
  for (const std::string& text : texts) pointers.push_back(text.c_str());
  change.removed = std::span(pointers).first(removed.size());
  change.added = std::span(pointers).last(added.size());
  try {
    const ConfigBlock changed = change_files(block, change);
    // A change of files must carry the other settings over.
    EXPECT_EQ(changed.misscount, 30u);
    std::string letters;
    for (size_t i = 0; i < changed.file_count; ++i) letters += changed.entry(i)[0];
    return letters;
  } catch (const Failure& failure) {
    return std::to_string(failure.code);
  }
}

TEST(VotingFileList, ChangesOnlyAsAWhole) {
  // What stays keeps its order and new files go to the end: "abc" without b is "ac", then come d
  // and e.
  EXPECT_EQ(after("abc", "b", "de"), "acde");
  EXPECT_EQ(after("abc", "ca", ""), "b");
  EXPECT_EQ(after("abc", "", "d"), "abcd");
  EXPECT_EQ(after("abc", "", "d", {.purges = true}), "d");
  EXPECT_EQ(after("abc", "bd", ""), "16");
  EXPECT_EQ(after("abc", "bb", ""), "16");
  EXPECT_EQ(after("a", "a", ""), "16");
  EXPECT_EQ(after("a", "a", "", {.may_remove_all = true}), "");
  // The list may not become empty, but what counts is the result after the additions.
  EXPECT_EQ(after("a", "a", "b"), "b");
  EXPECT_EQ(after("ab", "", "b"), "16");
  EXPECT_EQ(after("a", "", "bb"), "16");
  // Removal comes first, so a is no duplicate when it's added, and it moves to the end.
  EXPECT_EQ(after("ab", "a", "a"), "ba");
  EXPECT_EQ(after("ab", "", "b", {.purges = true}), "b");
}

TEST(VotingFileList, HoldsNoMoreThanFits) {
  const std::string letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdef";
  // 31 files fit, and the 32nd makes the whole change fail.
  EXPECT_EQ(after("", "", letters.substr(0, 31)), letters.substr(0, 31));
  EXPECT_EQ(after("", "", letters), "16");
}

TEST(VotingFileList, TakesOnlyWholeIds) {
  ConfigBlock block;
  block.add(id('a'));
  // Two digits short, two too many, one that isn't hexadecimal, a character in front, and nothing
  // at all.
  for (const std::string& wrong : {text('b').substr(2), text('b') + "00", text('b').replace(3, 1, "x"),
                                   "/" + text('b'), std::string()}) {
    const char* const pointer = wrong.c_str();
    EXPECT_THROW(change_files(block, {.removed = {}, .added = {&pointer, 1}}), Failure) << wrong;
  }
}

}  // namespace
}  // namespace qvx::css

/*
 * Turns operating-system errors into text in two forms, a compact diagnosis and numbered messages
 * for users. Each test fills an error with fail() or leaves it empty, and the two helpers call the
 * formatter, check its status and return the text. The statuses seen are 0 for a complete text, 1
 * for an error that holds none, and 3 for a buffer that is too small.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <string>

#include "osd/error.h"
#include "qvx/clsu_slos.h"

namespace qvx {
namespace {

// The size goes in as the room and comes back as the length without the terminator, which must
// stand right behind the text.
std::string diagnostic(const slosError& error, int result, size_t room = 1000) {
  std::string text(room, '#');
  size_t size = room;
  EXPECT_EQ(clsuSlosFormatDiag(&error, text.data(), &size), result);
  EXPECT_EQ(text[size], '\0');
  return text.substr(0, size);
}

std::string for_user(const slosError& error, int result) {
  std::string text(1000, '#');
  size_t size = text.size();
  EXPECT_EQ(clsuSlosFormatUser(&error, nullptr, nullptr, nullptr, text.data(), &size), result);
  return text.substr(0, size);
}

TEST(OsErrorText, DescribesACallThatFailed) {
  slosError error;
  // The location has 13 characters and 12 are kept, so "estblshcont12" loses its 2. The break in
  // the additional text gives two lines, each with a message number of its own.
  EXPECT_EQ(fail(&error, kSystemCall, ENOENT, "CreateThread", "estblshcont12", "a\n%s", "b"), 1);
  EXPECT_EQ(diagnostic(error, 0), "SLOS: cat=-2, opn=CreateThread, dep=2, loc=estblshcont1\na\nb\n");
  EXPECT_EQ(for_user(error, 0),
            "CLSU-00100: Operating-system call \"CreateThread\" failed with error 2\n"
            "CLSU-00101: Error message of the operating system: No such file or directory\n"
            "CLSU-00103: Error location: estblshcont1\n"
            "CLSU-00104: Additional information: a\n"
            "CLSU-00104: Additional information: b\n");
}

TEST(OsErrorText, MisuseHasNeitherCallNorNumber) {
  slosError error;
  // The name "badarg" is passed but not shown as a call, and the number 0 is shown as (none).
  fail(&error, kMisuse, 0, "badarg", "scrgetval3");
  EXPECT_EQ(diagnostic(error, 0), "SLOS: cat=-1, opn=(none), dep=(none), loc=scrgetval3\n");
  EXPECT_EQ(for_user(error, 0).substr(0, 12), "CLSU-00105: ");
}

TEST(OsErrorText, NoErrorIsSaidSo) {
  EXPECT_EQ(diagnostic({}, 1), "[clsuSlosFormatDiag called with non-error slos.]\n");
  EXPECT_EQ(for_user({}, 1).substr(0, 12), "CLSU-00106: ");
}

TEST(OsErrorText, SmallBuffersGetNothingAndOthersWholeLines) {
  slosError error;
  fail(&error, kSystemCall, 5, "read", "x", "%s", std::string(160, 'x').c_str());
  EXPECT_EQ(error.other, std::string(160, 'x'));
  // Below 80 bytes nothing is written. With 80 the first line takes 37 characters, and the 160 are
  // cut to 41 so that a line break still ends the text at 79.
  EXPECT_EQ(diagnostic(error, 3, 79), "");
  const std::string cut = diagnostic(error, 3, 80);
  EXPECT_EQ(cut.size(), 79u);
  EXPECT_EQ(cut.back(), '\n');
}

}  // namespace
}  // namespace qvx

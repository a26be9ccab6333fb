#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "osd/error.h"
#include "qvx/clsem_gen.h"
#include "qvx/clsk.h"

namespace qvx {
namespace {

using Lines = std::vector<std::string>;

void keep_line(void* lines, char* line) { static_cast<Lines*>(lines)->emplace_back(line); }

class ErrorMessages : public testing::Test {
 protected:
  ErrorMessages() {
    clskInit(0, nullptr, nullptr);
    clsem_init(&catalogue_, nullptr, 0, 0, nullptr, nullptr);
    stack_ = clskErrCreate();
  }
  ~ErrorMessages() override {
    clskErrDelete(stack_);
    clsem_term(catalogue_);
    clskTerm();
  }

  /// Tells the error stack line by line, or into the buffer.
  uint32_t tell(size_t size, bool by_line) {
    lines_.clear();
    buffer_.assign(size, '#');
    return clsem_nlsCLSKErrGen(catalogue_, nullptr, ">", 0, nullptr, nullptr, nullptr, buffer_.data(), size,
                               nullptr, by_line ? keep_line : nullptr, &lines_, stack_);
  }

  clsemcx* catalogue_ = nullptr;
  clskErr* stack_ = nullptr;
  std::string buffer_;
  Lines lines_;
};

TEST_F(ErrorMessages, ShowEachRecordWithItsArguments) {
  const std::string long_text(500, 'x');
  clskErrRecordCode(stack_, "VOREL", "VOREL", "", "", 2008, 1, CLSK_SB8, int64_t(5));
  clskErrRecord(stack_, "RUVO:CLSU:ERR:BADVAL", nullptr, "module", nullptr, "too large");
  clskErrRecordCode(stack_, "ruvo", "TEST", "", "", 7, 2, CLSK_ZSTR, long_text.c_str(), CLSK_ZSTR, "last");
  const Lines expected = {
      ">Error stack with 3 entries, the newest first:",
      "> [3] No msg for ruvo:TEST-7 [ruvo:TEST:7][" + long_text.substr(0, 313) + "][last]",
      "> [2] RUVO:CLSU:ERR:BADVAL [msg=too large][mod=module]",
      "> [1] There is no command of type 5 [VOREL:VOREL:2008]",
      ">End of the error stack",
  };
  EXPECT_EQ(0u, tell(500, true));
  EXPECT_EQ(expected, lines_);
  std::string whole;
  for (const std::string& line : expected) whole += (whole.empty() ? "" : "\n") + line;
  EXPECT_EQ(0u, tell(2000, false));
  EXPECT_EQ(whole, buffer_.c_str());
}

TEST_F(ErrorMessages, LongStacksReachTheLineFunctionWhole) {
  for (int i = 0; i < 20; ++i) clskErrRecordCode(stack_, "VOREL", "VOREL", "", "", 2012, 0);
  EXPECT_EQ(0u, tell(200, true));
  EXPECT_EQ(22u, lines_.size());
}

/// Mostly the newest error is the one that helps.
TEST_F(ErrorMessages, ShowTheRecordsThatFit) {
  const std::string head = ">Error stack with 3 entries, the newest first:\n",
                    newest = "> [3] There is no command of type 5 [VOREL:VOREL:2008]\n",
                    oldest = "> [1] There is no command of type 4 [VOREL:VOREL:2008]\n",
                    end = ">End of the error stack";
  clskErrRecordCode(stack_, "VOREL", "VOREL", "", "", 2008, 1, CLSK_SB8, int64_t(4));
  clskErrRecordCode(stack_, "ruvo", "TEST", "", "", 7, 1, CLSK_ZSTR, std::string(300, 'x').c_str());
  clskErrRecordCode(stack_, "VOREL", "VOREL", "", "", 2008, 1, CLSK_SB8, int64_t(5));
  const struct {
    size_t size;
    std::string shown;
  } cases[] = {
      {300, head + newest + oldest + end},
      {head.size() + newest.size() + 30, head + newest + end},
      {head.size() + newest.size() + 10, head + newest},
      {head.size() + 10, head},
      {20, ""},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(CLSEM_TOO_SHORT, tell(row.size, false)) << row.size;
    EXPECT_EQ(row.shown, buffer_.c_str()) << row.size;
  }
}

TEST_F(ErrorMessages, OperatingSystemErrorsKeepAllTheirLines) {
  slosError error;
  fail(&error, kSystemCall, 2, "open", "here", "%s", std::string(150, 'x').c_str());
  buffer_.resize(1000);
  EXPECT_EQ(0u, clsem_nlsSLOSGen(catalogue_, nullptr, "", 0, nullptr, nullptr, nullptr, buffer_.data(),
                                 buffer_.size(), nullptr, keep_line, &lines_, &error));
  ASSERT_EQ(4u, lines_.size());
  EXPECT_TRUE(lines_[3].ends_with(std::string(150, 'x')));
}

}  // namespace
}  // namespace qvx

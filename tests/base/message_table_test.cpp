#include "base/message_table.h"

#include <gtest/gtest.h>

#include <string>

#include "qvx/clsret.h"
#include "qvx/zelk_codes.h"

namespace qvx {
namespace {

TEST(MessageTable, FindsWithoutRegardToCaseAndTellsWhatIsMissing) {
  const MessageFacility* const clsu = find_messages("RUVO", "clsu");
  ASSERT_TRUE(clsu);
  ASSERT_TRUE(clsu->find(912));
  EXPECT_EQ(clsu->find(912)->severity, Severity::error);
  EXPECT_FALSE(clsu->find(913));
  EXPECT_FALSE(find_messages("ruvo", "CLSX"));
  EXPECT_FALSE(find_messages("VOREL", "CLSU"));
}

TEST(MessageTable, HasATextForEachResultThatIsThrown) {
  for (const auto& [facility, last] :
       {std::pair("zelk", int(zelkretHostUnreachable)), std::pair("clsinet", int(clsretSystem))}) {
    const MessageFacility* const messages = find_messages("ruvo", facility);
    ASSERT_TRUE(messages) << facility;
    for (int code = 1; code <= last; ++code) EXPECT_TRUE(messages->find(code)) << facility << code;
  }
}

TEST(MessageTable, TextsHaveNoOtherPlaceholders) {
  for (const auto& [product, facility] : {std::pair("ruvo", "CLSU"), std::pair("VOREL", "VOREL")}) {
    for (const MessageRow& row : find_messages(product, facility)->rows) {
      const std::string text = row.text;
      for (size_t at = text.find('%'); at != text.npos; at = text.find('%', at + 2)) {
        ASSERT_LT(at + 1, text.size()) << row.number;
        EXPECT_TRUE(std::string("sdu").find(text[at + 1]) != std::string::npos) << row.number;
      }
    }
  }
}

}  // namespace
}  // namespace qvx

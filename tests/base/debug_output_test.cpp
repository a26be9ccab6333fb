#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <string>

#include "platform/text.h"
#include "qvx/clscb.h"
#include "qvx/clsu_debug.h"

namespace qvx {
namespace {

QVX_PRINTF(2, 3) int append_line(void* text, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  static_cast<std::string*>(text)->append(vformat(format, arguments)).append("\n");
  va_end(arguments);
  return 0;
}

TEST(DebugOutput, DumpsSixteenBytesALine) {
  std::string text;
  const char bytes[] = "abcdefgh%jklmnop1234";
  clsuhexdump(append_line, &text, "title", bytes, 20);
  char start[32], next[32];
  std::snprintf(start, sizeof start, "0x%lx", reinterpret_cast<unsigned long>(bytes));
  std::snprintf(next, sizeof next, "0x%lx", reinterpret_cast<unsigned long>(bytes + 16));
  EXPECT_EQ(text, "title:  dump of " + std::string(start) + ", len 20\n" + start +
                      " 61 62 63 64 65 66 67 68 - 25 6a 6b 6c 6d 6e 6f 70 abcdefgh.jklmnop\n" + next +
                      " 31 32 33 34             - " + std::string(24, ' ') + "1234\n");
}

TEST(DebugOutput, ATracedTextIsCutWithoutItsTime) {
  int flag = 1;
  testing::internal::CaptureStdout();
  clsuslztrace(&flag, "%s", std::string(2000, 'x').c_str());
  EXPECT_TRUE(testing::internal::GetCapturedStdout().ends_with(": " + std::string(1023, 'x') + "\n"));
}

TEST(DebugOutput, DefaultCallbacksWriteLines) {
  const clscb& callbacks = *clskgcbGetDefaultCallbacks();
  testing::internal::CaptureStdout();
  callbacks.logf(callbacks.logctx, "%s", "no end");
  callbacks.tracef(callbacks.tracectx, nullptr, 0, "%s %d", "no end", 2);
  callbacks.tracef(callbacks.tracectx, nullptr, 0, "%s", "an end\n");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "LOG> no end\nTRACE> no end 2\nTRACE> an end\n");
}

TEST(DebugOutput, AFailedAssertionPrintsItsMessageCut) {
  clsuassertmsg(1, "nothing");
  EXPECT_DEATH(clsuassertmsg(0, "%s", std::string(200, 'x').c_str()), std::string(150, 'x') + "\n");
}

}  // namespace
}  // namespace qvx

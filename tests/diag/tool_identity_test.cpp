/*
 * Checks that the tool functions share one context, kept in slot 2 of a global table, explain
 * failures on stderr and leave a context alone that somebody else has put there.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "qvx/clsg.h"
#include "qvx/clsh.h"

namespace qvx {
namespace {

TEST(ToolIdentity, SharesOneContextAndExplainsFailures) {
  scls_meta_ctx* const context = clshinit();
  EXPECT_EQ(clshinit(), context);
  EXPECT_EQ(clsgGet(2), context);
  scls_user_id* id;
  EXPECT_EQ(clsh_mkUserID("root", &id), 0);
  clsh_freeUserID(id);
  testing::internal::CaptureStderr();
  EXPECT_EQ(clsh_mkUserID("no such user", &id), 1);
  EXPECT_EQ(id, nullptr);
  EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with(
      "clsh_getUserID: scls failure category: 1234, op: "));
  testing::internal::CaptureStdout();
  // Of the 2000 characters 1023 are printed, and the result counts those printed, not those asked
  // for.
  EXPECT_EQ(clsh_printf("%s", std::string(2000, 'x').c_str()), 1023);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), std::string(1023, 'x'));
  char time[21];
  EXPECT_EQ(std::strlen(clsh_fmtime(time)), 20u);
  clshterm();
  clsgTerm();
  // Both calls need the context that was just taken down, and end the process without it.
  EXPECT_DEATH(clsh_getUserID("root", id), "cx != ");
  EXPECT_DEATH(clshterm(), "cx != ");
}

TEST(ToolIdentity, LeavesTheContextOfAnotherComponentAlone) {
  scls_meta_ctx others;
  slosError error;
  scls_meta_ctx_init(&others, &error, 0);
  clsgInit();
  clsgSet(2, &others);
  EXPECT_EQ(clshinit(), &others);
  clshterm();
  EXPECT_EQ(clsgGet(2), &others);
  EXPECT_EQ(others.initialised, 1u);
}

}  // namespace
}  // namespace qvx

/*
 * Throws an error by name from inside a helper and catches it by that name in the test, with
 * clskInit before and clskTerm after.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "qvx/clsk.h"

namespace {

struct Counted {
  explicit Counted(int& alive) : alive(alive) { ++alive; }
  ~Counted() { --alive; }
  int& alive;
};

void fail_deep_down(int& alive) {
  const Counted counted(alive);
  const std::vector<std::string> texts(10, std::string(100, 'x'));
  clskThrowPrintf("RUVO:TEST:DEEP", nullptr, 0, "fail_deep_down", "1", "%zu texts", texts.size());
}

TEST(TryStatement, TakesErrorsFromTheSharedLibrary) {
  clskInit(1, nullptr, nullptr);
  int alive = 0;
  std::string message;
  clskTry { fail_deep_down(alive); }
  clskCatchName("RUVO:TEST:DEEP") { message = clskThrGetMsg(); }
  clskEndTry;
  EXPECT_EQ(message, "10 texts");
  // Zero proves that the unwinding ran the destructor of counted.
  EXPECT_EQ(alive, 0);
  clskTerm();
}

}  // namespace

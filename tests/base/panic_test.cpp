// Misuse and errors that nobody takes end the process, and the report says why.

#include <gmock/gmock.h>

#include "base/exception_fixture.h"

namespace qvx {
namespace {

using testing::AllOf;
using testing::HasSubstr;

using Panic = ExceptionLayer;

// The return leaves the body without reaching clskEndTry, which the layer detects and answers with
// a panic.
void return_from_body() {
  clskTry { return; }
  clskEndTry;
}

void break_out_of_body() {
  while (true) {
    clskTry { break; }
    clskEndTry;
  }
}

// Leaves from the finally block instead of the body. The loop has two turns so that the continue
// has somewhere to go.
void continue_out_of_finally() {
  for (int i = 0; i < 2; ++i) {
    clskTryFinally {}
    clskFinally { continue; }
    clskEndTryFinally;
  }
}

// Uses no fixture, so clskInit has not run and even asking for the number of errors must panic.
TEST(PanicWithoutLayer, TellsStandardError) {
  EXPECT_DEATH(
      clskThrGetCount(),
      HasSubstr("CLSK PANIC: No CLSK context - clskInit not called? at clskGetCtx loc (:CLSK00016:)\n"));
}

TEST_F(Panic, AnErrorWithoutAnyTryStatement) {
  // An exception thrown by name is reported under code 910, with the name, module, place and text
  // as its four arguments. HasSubstr compares literally, which spares escaping the brackets that a
  // pattern would need.
  EXPECT_DEATH(clskThrowPrintf("RUVO:TEST:BAD", nullptr, 0, "module", "place", "%d", 5),
               AllOf(HasSubstr("PANIC: UNHANDLED exception, no frame in thread (thread-usrp (nil)):\n"
                               "1: clskec:ruvo:CLSU:910 4 args[RUVO:TEST:BAD][mod=module][loc=place][msg=5]\n"
                               " at module loc place\n"),
                     HasSubstr("Thread Stack:\n")));
}

TEST_F(Panic, AnErrorThatLeavesTheLastTryStatement) {
  // Three ways out of the last statement: no clause fits (5 against 6), the clause rethrows, or it
  // throws a new error. The first two are reported alike with code 5; the third shows code 6 as
  // the newest entry and another reason.
  const auto uncaught = [] {
    clskTry { throw_code(5); }
    clskCatchCode("ruvo", "TEST", 6) {}
    clskEndTry;
  };
  const auto rethrown = [] {
    clskTry { throw_code(5); }
    clskCatchAll { clskRethrow; }
    clskEndTry;
  };
  const auto thrown_in_clause = [] {
    clskTry { throw_code(5); }
    clskCatchAll { throw_code(6); }
    clskEndTry;
  };
  EXPECT_DEATH(uncaught(), "UNHANDLED exception, rethrow out of frame .*:\n1: clskec:ruvo:TEST:5");
  EXPECT_DEATH(rethrown(), "UNHANDLED exception, rethrow out of frame .*:\n1: clskec:ruvo:TEST:5");
  EXPECT_DEATH(thrown_in_clause(), "UNHANDLED exception, no frame in pop .*:\n1: clskec:ruvo:TEST:6");
}

TEST_F(Panic, LeavingATryStatementByTheWrongDoor) {
  // Frames must be removed from the innermost outwards. The return leaves the frame of
  // return_from_body behind, so the report names the frame being removed, that of operator(), and
  // the one that was due before it.
  const auto inside_another = [] {
    clskTry { return_from_body(); }
    clskEndTry;
  };
  EXPECT_DEATH(
      inside_another(),
      "PANIC: WRONG FRAME del fr .* mod=operator\\(\\) loc=[0-9]+, should be tfr .* mod=return_from_body "
      "loc=[0-9]+ at clskDelFunc loc \\(:CLSK00008:\\)");
  EXPECT_DEATH(return_from_body(), "Likely return from inside try/catch/finally detected at clskDelFunc");
  EXPECT_DEATH(break_out_of_body(), "Likely return from inside");
  EXPECT_DEATH(continue_out_of_finally(), "Likely return from inside");
}

TEST_F(Panic, RethrowingWhereThereIsNothingToRethrow) {
  // A rethrow needs an error that a clause has caught. Neither the finally block after a quiet
  // body nor the body itself has one, and each case has its own report.
  const auto in_finally = [] {
    clskTryFinally {}
    clskFinally { clskRethrow; }
    clskEndTryFinally;
  };
  const auto in_body = [] {
    clskTryFinally { clskRethrow; }
    clskFinally {}
    clskEndTryFinally;
  };
  EXPECT_DEATH(in_finally(), "PANIC: illegal rethrow inside finally of frame  at operator\\(\\) loc [0-9]+");
  EXPECT_DEATH(in_body(), "PANIC: rethrow of uncaught exception not in finally at operator\\(\\) loc [0-9]+");
}

TEST_F(Panic, AsksTheCallbacksFirst) {
  const clskReport unhandled = [](void* argument, const char* text, const char* where, const char* location) {
    std::fprintf(stderr, "unhandled %s: %s at %s %s\n", static_cast<char*>(argument), text, where, location);
  };
  // The precision of 9 cuts the report to the word UNHANDLED. The callback panics itself, and the
  // process has to end there and not call it again without end.
  const clskReport panic = [](void*, const char* text, const char*, const char*) {
    std::fprintf(stderr, "panic %.9s\n", text);
    clskGoPanic("again", "callback", "1");
  };
  // Attributes are passed as const void*, so the function pointers need a cast while the argument
  // does not.
  clskSetAttr("unhandled-callback", reinterpret_cast<const void*>(unhandled));
  clskSetAttr("unhandled-argument", "argument");
  clskSetAttr("panic-callback", reinterpret_cast<const void*>(panic));
  EXPECT_DEATH(throw_code(5),
               "unhandled argument: no frame in thread at \\(no mod\\) \\(no loc\\)\npanic UNHANDLED\n");
}

TEST_F(Panic, ThrownCodesSurviveAFullStack) {
  const auto fill_and_throw = [] {
    // Each record carries a number padded to 200 digits, 20000 characters in all. The code thrown
    // afterwards must still appear complete as entry 1.
    for (int i = 0; i < 100; ++i) clskThrRecordPrintf("RUVO:TEST:OLD", nullptr, "m", "l", "%0200d", i);
    throw_code(77);
  };
  EXPECT_DEATH(fill_and_throw(),
               "no frame in thread .*:\n1: clskec:ruvo:TEST:77 1 args\\[ruvo:TEST:77\\]\n2: ");
}

}  // namespace
}  // namespace qvx

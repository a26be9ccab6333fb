/*
 * Checks how control runs through the try statements of the exception layer and what they leave
 * behind. A table of paths drives one statement with a finally block and one without, and run()
 * writes down the parts that ran and the code that got out. Further tests cover the choice of a
 * clause, the release of objects on the way, other C++ exceptions, and exception names made from
 * and split into their parts. Several also check that the thread's error records and innermost
 * frame are back where they were before.
 */
#include <functional>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/exception_context.h"
#include "base/exception_fixture.h"

namespace qvx {
namespace {

using TryFrames = ExceptionLayer;

/// What a statement does in its parts. Code 0 throws nothing.
struct Path {
  // Names the row in the message of a failed check.
  const char* name;
  uint32_t body = 0;
  // Chooses the code of the catch clause: 0 takes any code, 99 is a code that no row throws.
  bool catches = false;
  uint32_t clause = 0;  // thrown by the catch clause
  bool rethrows = false;
  uint32_t finally = 0;  // thrown by the finally block
  // The parts that ran, as b, c and f, then "outer" and the code if an error got out.
  const char* expected;
};

void run_with_finally(const Path& path, std::string& calls) {
  clskTryFinally {
    calls += "b,";
    if (path.body) throw_code(path.body);
  }
  // One clause serves both kinds of row, so the statement has the same shape whether or not it
  // catches. A new error from the clause or the finally block takes the place of the one under
  // way.
  clskCatchCode("ruvo", "TEST", path.catches ? 0 : 99) {
    calls += "c,";
    if (path.clause) throw_code(path.clause);
    if (path.rethrows) clskRethrow;
  }
  clskFinally {
    calls += "f,";
    if (path.finally) throw_code(path.finally);
  }
  clskEndTryFinally;
}

// Has the same body and clause; without a finally block an error goes straight from the clause or
// the body to the enclosing statement.
void run_without_finally(const Path& path, std::string& calls) {
  clskTry {
    calls += "b,";
    if (path.body) throw_code(path.body);
  }
  clskCatchCode("ruvo", "TEST", path.catches ? 0 : 99) {
    calls += "c,";
    if (path.clause) throw_code(path.clause);
    if (path.rethrows) clskRethrow;
  }
  clskEndTry;
}

/// The calls in their order, then the code that reached an enclosing statement.
std::string run(const Path& path, void (*statement)(const Path&, std::string&)) {
  // Passed by reference, so what the statement wrote before it threw is kept.
  std::string calls;
  clskTry { statement(path, calls); }
  clskCatchAll { calls += "outer " + std::to_string(clskThrGetEcode()); }
  clskEndTry;
  return calls;
}

TEST_F(TryFrames, EveryPathRunsItsPartsInOrder) {
  // In "thrown in the clause" the body throws 5, the clause takes it and throws 6, the finally
  // block still runs, and 6 gets out: "b,c,f,outer 6". In the rows with a finally code, 7 replaces
  // an error that is still on its way.
  const Path with_finally[] = {
      {.name = "nothing thrown", .expected = "b,f,"},
      {.name = "caught", .body = 5, .catches = true, .expected = "b,c,f,"},
      {.name = "not caught", .body = 5, .expected = "b,f,outer 5"},
      {.name = "rethrown", .body = 5, .catches = true, .rethrows = true, .expected = "b,c,f,outer 5"},
      {.name = "thrown in the clause", .body = 5, .catches = true, .clause = 6, .expected = "b,c,f,outer 6"},
      {.name = "thrown in the finally block", .finally = 7, .expected = "b,f,outer 7"},
      {.name = "the same after an uncaught error", .body = 5, .finally = 7, .expected = "b,f,outer 7"},
      {.name = "the same after a caught one",
       .body = 5,
       .catches = true,
       .finally = 7,
       .expected = "b,c,f,outer 7"},
  };
  const Path without_finally[] = {
      {.name = "nothing thrown", .expected = "b,"},
      {.name = "caught", .body = 5, .catches = true, .expected = "b,c,"},
      {.name = "not caught", .body = 5, .expected = "b,outer 5"},
      {.name = "rethrown", .body = 5, .catches = true, .rethrows = true, .expected = "b,c,outer 5"},
      {.name = "thrown in the clause", .body = 5, .catches = true, .clause = 6, .expected = "b,c,outer 6"},
  };
  // A record from before the statements. After each row the count must be 1 again: 2 would mean
  // that an error was left behind, 0 that a statement removed more than its own.
  clskThrRecord("RUVO:TEST:OLDER", nullptr, nullptr, nullptr, nullptr);
  for (const Path& path : with_finally) {
    EXPECT_EQ(run(path, run_with_finally), path.expected) << path.name << ", with finally";
    EXPECT_EQ(clskThrGetCount(), 1) << path.name;
    // No frame may stay registered, or a later statement would find a frame whose function has
    // already returned.
    EXPECT_EQ(clskGetThr()->innermost, nullptr) << path.name;
  }
  for (const Path& path : without_finally) {
    EXPECT_EQ(run(path, run_without_finally), path.expected) << path.name << ", without finally";
    EXPECT_EQ(clskThrGetCount(), 1) << path.name;
    EXPECT_EQ(clskGetThr()->innermost, nullptr) << path.name;
  }
}

TEST_F(TryFrames, AClauseInsideAClauseStillLetsTheOuterFinallyBlockRun) {
  // The body throws 5 and the first clause takes it. Inside, 6 is thrown and taken, and that inner
  // clause throws 7. It leaves both clauses, the finally block runs once, and the outer statement
  // sees 7.
  std::string calls;
  clskTry {
    clskTryFinally { throw_code(5); }
    clskCatchAll {
      calls += "c,";
      clskTry { throw_code(6); }
      clskCatchAll {
        calls += "c,";
        throw_code(7);
      }
      clskEndTry;
    }
    clskFinally { calls += "f,"; }
    clskEndTryFinally;
  }
  clskCatchAll { calls += std::to_string(clskThrGetEcode()); }
  clskEndTry;
  EXPECT_EQ(calls, "c,c,f,7");
  EXPECT_EQ(clskThrGetCount(), 0);
}

TEST_F(TryFrames, ClausesTakeWhatTheyNameOnly) {
  std::string taken;
  // The first clause that fits is taken, so the narrow ones stand first: code 6 before code 0,
  // which means any code, and a name before the empty name, which means any name.
  const auto taker = [&](const std::function<void()>& body) {
    taken = "none";
    clskTry { body(); }
    clskCatchCode("ruvo", "TEST", 6) { taken = "code 6"; }
    clskCatchCode("ruvo", "TEST", 0) { taken = "any code"; }
    clskCatchName("RUVO:TEST:ERR") { taken = "name"; }
    clskCatchName("") { taken = "any name"; }
    clskCatchAll { taken = "rest"; }
    clskEndTry;
    return taken;
  };
  const auto named = [](const char* name) {
    return [name] { clskThrowPrintf(name, nullptr, 0, "m", "l", "%s", ""); };
  };
  EXPECT_EQ(taker([] { throw_code(6); }), "code 6");
  EXPECT_EQ(taker([] { throw_code(5); }), "any code");
  // A clause takes longer names that begin with its own: RUVO:TEST:ERR also stands for
  // RUVO:TEST:ERR:BAD.
  EXPECT_EQ(taker(named("RUVO:TEST:ERR:BAD")), "name");
  EXPECT_EQ(taker(named("RUVO:TEST:OTHER")), "any name");
  // The code is 6 again, but the facility differs, so neither code clause fits. The clause for any
  // name does not take errors thrown by code either.
  EXPECT_EQ(taker([] { clskThrowCodeFunc("ruvo", "OTHER", "f", "1", 6, 0); }), "rest");
}

/// Counts what is alive.
struct Resource {
  explicit Resource(int& alive) : alive(alive) { ++alive; }
  ~Resource() { --alive; }
  int& alive;
};

// Global so that the test can try it after the function that locked it has been left by a throw.
std::mutex lock_on_the_way;

// Throws while a lock, a vector of strings and a counted resource are alive. The code thrown is
// the size of the vector, 100.
[[noreturn]] void innermost(int& alive) {
  const std::lock_guard guard(lock_on_the_way);
  const std::vector<std::string> texts(100, std::string(100, 'x'));
  const Resource resource(alive);
  throw_code(uint32_t(texts.size()));
}

void middle(int& alive) {
  const auto owned = std::make_unique<Resource>(alive);
  const std::string text(1000, 'y');
  innermost(alive);
}

void outermost(int& alive) {
  // Ten pointers share one resource, so it counts once. With those of middle and innermost, three
  // are alive when the error is thrown.
  const std::vector<std::shared_ptr<Resource>> many(10, std::make_shared<Resource>(alive));
  // Puts a try statement in the way, so that the release also has to work across a frame that does
  // not take the error.
  clskTryFinally { middle(alive); }
  clskFinally {}
  clskEndTryFinally;
}

TEST_F(TryFrames, AThrowReleasesEverythingOnItsWay) {
  int alive = 0;
  uint32_t code = 0;
  clskTry { outermost(alive); }
  clskCatchAll { code = clskThrGetEcode(); }
  clskEndTry;
  EXPECT_EQ(code, 100u);
  EXPECT_EQ(alive, 0);
  // Works only if the guard was destroyed on the way out.
  ASSERT_TRUE(lock_on_the_way.try_lock());
  lock_on_the_way.unlock();
}

TEST_F(TryFrames, OtherCppExceptionsPassThrough) {
  int finally = 0;
  const auto passes = [&] {
    clskTryFinally {
      clskTry { throw std::runtime_error("other"); }
      clskCatchAll { ADD_FAILURE() << "taken by a try statement"; }
      clskEndTry;
    }
    clskFinally { ++finally; }
    clskEndTryFinally;
  };
  // The exception crosses two statements, one with a clause for everything and one with a finally
  // block. Neither may act on it, but both frames have to be gone afterwards.
  EXPECT_THROW(passes(), std::runtime_error);
  EXPECT_EQ(finally, 0) << "only errors of this layer run it";
  EXPECT_EQ(clskGetThr()->innermost, nullptr);
}

TEST_F(TryFrames, AnErrorEndsWithTheClauseThatAnotherCppExceptionLeaves) {
  clskThrRecord("RUVO:TEST:OLDER", nullptr, nullptr, nullptr, nullptr);
  const auto passes = [] {
    clskTry { throw_code(5); }
    // Leaves the clause while error 5 is still being handled. Its record has to go with the
    // clause, so that the older one is the current error again.
    clskCatchAll { throw std::bad_alloc(); }
    clskEndTry;
  };
  EXPECT_THROW(passes(), std::bad_alloc);
  EXPECT_STREQ(clskThrGetEx(), "RUVO:TEST:OLDER");
}

/// Has a try statement of its own in its destructor.
struct Cleaner {
  // Runs while another error is unwinding the stack. Its own error has to be taken inside, because
  // an exception that left a destructor at that moment would end the process.
  ~Cleaner() {
    clskTry { throw_code(8); }
    clskCatchAll {}
    clskEndTry;
  }
};

TEST_F(TryFrames, DestructorsOnTheWayMayThrowAndCatch) {
  // Code 8 is thrown and taken within the destructor while 5 is on its way. The clause for 8 must
  // not run, and the outer statement must still see 5, so the inner error may not replace the
  // outer one.
  uint32_t code = 0;
  clskTry {
    clskTry {
      const Cleaner cleaner;
      throw_code(5);
    }
    clskCatchCode("ruvo", "TEST", 8) {}
    clskEndTry;
  }
  clskCatchAll { code = clskThrGetEcode(); }
  clskEndTry;
  EXPECT_EQ(code, 5u);
}

TEST_F(TryFrames, NamesOfExceptionsGoBothWays) {
  char name[80], product[80], facility[80];
  // Starts at 1 so that the zero written for a name without a code can be seen.
  uint32_t code = 1;
  EXPECT_STREQ(clskMakeExBuf("ruvo", "CLSU", 912, name, sizeof name), "clskec:ruvo:CLSU:912");
  EXPECT_EQ(clskParseEx(name, product, facility, &code), 912u);
  EXPECT_STREQ(product, "ruvo");
  EXPECT_STREQ(facility, "CLSU");
  EXPECT_EQ(code, 912u);

  // A code of 0 leaves out the last part together with its colon.
  EXPECT_STREQ(clskMakeExBuf("ruvo", "CLSU", 0, name, sizeof name), "clskec:ruvo:CLSU");
  // Eight bytes take seven characters and the terminator, so the name is cut and stays terminated.
  EXPECT_STREQ(clskMakeExBuf("ruvo", "CLSU", 912, name, 8), "clskec:");
  // A name that does not begin with "clskec:" clears the three results instead of leaving the old
  // ones.
  EXPECT_EQ(clskParseEx("RUVO:CLSU:ERR:BADVAL", product, facility, &code), 0u);
  EXPECT_STREQ(product, "");
  EXPECT_STREQ(facility, "");
  EXPECT_EQ(code, 0u);
  // The parser is not told the size of the arrays. It keeps 79 characters of a part and a
  // terminator, so each array needs 80 bytes. The parts behind the long one are still found, as
  // the 7 shows.
  const std::string endless = "clskec:" + std::string(1000, 'p') + ":f:7";
  EXPECT_EQ(clskParseEx(endless.c_str(), product, facility, &code), 7u);
  EXPECT_EQ(std::string(product), std::string(79, 'p'));
  // A negative code comes back as the same 32 bits without sign, here 4294967291. The arrays for
  // product and facility may be null.
  clskMakeExBuf("ruvo", "CLSU", -5, name, sizeof name);
  EXPECT_EQ(clskParseEx(name, nullptr, nullptr, &code), uint32_t(-5));
}

}  // namespace
}  // namespace qvx

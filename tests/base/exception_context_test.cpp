#include <atomic>
#include <cstdarg>
#include <thread>
#include <utility>
#include <vector>

#include "base/exception_fixture.h"
#include "platform/environment.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// Collects what the layer traces.
struct Traces {
  std::string text;

  clscb callbacks() {
    clscb result = *clskgcbGetDefaultCallbacks();
    result.tracectx = this;
    result.tracef = write;
    return result;
  }

  QVX_PRINTF(4, 5)
  static void write(void* traces, void* user_pointer, uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    static_cast<Traces*>(traces)->text += static_cast<const char*>(user_pointer) + std::to_string(level) +
                                          " " + vformat(format, arguments) + "|";
    va_end(arguments);
  }
};

TEST(ExceptionContext, TracesUpToTheLevelOfTheEnvironment) {
  set_env("CLSK_TRACELEVEL", "3");
  Traces traces;
  const clscb callbacks = traces.callbacks();
  clskInit(0, &callbacks, const_cast<char*>("level "));
  traces.text.clear();
  EXPECT_EQ(thrown_by([] { throw_code(5); }), "clskec:ruvo:TEST:5");
  EXPECT_EQ(traces.text, "level 3 CLSK: Added record in throwCode, about to throw...\n|");

  traces.text.clear();
  clskThrRecord("RUVO:TEST:A", nullptr, nullptr, nullptr, nullptr);
  clskThrTrace(4, "not %s", "this");
  clskThrTrace(3, "but %s", "this");
  EXPECT_EQ(traces.text, "level 3 CLSK: but this\n1: clskec:ruvo:CLSU:910 1 args[RUVO:TEST:A]\n\n|");

  traces.text.clear();
  const uint32_t on = 1;
  clskSetAttr("debug-checks", &on);
  clskTry {}
  clskEndTry;
  EXPECT_NE(traces.text.find("CLSK: NewFr: fr "), std::string::npos);
  EXPECT_NE(traces.text.find("CLSK: clskDelFunc:  after reset:  completed for thr "), std::string::npos);
  clskTerm();
}

/// A trace writer that itself throws and catches.
QVX_PRINTF(4, 5) void write_with_care(void* count, void*, uint32_t, const char*, ...) {
  static thread_local bool is_inside = false;
  if (std::exchange(is_inside, true)) return;
  EXPECT_EQ(thrown_by([] { throw_code(5); }), "clskec:ruvo:TEST:5");
  ++*static_cast<std::atomic<int>*>(count);
  is_inside = false;
}

TEST(ExceptionContext, ATraceWriterMayUseTheLayerUntilItsEnd) {
  set_env("CLSK_TRACELEVEL", "1");
  std::atomic<int> lines = 0;
  clscb callbacks = *clskgcbGetDefaultCallbacks();
  callbacks.tracectx = &lines;
  callbacks.tracef = write_with_care;
  clskInit(1, &callbacks, nullptr);
  lines = 0;
  std::thread([&] {
    clskThrGetCount();
    lines = 0;
  }).join();
  EXPECT_EQ(lines, 1) << "the end of the thread";
  lines = 0;
  clskTerm();
  EXPECT_EQ(lines, 2) << "the end of the context and of this thread's record";
}

TEST(ExceptionContext, LastsUntilEveryUserIsDone) {
  clskInit(0, nullptr, nullptr);
  clskInit(1, nullptr, nullptr);
  clskThrRecord("RUVO:TEST:A", nullptr, nullptr, nullptr, nullptr);
  clskTerm();
  EXPECT_EQ(clskThrGetCount(), 1);
  clskTerm();
  EXPECT_DEATH(clskThrGetCount(), "clskInit not called");

  clskInit(0, nullptr, nullptr);
  EXPECT_EQ(clskThrGetCount(), 0);
  clskTerm();
}

TEST(ExceptionContext, MayBeReplacedInsideATryStatement) {
  clskInit(0, nullptr, nullptr);
  clskThrRecord("RUVO:TEST:A", nullptr, nullptr, nullptr, nullptr);
  clskTry {
    clskTerm();
    clskInit(0, nullptr, nullptr);
    EXPECT_EQ(thrown_by([] { throw_code(6); }), "clskec:ruvo:TEST:6");
    throw_code(5);
  }
  clskCatchCode("ruvo", "TEST", 5) {}
  clskEndTry;
  EXPECT_EQ(clskThrGetCount(), 0);
  clskTerm();
}

TEST(ExceptionContext, MayEndInACatchClause) {
  clskInit(0, nullptr, nullptr);
  clskTry { throw_code(5); }
  clskCatchAll { clskTerm(); }
  clskEndTry;
  EXPECT_DEATH(clskThrGetCount(), "clskInit not called");
}

using Attributes = ExceptionLayer;

TEST_F(Attributes, AreCheckedAndKept) {
  const auto number = [](const char* name, uint32_t value) {
    return thrown_by([=] { clskSetAttr(name, &value); });
  };
  EXPECT_EQ(number("TraceLevel", 11), "RUVO:CLSU:ERR:BADVAL tracelevel=11 out of range 0..10 ");
  EXPECT_EQ(number("errspace", 1023), "RUVO:CLSU:ERR:BADVAL errspace=1023 out of range 1k..128k ");
  EXPECT_EQ(number("errspace", 131073), "RUVO:CLSU:ERR:BADVAL errspace=131073 out of range 1k..128k ");
  EXPECT_EQ(number("errspace", 131072), "");
  uint32_t kept = 0;
  clskGetAttr("errspace", &kept);
  EXPECT_EQ(kept, 131072u);

  EXPECT_EQ(thrown_by([] { clskSetAttr("signals", "abort"); }),
            "RUVO:CLSU:ERR:BADVAL signals val=abort not 'osd' 'panic' or 'throw'");
  clskSetAttr("signals", "throw");
  uint64_t signals = 1;
  clskGetAttr("signals", &signals);
  EXPECT_EQ(signals, 0u);

  EXPECT_EQ(thrown_by([] { clskSetAttr("colour", nullptr); }), "RUVO:CLSU:ERR:BADATTR attr=colour");
  EXPECT_EQ(thrown_by([&] { clskGetAttr("colour", &signals); }), "RUVO:CLSU:ERR:BADATTR attr=colour");

  const char* language = nullptr;
  clskGetAttr("langterr", &language);
  EXPECT_STREQ(language, "ENGLISH_US.ASCII");
  clskSetAttr("lang", std::string("FRENCH").c_str());
  clskGetAttr("lang", &language);
  EXPECT_STREQ(language, "FRENCH");

  clskSetAttr("thread-usrp", &kept);
  void* pointer = nullptr;
  clskGetAttr("thread-usrp", &pointer);
  EXPECT_EQ(pointer, &kept);
  std::thread([&] { clskGetAttr("thread-usrp", &pointer); }).join();
  EXPECT_EQ(pointer, nullptr);
}

TEST(ExceptionThreads, StartThrowCatchAndEndSideBySide) {
  constexpr int kThreads = 8, kRounds = 200;
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&wrong, i] {
      for (int round = 0; round < kRounds; ++round) {
        clskInit(1, nullptr, nullptr);
        const uint32_t code = uint32_t(i * kRounds + round + 1);
        const std::string facility = "T" + std::to_string(code % 20);
        clskTry { clskThrowCodeFunc("ruvo", facility.c_str(), "f", "1", code, 0); }
        clskCatchCode("ruvo", facility.c_str(), int(code)) { wrong -= 1; }
        clskEndTry;
        wrong += clskThrGetCount() + 1;
        clskTerm();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

/// Throws and catches when its thread ends.
struct LateUser {
  ~LateUser() {
    *error = thrown_by([] { throw_code(5); });
  }
  std::string* error = nullptr;
};

TEST_F(ExceptionLayer, WorksUntilTheVeryEndOfAThread) {
  std::string error;
  std::thread([&] {
    static thread_local LateUser user;
    user.error = &error;
    clskThrGetCount();
  }).join();
  EXPECT_EQ(error, "clskec:ruvo:TEST:5");
}

}  // namespace
}  // namespace qvx

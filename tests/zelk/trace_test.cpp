#include <cstdarg>
#include <mutex>

#include "platform/environment.h"
#include "platform/text.h"
#include "support/temp_dir.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

std::mutex mutex;
std::string written;

void write_line(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::lock_guard guard(mutex);
  written += vformat(format, arguments) + "\n";
  va_end(arguments);
}

/// What the library traces while `action` runs, with these settings in the environment.
std::string traced(const char* level, const char* mask, const char* components,
                   const std::function<void()>& action) {
  const TempDir home;
  set_env("QUARVEX_HOME", home.path().c_str());
  set_env("ZELK_TRACE_LEVEL", level);
  set_env("ZELK_FIELD_LEVEL", mask);
  set_env("ZELK_COMPONENT_TRACE", components);
  clscb callbacks{};
  callbacks.tracef = write_line;
  written.clear();
  EXPECT_EQ(zelkInitializeF(ZELK_HERE, &callbacks, ZELK_THREADED), 0u);
  action();
  EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
  const std::lock_guard guard(mutex);
  return written;
}

TEST(Traces, AppearWhereLevelMaskOrComponentAskForThem) {
  const std::string started = "zelkDestroyF [TestBody : trace_test.cpp : 7]: started with obj";
  const std::string failed =
      "zelkListenF [TestBody : trace_test.cpp : 8]: EXCEPTION[ ret zelkretInvalidObject (3) ]  "
      "failed to listen on endp 0000000000000000, flags 0x0";
  const std::string complaint = "invalid component table value 'ZELKWAIT'";
  const struct {
    const char *level, *mask, *components;
    bool has_started, has_failed, has_complaint;
  } rows[] = {
      {"2", "0", "", false, true, false},
      {"1", "0", "", false, false, false},
      {"5", "0", "", true, true, false},
      {"1", "0x8000000", "", true, false, false},
      {"1", "0", "zelktrac:9", true, false, false},  // 9 counts as 6
      {"2", "0", "ZELKTRAC:5,ZELKWAIT,ZELKXCPT:-1", true, false, true},
      {"2", "0", "ZELKTRAC:x", false, true, false},  // no number, no level
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(std::string(row.level) + " " + row.mask + " " + row.components);
    const std::string lines = traced(row.level, row.mask, row.components, [] {
      uint64_t context = 0;
      EXPECT_EQ(zelkContextF(ZELK_HERE, &context, 0), 0u);
      zelkDestroyF("TestBody", "/x/trace_test.cpp", 7, context, 0);
      zelkListenF("TestBody", "/x/trace_test.cpp", 8, 0, 0);
    });
    EXPECT_EQ(lines.find(started) != lines.npos, row.has_started) << lines;
    EXPECT_EQ(lines.find(failed) != lines.npos, row.has_failed) << lines;
    EXPECT_EQ(lines.find(complaint) != lines.npos, row.has_complaint) << lines;
  }
}

TEST(Traces, DumpObjectsWithAllThatTheyHold) {
  const std::string lines = traced("0", "0", "", [] {
    const Handle context = make_context();
    const Pair pair(context);
    EXPECT_EQ(zelkSendF(ZELK_HERE, pair.client, 0, "some data", 9, nullptr, 0), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, pair.client, 0x2400000), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, context, 0x2000000), 0u);
    EXPECT_EQ(zelkDumpF(ZELK_HERE, 0, 0x2000000), 0u);
  });
  for (const char* const part :
       {"-- OBJECT zelkEndpoint --", "stack:  head, tcp, base", "++ MODULE tcp", "-- pendReqList",
        "numRecv        : 5", "some data", "-- OBJECT zelkContex -- ", "-- OBJECT zelkAddress --",
        "-- object list completed, nobjs 6 ", "-- OBJECT zelkManager --", "mod name     : network",
        "Completed Object Dump"}) {
    EXPECT_NE(lines.find(part), lines.npos) << part;
  }
}

}  // namespace
}  // namespace qvx::zelk

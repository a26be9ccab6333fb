/*
 * Raises alerts and trace records in a service started by the fixture and compares what comes out
 * with the exact text expected. The alert tests first set directories and process name through
 * start_with_alerts(), then read the log back without its first line. Trace records stay in a
 * buffer of their component, so the tests that look at them call clsdflush first and then read
 * test.trc or the pieces collected by a callback.
 */
#include "diag/alerts.h"

#include <algorithm>
#include <cstdarg>
#include <thread>

#include "diag/service_fixture.h"
#include "platform/text.h"
#include "platform/thread_id.h"
#include "qvx/clsd_alert.h"
#include "qvx/clsd_trace.h"

namespace qvx {
namespace {

class Alerts : public ServiceTest {
 protected:
  void start_with_alerts() {
    start(0, [this] {
      clsdset_alertloc(dir_.path().c_str(), "");
      clsdset_traceloc(dir_.path().c_str(), "test", 1);
      clsdset_procname("voreld");
    });
  }

  /// What the alert log holds behind its first line.
  std::string alerts() const {
    const std::string text = read_file(file("alert.log"));
    // Without a line break find() gives npos, npos + 1 is 0, and the whole text comes back.
    return text.substr(text.find('\n') + 1);
  }

  // Holds the id of the thread that builds the fixture, so it matches the alerts raised by the
  // test's own thread.
  const std::string origin_ = "[voreld(" + std::to_string(thread_id()) + ")]";
};

TEST_F(Alerts, TakeTheArgumentsThatTheirTextsAskFor) {
  start_with_alerts();
  // 12 is made up of the eleven characters of "VOREL-8008:" and the one of "x"; the line break is
  // not counted.
  EXPECT_EQ(clsd_alertprintf(8008, "x"), int32_t(origin_.size() + 12));
  clsd_alertprintf(8017, "/lastgasp", 3, 2, 1);
  clsd_alertprintf(777);
  clsd_malertprintf("ruvo", "clsu", 103, "here");
  // Without a product and with a facility of 32 characters the alert goes out under VOREL, and the
  // number 4 is padded to 0004.
  clsd_malertprintf(nullptr, std::string(32, 'x').c_str(), 4, "a.log");
  EXPECT_EQ(alerts(), origin_ + "VOREL-8008:x\n" + origin_ +
                          "VOREL-8017:Directory \"/lastgasp\": 3 files, 2 records reported, 1 errors\n" +
                          origin_ + "Can't find message for prod[VOREL], fac[VOREL], and msg id [777]\n" +
                          origin_ + "CLSU-0103:Error location: here\n" + origin_ +
                          "VOREL-0004:Logging ended. Log file: \"a.log\"\n");
}

TEST_F(Alerts, OfTheServiceItselfTakeTextsForNumbersToo) {
  start_with_alerts();
  raise_alert(8009, {"a.rec", "12", "3"});
  raise_alert(9, {"a", "b"});
  raise_alert(777, {"a"});
  EXPECT_NE(alerts().find("VOREL-8009:File \"a.rec\" with 12 bytes holds no valid record (stage 3)\n"),
            std::string::npos);
  EXPECT_NE(alerts().find("VOREL-0009:[a][b]\n"), std::string::npos) << "too many texts";
  EXPECT_NE(alerts().find("Can't find message for prod[VOREL], fac[VOREL], and msg id [777]\n"),
            std::string::npos);
}

TEST_F(Alerts, TextsFromOutsideForgeNothing) {
  start_with_alerts();
  clsd_alertprintf(8008, "%s%n\n[voreld(1)]VOREL-0004:forged\x1b");
  // Percent signs in an argument stay text. A line break is followed by four spaces, so the rest
  // cannot pass for an entry of its own, and the control character becomes a question mark.
  EXPECT_EQ(alerts(), origin_ + "VOREL-8008:%s%n\n    [voreld(1)]VOREL-0004:forged?\n");
}

TEST_F(Alerts, LongOnesAreCutAndSaySo) {
  start_with_alerts();
  // The result is the length after the cut; the warning on the next line is not part of it.
  EXPECT_EQ(clsd_alertprintf(8008, std::string(2000, 'x').c_str()), 1023);
  EXPECT_TRUE(alerts().ends_with("xxx\nWARNING:Alert message too long\n"));
}

TEST_F(Alerts, ComeWholeFromManyThreads) {
  start_with_alerts();
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([] {
      for (int n = 0; n < 100; ++n) clsd_alertprintf(8008, "0123456789");
    });
  }
  for (auto& thread : threads) thread.join();
  const std::string all = alerts();
  size_t count = 0;
  // The search includes the line break, so an alert with text of another thread mixed into it is
  // not counted. ++at moves past the last match.
  for (size_t at = 0; (at = all.find("VOREL-8008:0123456789\n", at)) != all.npos; ++at) ++count;
  EXPECT_EQ(count, 800u);
}

TEST_F(Alerts, NeedAPlace) {
  EXPECT_EQ(clsd_alertprintf(8008, "x"), -4);
  start();
  EXPECT_EQ(clsd_alertprintf(8008, "x"), 0);
}

// Turns a stored record into a line. The data is read as a string, which is why the callers pass a
// size that includes the closing zero: 5 for "text".
void word_record(uint32_t id, const void* data, char* output, uint32_t size) {
  put(output, size, format("id %u: %s", id, static_cast<const char*>(data)));
}

TEST_F(Alerts, TraceRecordsWithoutRoomAreLost) {
  start_with_alerts();
  clsdcid* const component = clsdcompreg(nullptr, "TRACER", UINT64_MAX, 4, 0, 0);
  clsdset_trace(component, 1);
  clsdset_trace(clsdallcomp(), 1);
  clsdtrace(component, 1, 4, "text", 5);
  EXPECT_GT(clsd_alertprintf(8008, "the service goes on"), 0);
}

TEST_F(Alerts, TraceRecordsWaitInMemoryUntilTheyAreFlushed) {
  start_with_alerts();
  clsdcid* const component =
      clsdcompreg(nullptr, "TRACER", 640, 4, 0, reinterpret_cast<uint64_t>(word_record));
  clsdset_trace(component, 1);
  clsdset_trace(clsdallcomp(), 1);
  for (uint32_t i = 0; i < 12; ++i) clsdtrace(component, i, 4, "text", 5);
  // The component is registered with level 4, so this record of level 5 is not stored. If it took
  // a place, record 3 would be gone.
  clsdtrace(component, 12, 5, "too detailed", 13);
  clsdflush(component);
  // Ten places, one of them for the time: record 8 was the last before the end, 9 to 11 replaced the first
  // ones.
  const std::string text = read_file(file("test.trc"));
  size_t last = 0;
  // Each record has to stand behind the one before, so the flush writes the oldest first although
  // the newest lie in the first places of the buffer.
  for (const int kept : {3, 4, 5, 6, 7, 8, 9, 10, 11}) {
    const size_t at = text.find(format("id %d: text", kept));
    EXPECT_GT(at, last) << kept;
    last = at;
  }
  EXPECT_EQ(text.find("id 2: text"), text.npos) << text;
  EXPECT_EQ(text.find("too detailed"), text.npos);
}

// Global because the callback is a plain function that gets no context.
std::vector<std::string> texts;

QVX_PRINTF(1, 2) int32_t keep_text(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  texts.push_back(vformat(format, arguments));
  va_end(arguments);
  return 0;
}

TEST_F(Alerts, TraceRecordsGoToTheCallersFunctionInPieces) {
  clsdusrcbk callbacks{};
  callbacks.trace_line = keep_text;
  start(
      0, [] {}, &callbacks);
  // If 640 bytes make ten places, 3200 make fifty: the time and 40 records fit and none is
  // replaced.
  clsdcid* const component = clsdcompreg(nullptr, "TRACER", 3200, 4, 0, 0);
  clsdset_trace(component, 1);
  clsdset_trace(clsdallcomp(), 1);
  for (uint32_t i = 0; i < 40; ++i) clsdtrace(component, i, 4, "text", 5);
  clsdflush(component);
  EXPECT_GT(texts.size(), 1u);
  std::string all;
  for (const std::string& text : texts) {
    EXPECT_LE(text.size(), 1024u);
    all += text;
  }
  EXPECT_EQ(std::count(all.begin(), all.end(), '\n'), 41) << "the time and 40 records";
}

}  // namespace
}  // namespace qvx

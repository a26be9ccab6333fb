/*
 * Drives the logging service through starts, stops, full queues, forks and threads, and checks
 * what reaches its log, its alerts and stderr. A typical test fills a clsdusrcbk with functions of
 * the caller, starts the service with or without a thread of its own, logs, and compares what
 * arrived once clsdterm has returned. Those functions are plain pointers that capture nothing, so
 * they share latches, counters and vectors at namespace scope with the tests. A latch opens only
 * once and some of these variables are not reset, so tests that use the same ones count on a
 * process of their own.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <atomic>
#include <cstdarg>
#include <cstdlib>
#include <latch>
#include <map>
#include <mutex>
#include <thread>

#include "diag/alerts.h"
#include "diag/service_fixture.h"
#include "platform/text.h"
#include "qvx/clsd_alert.h"
#include "qvx/clsd_tools.h"
#include "qvx/clsd_trace.h"
#include "qvx/scls_attribute.h"
#include "support/child.h"

namespace qvx {
namespace {

using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::SizeIs;

class Service_ : public ServiceTest {};

// Used as a pair: the service's thread reports its first line through one and then waits for the
// other, so the test can fill the queue while nothing is taken from it.
std::latch first_line_arrived(1), go_on(1);
std::vector<std::string> writes;

QVX_PRINTF(1, 2) int32_t block_on_first_line(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  writes.push_back(vformat(format, arguments));
  va_end(arguments);
  // Logs from inside when the count of lost lines arrives, which shows that lines are taken again
  // after a loss.
  if (writes.back().starts_with("WARNING")) clsdwrf("noted");
  // Counted after the line was stored, so only the very first call blocks.
  if (writes.size() == 1) {
    first_line_arrived.count_down();
    go_on.wait();
  }
  return 0;
}

TEST_F(Service_, drops_and_counts_lines_that_find_no_room) {
  write_file(file("test.ini"), "logbufsize=4\n");
  clsdusrcbk callbacks{};
  callbacks.log_line = block_on_first_line;
  start(
      CLSD_INIT_THREAD, [this] { clsdset_ifile(file("test.ini").c_str()); }, &callbacks);
  clsdset_buflvl(nullptr, 2);
  clsdwrf("first");
  first_line_arrived.wait();
  // The call answers with a positive number, yet the line must appear neither in the output nor in
  // the number of dropped lines.
  EXPECT_GT(clsdwflv(1, "accepted, but above the log level"), 0);
  // Five lines for the four places set by logbufsize: 0 to 3 wait, and 4 is dropped although its
  // call reports success. The line "first" takes no place, as the thread holds it already.
  for (int i = 0; i < 5; ++i) EXPECT_GT(clsdwrf("%d", i), 0);
  go_on.count_down();
  clsdterm();
  EXPECT_THAT(writes,
              ElementsAre(EndsWith("]first\n"), EndsWith("]0\n"), EndsWith("]1\n"), EndsWith("]2\n"),
                          EndsWith("]3\n"), "WARNING: 1 log messages dropped\n", EndsWith("]noted\n")));
}

TEST_F(Service_, keeps_room_for_what_must_not_be_missed) {
  constexpr int kDetails = 10'000, kNotices = 500;
  clsdusrcbk callbacks{};
  callbacks.log_line = block_on_first_line;
  start(
      CLSD_INIT_THREAD, [] {}, &callbacks);
  // Lets the details pass the log level, so that those missing in the end are missing for lack of
  // room.
  clsdset_loglvl(nullptr, 1);
  clsdwrf("first");
  first_line_arrived.wait();
  for (int i = 0; i < kDetails; ++i) clsdwflv(1, "detail");
  // The details have used up their share of the queue by now, and still none of these may be lost.
  for (int i = 0; i < kNotices; ++i) clsdwrf("notice");
  go_on.count_down();
  clsdterm();
  EXPECT_EQ(std::count_if(writes.begin(), writes.end(),
                          [](const std::string& line) { return line.ends_with("]notice\n"); }),
            kNotices);
  // The warning is the last line but one, because the function answers it with "noted". Of the
  // 10,000 details 4096 found room, which leaves 5904 in the warning.
  EXPECT_EQ(writes.at(writes.size() - 2), format("WARNING: %d log messages dropped\n", kDetails - 4096));
}

std::mutex functions_mutex;  // of functions of the caller that share one

int32_t take_no_alert(const char*, ...) {
  const std::lock_guard lock(functions_mutex);
  return -1;
}

int32_t take_no_line(const char*, ...) {
  const std::lock_guard lock(functions_mutex);
  // Raised while this function holds the mutex that take_no_alert needs as well. Were that
  // function called from in here, the thread would wait for itself, so the alert has to be kept
  // until this one has returned.
  clsd_alertprintf(8008, "no room");
  return -1;
}

// Alerts that are refused go to stderr with their text, lines only as a number. The thread must
// come to its end in spite of the refusals, hence no "giving up".
TEST_F(Service_, tells_all_that_is_not_taken_before_it_stops) {
  clsdusrcbk callbacks{};
  callbacks.alert_line = take_no_alert;
  callbacks.log_line = take_no_line;
  testing::internal::CaptureStderr();
  start(
      CLSD_INIT_THREAD, [] {}, &callbacks);
  for (const char* text : {"one", "two", "three"}) write_alert({}, text);
  clsdwrft("x");
  clsdterm();
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              AllOf(HasSubstr("]one\n"), HasSubstr("]two\n"), HasSubstr("]three\n"),
                    HasSubstr("VOREL-8008:no room\n"), HasSubstr("WARNING: 1 log messages dropped\n"),
                    testing::Not(HasSubstr("giving up"))));
}

TEST_F(Service_, is_started_with_a_log_in_one_call) {
  const std::string directory = file(std::string(150, 'd')), settings = file("test.ini");
  write_file(settings, "comploglvl=ONE:3\n");
  EXPECT_EQ(clsdini(settings.c_str(), directory.c_str(), "own"), 0);
  // The second start finds the service running and answers 1.
  EXPECT_EQ(clsdini(settings.c_str(), directory.c_str(), "own"), 1);
  // Level 3 is let through only because the settings file raised the component ONE to it.
  EXPECT_GT(clsdprintft(clsdcompreg(nullptr, "ONE", 0, 0, 0, 0), 3, "x"), 0);
  EXPECT_THAT(read_file(directory + "/own.log"), EndsWith("]x\n"));
  clsdfinalize(0);

  testing::internal::CaptureStderr();
  // Only the name differs from the call that worked; with 128 characters it is refused. Lines
  // written afterwards get the same -2, not the -4 of a service that is not running.
  EXPECT_EQ(clsdini(settings.c_str(), directory.c_str(), std::string(128, 'n').c_str()), -2);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("CLSD Initialization error: "));
  EXPECT_EQ(clsdwrft("x"), -2);
}

// One pair for the tests whose service must hang in a function of the caller: hangs tells that the
// function was entered, and release_writer lets it return.
std::latch release_writer(1);
std::atomic<bool> hangs = false;

int32_t hang(const char*, ...) {
  hangs = true;
  hangs.notify_all();
  release_writer.wait();
  return 0;
}

// The thread is stuck in hang() until the last line of the test. clsdfinalize must give up on it
// instead of waiting, and the next run has to work beside the old thread without being disturbed
// by it.
TEST_F(Service_, is_stopped_and_started_again_while_its_thread_hangs) {
  clsdusrcbk callbacks{};
  callbacks.log_line = hang;
  start(
      CLSD_INIT_THREAD, [] {}, &callbacks);
  clsdwrft("x");
  testing::internal::CaptureStderr();
  clsdfinalize(0);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("giving up cleanup!"));
  EXPECT_EQ(clsdinited(), 0);
  start(CLSD_INIT_THREAD);
  clsdwrft("new run");
  clsdterm();
  EXPECT_THAT(read_file(file("test.log")), EndsWith("new run\n"));
  release_writer.count_down();
}

TEST_F(Service_, tells_alerts_at_once_that_find_no_room) {
  clsdusrcbk callbacks{};
  callbacks.alert_line = hang;
  testing::internal::CaptureStderr();
  start(
      CLSD_INIT_THREAD, [] {}, &callbacks);
  write_alert({}, "first");
  // Waits until the thread has taken the first alert off the queue and is stuck with it; before
  // that, how much room is left would depend on timing.
  hangs.wait(false);
  for (int i = 0; i < 10'000; ++i) write_alert({}, format("alert %d.", i));
  // Read while the thread still hangs: number 4000 found room and waits, whereas 9999 found none
  // and was told on stderr at once.
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              AllOf(HasSubstr("]alert 9999.\n"), testing::Not(HasSubstr("]alert 4000."))));
  release_writer.count_down();
}

TEST_F(Service_, runs_until_its_last_user_leaves) {
  EXPECT_EQ(clsdinited(), 0);
  uint32_t status = 0;
  EXPECT_EQ(clsdinitx(nullptr, nullptr, nullptr, 0, 0, &status, "A"), 0);
  EXPECT_EQ(clsdinitx(nullptr, nullptr, nullptr, 0, 0, nullptr, "B"), 1);
  clsdtermx("B");
  EXPECT_EQ(clsdinited(), 1);
  // Users are counted, not matched by name, so a name that was never given takes away the last
  // use, that of A.
  clsdtermx("nobody");
  EXPECT_EQ(clsdinited(), 0);
  // One end too many must not bring the count below zero, or the start that follows would not be a
  // full one with the answer 0.
  clsdterm();
  EXPECT_EQ(clsdinitx(nullptr, nullptr, nullptr, 0, 0, &status, "A"), 0) << "a full start again";
}

TEST_F(Service_, is_seen_only_by_the_thread_that_configures_it) {
  int32_t inside = 0, outside = 0, nested = 0;
  start(0, [&] {
    inside = clsdwrft("inside");
    // Joined before the settings are done, so this thread surely logs while the service is still
    // being configured.
    std::thread([&] { outside = clsdwrft("outside"); }).join();
    uint32_t status = 0;
    nested = clsdinitx(nullptr, nullptr, nullptr, 0, 0, &status, "nested");
  });
  EXPECT_GT(inside, 0);
  EXPECT_EQ(outside, -4);
  EXPECT_EQ(nested, 1);
  // The start from inside counted as a second user, so the service outlives this first end and
  // stops at the next.
  clsdterm();
  EXPECT_EQ(clsdinited(), 1);
  clsdtermx("nested");
  EXPECT_EQ(clsdinited(), 0);
  EXPECT_EQ(clsdset_logloc("/", "late", 1), -4);
}

// The only user leaves during the configuration and another one comes. The service must not be
// torn down in between, or the log would lose the place it was given before these settings ran; a
// single end then suffices.
TEST_F(Service_, counts_who_leaves_and_comes_while_it_is_configured) {
  int32_t second = 0;
  start(0, [&] {
    clsdterm();
    uint32_t status = 0;
    second = clsdinitx(nullptr, nullptr, nullptr, 0, 0, &status, "second");
  });
  EXPECT_EQ(second, 1);
  EXPECT_GT(clsdwrft("the log has its place still"), 0);
  clsdtermx("second");
  EXPECT_EQ(clsdinited(), 0);
}

TEST_F(Service_, says_what_is_missing) {
  clsdusrcbk callbacks{};
  // Asks for a log and for alerts, but gives neither functions nor places for them. The start
  // answers 2 and the status has one bit for each output that is missing.
  callbacks.callback_mode = CLSD_OUTPUT_LOG | CLSD_OUTPUT_ALERT;
  uint32_t status = 0;
  EXPECT_EQ(clsdinit(nullptr, nullptr, &callbacks, 0, 0, &status), 2);
  EXPECT_EQ(status, uint32_t(CLSD_STATUS_NO_LOG | CLSD_STATUS_NO_ALERT));
  EXPECT_EQ(clsdinitcheck(&status), 2);
  EXPECT_EQ(clsdwrft("x"), -4);
  EXPECT_EQ(alerts_have_place(), -4);
}

TEST_F(Service_, needs_no_functions_for_outputs_that_have_a_place) {
  clsdusrcbk callbacks{};
  callbacks.callback_mode = CLSD_OUTPUT_LOG | CLSD_OUTPUT_TRACE | CLSD_OUTPUT_ALERT;
  // Provides the places for traces and alerts; the log gets its own from the fixture. With that
  // the same kind of callback_mode is satisfied without any function.
  const auto places = [this] {
    clsdset_traceloc(dir_.path().c_str(), "test", 1);
    clsdset_alertloc(dir_.path().c_str(), "s");
  };
  EXPECT_EQ(start(0, places, &callbacks), 0) << status_;
  EXPECT_GT(clsdwrft("x"), 0);
  EXPECT_EQ(alerts_have_place(), 1);
  clsdtrace(nullptr, 1, 0, "text", 5);
  clsdflush(nullptr);
  EXPECT_THAT(read_file(file("test.trc")), HasSubstr(" default "));
}

TEST_F(Service_, writes_alerts_that_no_text_can_forge) {
  for (const uint32_t flags : {0, CLSD_INIT_THREAD}) {
    std::filesystem::remove(file("alerts.log"));
    start(flags, [this] {
      clsdset_alertloc(dir_.path().c_str(), "s");
      clsdset_procname("p");
    });
    // The text tries to start a second alert on a new line. Four spaces are put after its line
    // end, so that this line cannot be mistaken for a real alert.
    const int32_t length = write_alert({false, "VOREL", 7}, "one\n[p(1)]VOREL-0008:\ttwo");
    write_alert({}, std::string(2000, 'x'));
    clsdterm();
    std::string log = read_file(file("alerts.log"));
    log.erase(0, log.find('\n') + 1);
    // On Linux the main thread has the number of its process. The alert must name the thread that
    // raised it, also when the service's own thread writes it.
    const std::string tid = std::to_string(::getpid());
    const std::string first = "[p(" + tid + ")]VOREL-0007:one\n    [p(1)]VOREL-0008:\ttwo";
    EXPECT_EQ(log.substr(0, first.size() + 1), first + "\n");
    EXPECT_EQ(length, int32_t(first.size()));
    // The first alert with its line end, then 1024 characters for the one that was cut, line end
    // included, and 31 for the warning: 30 characters and a line end.
    EXPECT_EQ(log.size(), first.size() + 1 + 1024 + 31);
    EXPECT_THAT(log, EndsWith("xxx\nWARNING:Alert message too long\n"));
  }
}

TEST_F(Service_, names_who_is_left_when_it_is_finalized) {
  start(CLSD_INIT_THREAD);
  uint32_t status = 0;
  clsdinitx(nullptr, nullptr, nullptr, 0, 0, &status, "second");
  clsdwrft("last line");
  // Ends the service although two users are left, and names them with the latest first. The
  // fixture's start gave no name, hence DeFaUlt.
  clsdfinalize(1);
  EXPECT_THAT(
      read_file(file("test.log")),
      HasSubstr("last line\nTermination call missing [second] !!\nTermination call missing [DeFaUlt] !!\n"
                "Component [allcomp] still registered after CLSD termination\n"));
  EXPECT_EQ(clsdinited(), 0);
}

TEST_F(Service_, is_a_new_one_in_a_forked_child) {
  start(CLSD_INIT_THREAD);
  clsdwrft("parent");
  // A fork copies only the thread that calls it, so the child has no thread to write its lines. It
  // must find the service not running, -4, until it starts one of its own.
  Child child([this] {
    const int32_t before = clsdwrft("lost");
    start();
    clsdwrft("child");
    clsdterm();
    return before == -4 ? 0 : 1;
  });
  EXPECT_EQ(child.wait(), 0);
  clsdterm();
  EXPECT_THAT(read_file(file("test.log")), AllOf(HasSubstr("]parent\n"), HasSubstr("]child\n")));
}

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
/// Some of these workers find the C library's list of exit functions locked for ever.
TEST_F(Service_, starts_in_workers_whose_server_was_registering_exit_functions) {
  Child server([this] {
    start(CLSD_INIT_THREAD);
    const std::jthread registering([](const std::stop_token& end) {
      while (!end.stop_requested()) std::atexit([] {});
    });
    for (int i = 0; i < 20; ++i) {
      // The alarm ends a worker that still hangs after 10 seconds; its wait() is then not 0 and
      // the server reports 1.
      Child worker([this] {
        ::alarm(10);
        start(CLSD_INIT_THREAD);
        return 0;
      });
      if (worker.wait() != 0) return 1;
    }
    return 0;
  });
  EXPECT_EQ(server.wait(), 0);
}
#endif

TEST_F(Service_, may_be_started_and_stopped_while_others_log) {
  std::atomic<bool> done{false};
  std::atomic<int> written{0};
  std::vector<std::thread> writers;
  for (int i = 0; i < 3; ++i) {
    writers.emplace_back([&] {
      while (!done) {
        // Counts only what the service accepted; between two runs the calls are refused and add
        // nothing.
        if (clsdwrft("<line>") > 0) ++written;
        clsdcompreg("x", "OTHER", 0, 0, 0, 0);
      }
    });
  }
  for (int run = 0; run < 60; ++run) {
    start(run % 2 ? CLSD_INIT_THREAD : 0, [] { clsdset_procname("p"); });
    // Every run has to take 20 more lines before it is stopped, so that the end falls among busy
    // writers.
    const int before = written;
    while (written < before + 20) std::this_thread::yield();
    raise_alert(1, {"x"});
    clsdterm();
  }
  done = true;
  for (std::thread& writer : writers) writer.join();
  std::ifstream log(file("test.log"));
  int lines = 0;
  for (std::string line; std::getline(log, line);) {
    int dropped = 0;
    std::sscanf(line.c_str(), "WARNING: %d log messages dropped", &dropped);
    // A written line counts as one and a warning as the number it names. If 95 lines are written
    // and a warning speaks of 5, that makes 100, which must equal the number accepted.
    lines += line.ends_with("]<line>") + dropped;
  }
  EXPECT_EQ(lines, written);
}

TEST_F(Service_, belongs_to_one_thread_in_a_server_host) {
  sscoreserverflag = 1;
  start(CLSD_INIT_THREAD);
  // Has to start a service for itself before it can log. It ends without clsdterm, so the end of
  // the thread must close that service, which the line about the missing termination shows.
  std::thread([this] {
    EXPECT_EQ(clsdwrft("lost"), -4);
    start(CLSD_INIT_THREAD);
    clsdwrft("other");
  }).join();
  clsdwrft("mine");
  clsdterm();
  EXPECT_THAT(read_file(file("test.log")),
              AllOf(HasSubstr("]other\nTermination call missing [DeFaUlt] !!\n"), HasSubstr("]mine\n")));
}

TEST_F(Service_, of_a_thread_is_not_ended_by_a_forked_child) {
  sscoreserverflag = 1;
  start(CLSD_INIT_THREAD);
  Child child([this] {
    start();
    clsdwrft("child");
    // Leaves through the exit functions and the destruction of thread-local objects, where a
    // service copied from the parent could be ended by mistake. The return below is not reached.
    std::exit(0);
    return 1;
  });
  EXPECT_EQ(child.wait(), 0);
  clsdwrft("parent");
  clsdterm();
  EXPECT_THAT(read_file(file("test.log")),
              AllOf(HasSubstr("]child\nTermination call missing [DeFaUlt] !!\n"), EndsWith("]parent\n")));
}

int calls_of_functions = 0;

/// Does all that could lead back to a function of the caller.
void log_everything() {
  // Stops a recursion without end, so that the test fails by its count and not by running out of
  // stack.
  if (++calls_of_functions > 100) return;
  clsdwrft("from inside");
  clsd_alertprintf(8008, "from inside");
  clsdtrace(nullptr, 1, 0, "text", 5);
  clsdflush(nullptr);
}

int32_t log_while_logging(const char*, ...) {
  log_everything();
  return 0;
}

TEST_F(Service_, comes_back_only_once_to_functions_of_the_caller_that_log) {
  const struct {
    const char* name;
    void (*set)(clsdusrcbk&);
    void (*call)();
    // Holds for rows that give no number: the call made by the test, and one more for what the
    // function itself logged.
    int calls = 2;
  } cases[] = {
      {"log_line", [](clsdusrcbk& own) { own.log_line = log_while_logging; }, [] { clsdwrft("x"); }},
      {"log_line and alert_line", [](clsdusrcbk& own) { own.log_line = own.alert_line = log_while_logging; },
       [] { clsdwrft("x"); }, 9},
      {"alert_line", [](clsdusrcbk& own) { own.alert_line = log_while_logging; },
       [] { clsd_alertprintf(8008, "x"); }},
      {"trace_line", [](clsdusrcbk& own) { own.trace_line = log_while_logging; },
       [] { clsdtrace(nullptr, 1, 0, "text", 5), clsdflush(nullptr); }},
      {"binary_trace",
       [](clsdusrcbk& own) {
         own.binary_trace = [](const char*, uint32_t, uint32_t, const void*, int32_t) { log_everything(); };
       },
       [] { clsdtrace(nullptr, 1, 0, "text", 5); }},
      {"flush",
       [](clsdusrcbk& own) {
         own.binary_trace = [](const char*, uint32_t, uint32_t, const void*, int32_t) {};
         own.flush = [](const char*, uint32_t) { log_everything(); };
       },
       [] { clsdflush(nullptr); }},
  };
  for (const uint32_t flags : {CLSD_INIT_THREAD, 0}) {  // the second run has no thread, though the first had
    for (const auto& row : cases) {
      calls_of_functions = 0;
      clsdusrcbk callbacks{};
      row.set(callbacks);
      start(
          flags, [] {}, &callbacks);
      row.call();
      // Ends the service before the count is read, so that calls still waiting for its thread are
      // included.
      clsdterm();
      EXPECT_EQ(calls_of_functions, row.calls) << row.name;
    }
  }
}

bool share_lock, has_spoken;
int32_t results_inside[2];

int32_t log_and_alert_once(const char*, ...) {
  // Not locked at first, because only runs with a thread may hold the mutex here. Without one the
  // service comes back to this function from within it, and a second lock by the same thread would
  // hang.
  std::unique_lock lock(functions_mutex, std::defer_lock);
  if (share_lock) lock.lock();
  // Only the first call finds false here and speaks; the calls it causes return at once, which
  // ends the chain.
  if (std::exchange(has_spoken, true)) return 0;
  results_inside[0] = clsdwrft("from inside");
  results_inside[1] = clsd_alertprintf(8008, "from inside");
  return 0;
}

TEST_F(Service_, takes_lines_and_alerts_from_functions_that_come_back_once) {
  const struct {
    const char* name;
    void (*set)(clsdusrcbk&);
    bool writes_alerts;
  } cases[] = {
      {"log_line", [](clsdusrcbk& own) { own.log_line = log_and_alert_once; }, true},
      {"alert_line", [](clsdusrcbk& own) { own.alert_line = log_and_alert_once; }, false},
      {"both", [](clsdusrcbk& own) { own.log_line = own.alert_line = log_and_alert_once; }, false},
  };
  for (const uint32_t flags : {0, CLSD_INIT_THREAD}) {
    for (const auto& row : cases) {
      share_lock = flags & CLSD_INIT_THREAD;  // else they are called from inside
      has_spoken = false;
      std::fill_n(results_inside, 2, 0);
      clsdusrcbk callbacks{};
      row.set(callbacks);
      start(
          flags, [this] { clsdset_alertloc(dir_.path().c_str(), "s"); }, &callbacks);
      callbacks.log_line ? clsdwrft("x") : clsd_alertprintf(8008, "x");
      clsdterm();
      EXPECT_GT(results_inside[0], 0) << row.name;
      EXPECT_GT(results_inside[1], 0) << row.name;
      // True only for the row without alert_line, where the alert raised from inside has to go to
      // the file.
      if (row.writes_alerts) {
        EXPECT_THAT(read_file(file("alerts.log")), EndsWith("VOREL-8008:from inside\n"));
      }
    }
  }
}

bool has_room;
int tries = 0;

int32_t make_room(const char*, ...) { return has_room = true, 0; }

// Refuses the line until make_room has been called, which the alert raised here brings about. The
// service must deliver that alert before it offers the line again: the first try fails and the
// second succeeds. Trying again too early would make it three or more.
int32_t ask_for_room(const char*, ...) {
  ++tries;
  if (has_room) return 0;
  clsd_alertprintf(8008, "no room");
  return -1;
}

TEST_F(Service_, hears_a_function_of_the_caller_out_before_it_tries_again) {
  clsdusrcbk callbacks{};
  callbacks.log_line = ask_for_room;
  callbacks.alert_line = make_room;
  start(
      CLSD_INIT_THREAD, [] {}, &callbacks);
  clsdwrft("x");
  clsdterm();
  EXPECT_EQ(tries, 2);
}

std::vector<std::thread::id> callers;

/// Has no lock, and takes long.
int32_t say_much(const char*, ...) {
  callers.push_back(std::this_thread::get_id());
  if (callers.size() > 1) return 0;
  for (int i = 0; i < 5000; ++i) clsdwrft("x");
  // Keeps the service's thread busy while the test goes on to clsdterm, which must wait for it and
  // not call the functions in its own thread.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  return 0;
}

TEST_F(Service_, calls_functions_of_the_caller_in_its_thread_only) {
  clsdusrcbk callbacks{};
  callbacks.log_line = say_much;
  callbacks.binary_trace = [](const char*, uint32_t, uint32_t, const void*, int32_t) { clsdwrft("x"); };
  start(
      CLSD_INIT_THREAD, [] {}, &callbacks);
  clsdfflush(1);  // the thread works
  clsdtrace(nullptr, 1, 0, "text", 5);
  clsdterm();
  // The function for traces logs one line, the first call of say_much logs 5000 more, and the
  // later calls log nothing: 5001 calls, all from one thread.
  EXPECT_THAT(callers, AllOf(SizeIs(5001), Each(callers.at(0))));
}

int32_t log_an_alert(const char*, ...) { return clsdwrft("an alert"); }

// Without a thread the function runs inside clsd_alertprintf. Its line must reach the log although
// the service is in the middle of an alert.
TEST_F(Service_, takes_log_lines_from_the_callers_function_for_alerts) {
  clsdusrcbk callbacks{};
  callbacks.alert_line = log_an_alert;
  start(
      0, [] {}, &callbacks);
  clsd_alertprintf(8008, "x");
  EXPECT_THAT(read_file(file("test.log")), EndsWith("]an alert\n"));
}

// What init returns is handed to the other file functions as their context, and here that is
// simply init_argument.
void* hold_functions(void* argument) { return argument; }

TEST_F(Service_, writes_through_the_file_functions_of_the_caller) {
  static std::vector<std::string> calls;
  clsdusrcbk callbacks{};
  callbacks.files.init = hold_functions;
  callbacks.files.init_argument = &calls;
  callbacks.files.open = [](void* context, const char* name, int32_t*) -> void* {
    calls.push_back(std::string("open ") + name);
    return context;
  };
  callbacks.files.close = [](void*, void*) -> int32_t { return calls.push_back("close"), 0; };
  callbacks.files.write = [](void*, void*, const char* text, size_t* length, uint32_t) -> int32_t {
    // A write runs within the service, so logging from it is refused with -4. If it were accepted,
    // a ! would be added and the comparison below would fail.
    const bool refused = clsdwrft("from inside") == -4;
    // Keeps what follows the last ], the message without what stands before it. Where there is
    // none, rfind gives npos and adding 1 makes it 0, so the whole text stays.
    calls.push_back(std::string(text, *length).substr(std::string(text).rfind(']') + 1) +
                    (refused ? "" : "!"));
    return 0;
  };
  // The answers stay the same after a rename. So test.l02 is free for the first move, but test.l01
  // still counts as there and is deleted before test.log takes its name.
  callbacks.files.exists = [](void*, const char* name) -> int32_t { return std::string(name) != "test.l02"; };
  callbacks.files.remove = [](void*, const char* name) -> int32_t {
    return calls.push_back("delete " + std::string(name)), 0;
  };
  callbacks.files.rename = [](void*, const char* from, const char* to) -> int32_t {
    calls.push_back(std::string(from) + " to " + to);
    return 0;
  };
  // Both lines do not fit into 60 bytes together, so the log is rolled over before the second.
  start(
      0, [] { clsdset_logrollover(2), clsdset_maxlogfilesz(60); }, &callbacks);
  EXPECT_EQ(clsdget_usrfsctx(), &calls);
  clsdwrft("one");
  clsdwrft("two");
  clsdterm();
  EXPECT_THAT(calls, ElementsAre("open test.log", "one", "close", "test.l01 to test.l02", "delete test.l01",
                                 "test.log to test.l01", "open test.log", "two", "close"));
}

/// Files of the caller, by name, and how they fail.
struct CallersFiles {
  std::map<std::string, std::string> files;
  std::string unmovable;
  size_t most_at_once = std::string::npos;
};

// Plays a disk in memory: the context is the CallersFiles, and an open file is a pointer to its
// text in the map. A std::map does not move its elements when others are added, so the pointer
// holds until that file is erased. The object given must live until the service has ended.
clsdusrcbk functions_for(CallersFiles& files) {
  clsdusrcbk callbacks{};
  callbacks.files.init = hold_functions;
  callbacks.files.init_argument = &files;
  callbacks.files.open = [](void* context, const char* name, int32_t*) -> void* {
    return &static_cast<CallersFiles*>(context)->files[name];
  };
  callbacks.files.close = [](void*, void*) -> int32_t { return 0; };
  callbacks.files.write = [](void* context, void* file, const char* text, size_t* length,
                             uint32_t) -> int32_t {
    const size_t room = static_cast<CallersFiles*>(context)->most_at_once;
    const bool is_whole = *length <= room;
    *length = std::min(*length, room);
    // Lines come without their end, so it is added here, but only when the rest was taken whole.
    // With 7 at once, 20 characters go as 7, 7 and 6, and the line end follows the last part.
    static_cast<std::string*>(file)->append(text, *length).append(is_whole ? "\n" : "");
    return 0;
  };
  callbacks.files.exists = [](void* context, const char* name) -> int32_t {
    return static_cast<CallersFiles*>(context)->files.contains(name);
  };
  callbacks.files.remove = [](void* context, const char* name) -> int32_t {
    return static_cast<CallersFiles*>(context)->files.erase(name) ? 0 : -1;
  };
  callbacks.files.rename = [](void* context, const char* from, const char* to) -> int32_t {
    auto& [files, unmovable, room] = *static_cast<CallersFiles*>(context);
    // Refuses to move this one file and changes nothing, so its text is lost only if the service
    // itself removes or overwrites it.
    if (from == unmovable) return -1;
    files[to] = files[from];
    files.erase(from);
    return 0;
  };
  return callbacks;
}

TEST_F(Service_, removes_no_file_of_the_caller_that_cannot_be_moved) {
  for (const char* const unmovable : {"test.l02", "test.l01", "test.log"}) {
    // All copies that the rollover may keep are there from the start. Only the oldest, test.l03,
    // may give way, so its text is the one not looked for below.
    CallersFiles own{{{"test.l03", "old"}, {"test.l02", "<2>"}, {"test.l01", "<1>"}, {"test.log", "<0>"}},
                     unmovable};
    const clsdusrcbk callbacks = functions_for(own);
    start(
        0, [] { clsdset_logrollover(3), clsdset_maxlogfilesz(60); }, &callbacks);
    for (int i = 0; i < 4; ++i) clsdwrf("new");
    clsdterm();
    std::string all;
    for (const auto& [name, text] : own.files) all += text;
    for (const char* const text : {"<0>", "<1>", "<2>", "]new\n"})
      EXPECT_THAT(all, HasSubstr(text)) << unmovable;
  }
}

TEST_F(Service_, goes_on_where_a_write_of_the_caller_has_stopped) {
  CallersFiles own;
  own.most_at_once = 7;
  const clsdusrcbk callbacks = functions_for(own);
  start(
      0, [] {}, &callbacks);
  clsdwrf("a line of some length");
  clsdwrf("next");
  clsdterm();
  EXPECT_THAT(own.files["test.log"], AllOf(HasSubstr("]a line of some length\n["), EndsWith("]next\n")));
}

TEST_F(Service_, takes_a_write_of_the_caller_that_leaves_no_length_as_done) {
  CallersFiles own;
  clsdusrcbk callbacks = functions_for(own);
  callbacks.files.write = [](void*, void* file, const char* text, size_t* length, uint32_t) -> int32_t {
    // Takes the whole text but leaves 0 as the length. Read literally this means that nothing was
    // written, and the line would be offered again and again.
    static_cast<std::string*>(file)->append(text, std::exchange(*length, 0)).append("\n");
    return 0;
  };
  start(
      CLSD_INIT_THREAD, [] {}, &callbacks);
  clsdwrf("one");
  clsdwrf("two");
  clsdterm();
  const std::string& log = own.files["test.log"];
  EXPECT_THAT(log, AllOf(HasSubstr("]one\n"), EndsWith("]two\n")));
  // Three line ends, for the two lines of the test and one more from the service, show that
  // nothing was written twice.
  EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 3) << log;
}

TEST_F(Service_, says_that_its_thread_cannot_open_files) {
  const auto configure = [](void*, uint32_t, uint32_t) {
    // A single | makes sure that both places are set, whatever the first call answers. No
    // directory can be made under /proc, so opening fails only later, when there is something to
    // write.
    return clsdset_logloc("/proc/none", "test", 1) | clsdset_alertloc("/proc/none", "s");
  };
  ASSERT_EQ(clsdinit(configure, nullptr, nullptr, CLSD_INIT_THREAD, 0, &status_), 0);
  testing::internal::CaptureStderr();
  EXPECT_EQ(clsdwrf("x"), -8);
  EXPECT_EQ(clsd_alertprintf(8008, "x"), 0);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("(:CLSD00157:)"));
}

/// The caller may give up the right to change the file next.
TEST_F(Service_, with_a_thread_has_changed_the_rights_of_its_log_when_told_so) {
  start(CLSD_INIT_THREAD);
  for (const uint16_t group : {0, 4, 0, 4, 0}) {
    // Gives the thread a backlog, so that the new rights are asked for while it is writing; they
    // must be in force when clsdset_logperm returns.
    for (int i = 0; i < 1000; ++i) clsdwrf("the thread has something to do");
    clsdset_logperm(6, group, 0);
    struct stat status {};
    ASSERT_EQ(::stat(file("test.log").c_str(), &status), 0);
    // The group's digit sits three bits higher: 4 becomes 040, which makes 0640, and 0 leaves
    // 0600.
    EXPECT_EQ(status.st_mode & 0777, 0600u | unsigned(group) << 3);
  }
}

/// The disk is played by functions of the caller, which hang from the first one on.
TEST_F(Service_, with_a_thread_lets_nobody_wait_for_the_disk) {
  CallersFiles own;
  clsdusrcbk callbacks = functions_for(own);
  callbacks.files.open = [](void* context, const char* name, int32_t*) -> void* {
    // Blocks the thread in its very first open, before any line is written.
    release_writer.wait();
    return &static_cast<CallersFiles*>(context)->files[name];
  };
  start(
      CLSD_INIT_THREAD, [this] { clsdset_alertloc(dir_.path().c_str(), "s"); }, &callbacks);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_GT(clsdwrf("first"), 0);
  EXPECT_GT(clsd_alertprintf(8008, "first"), 0);
  clsdcwe("a complaint");
  clsdset_maxlogfilesz(1000);
  clsdset_maxtrcfilesz(1000);
  clsdset_logperm(6, 0, 0);
  clsdset_trcperm(6, 0, 0);
  char name[300];
  EXPECT_GT(clsdget_logname(name, sizeof name), 0);
  EXPECT_GT(clsdget_alertdir(name, sizeof name), 0);
  // Nothing can be written yet, so this flush has to come back when its time is up.
  clsdfflush_to(4, 100);
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(2));
  // Opened only after the time was taken, so none of the calls above can have waited for the disk.
  // The lines they left behind must then still arrive.
  release_writer.count_down();
  clsdterm();
  EXPECT_THAT(own.files["test.log"], AllOf(HasSubstr("]first\n"), EndsWith("a complaint\n")));
  EXPECT_THAT(own.files["alerts.log"], EndsWith("VOREL-8008:first\n"));
}

}  // namespace
}  // namespace qvx

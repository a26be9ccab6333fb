#include <gmock/gmock.h>
#include <sys/time.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <list>
#include <thread>

#include "base/assertion.h"
#include "diag/service_fixture.h"
#include "qvx/clsd_alert.h"
#include "qvx/clsk_try.h"
#include "qvx/scls_node.h"
#include "support/child.h"

namespace qvx {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

using std::chrono::milliseconds;
using std::chrono::seconds;
using std::chrono::steady_clock;

/// How a process ends that has no time for exit().
struct End {
  const char* name;
  void (*end)();
  int result;
};
void PrintTo(const End& end, std::ostream* out) { *out << end.name; }

constexpr int kAborted = 128 + SIGABRT;

class LastLines : public ServiceTest {
 protected:
  void start_with_thread(const clsdusrcbk* callbacks = nullptr) {
    start(
        CLSD_INIT_THREAD, [this] { clsdset_alertloc(dir_.path().c_str(), "s"); }, callbacks);
  }
};

class LastLinesOf : public LastLines, public testing::WithParamInterface<End> {};

TEST_P(LastLinesOf, are_written) {
  for (int i = 0; i < 10; ++i) {
    std::filesystem::remove(file("test.log"));
    std::filesystem::remove(file("alerts.log"));
    Child child([this] {
      start_with_thread();
      clsdwrf("the reason");
      clsd_alertprintf(8008, "the alert");
      GetParam().end();
      return 1;
    });
    EXPECT_EQ(child.wait(), GetParam().result);
    EXPECT_THAT(read_file(file("test.log")), EndsWith("]the reason\n"));
    EXPECT_THAT(read_file(file("alerts.log")), EndsWith("VOREL-8008:the alert\n"));
  }
}

INSTANTIATE_TEST_SUITE_P(Ends, LastLinesOf,
                         testing::Values(End{"exit_fast", [] { scls_exit_fast(7); }, 7},
                                         End{"abort", [] { scls_abort(); }, kAborted},
                                         End{"assertion", [] { assertion_failed("x", "test", 1); }, kAborted},
                                         End{"panic", [] { clskGoPanic("x", "test", "1"); }, kAborted}),
                         [](const auto& info) { return info.param.name; });

int32_t hang(const char*, ...) {
  std::this_thread::sleep_for(seconds(60));
  return 0;
}

int32_t panic(const char*, ...) { assertion_failed("x", "test", 1); }

TEST_F(LastLines, hold_up_no_end_for_long) {
  const struct {
    clsdlinefn function;
    int result;
  } cases[] = {{hang, 7}, {panic, kAborted}};
  for (const auto& row : cases) {
    const auto began = steady_clock::now();
    Child child([&] {
      clsdusrcbk callbacks{};
      callbacks.log_line = row.function;
      start_with_thread(&callbacks);
      clsdwrf("x");
      scls_exit_fast(7);
      return 1;
    });
    EXPECT_EQ(child.wait(), row.result);
    EXPECT_LT(steady_clock::now() - began, seconds(10));
  }
}

int32_t log_twice_then_end(const char*, ...) {
  static int calls = 0;
  if (++calls == 2) std::exit(7);
  clsdwrf("the reason");
  clsdwrf("last words");
  return 0;
}

TEST_F(LastLines, of_a_function_that_ends_the_process_are_told) {
  const auto began = steady_clock::now();
  Child child([this] {
    if (!std::freopen(file("errors").c_str(), "w", stderr)) return 1;
    clsdusrcbk callbacks{};
    callbacks.log_line = log_twice_then_end;
    start_with_thread(&callbacks);
    clsdwrf("x");
    std::this_thread::sleep_for(seconds(20));
    return 1;
  });
  EXPECT_EQ(child.wait(), 7);
  EXPECT_LT(steady_clock::now() - began, seconds(3));
  EXPECT_THAT(read_file(file("errors")), EndsWith("]last words\n"));
}

int32_t take(const char*, ...) { return 0; }
int32_t refuse(const char*, ...) { return -1; }

std::string own_file;
std::atomic<bool> opens_file = false;

int32_t write_to_own_file(const char*, ...) {
  static std::ofstream file = [] {
    opens_file = true;
    std::this_thread::sleep_for(milliseconds(10));
    return std::ofstream(own_file, std::ios::app);  // closed by exit()
  }();
  std::this_thread::sleep_for(milliseconds(10));
  file << "x" << std::flush;
  return 0;
}

TEST_F(LastLines, come_before_exit_destroys_what_their_function_keeps) {
  Child child([this] {
    own_file = file("own");
    clsdusrcbk callbacks{};
    callbacks.log_line = take;
    start_with_thread(&callbacks);
    clsdwrf("of an earlier run, with another function");
    clsdterm();
    callbacks.log_line = write_to_own_file;
    start_with_thread(&callbacks);
    clsdwrf("first");
    clsdfflush(4);
    for (int i = 0; i < 3; ++i) clsdwrf("last");
    std::exit(0);
    return 1;
  });
  EXPECT_EQ(child.wait(), 0);
  EXPECT_EQ(read_file(file("own")), "xxxx");
}

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(LastLines, of_a_worker_come_when_it_was_forked_during_the_first_call_of_their_function) {
  Child server([this] {
    own_file = file("own");
    clsdusrcbk callbacks{};
    callbacks.log_line = write_to_own_file;
    start_with_thread(&callbacks);
    clsdwrf("starting");
    while (!opens_file) std::this_thread::yield();
    Child worker([&]() -> int {
      start_with_thread(&callbacks);
      for (int i = 0; i < 3; ++i) clsdwrf("last");
      std::exit(0);
    });
    return worker.wait();
  });
  EXPECT_EQ(server.wait(), 0);
  EXPECT_EQ(read_file(file("own")), "xxxx");
}
#endif

TEST_F(LastLines, are_counted_when_exit_has_no_time_to_offer_them_again_and_again) {
  constexpr int kMoreThanOneWrite = 2000;
  Child child([this] {
    if (!std::freopen(file("errors").c_str(), "w", stderr)) return 1;
    clsdusrcbk callbacks{};
    callbacks.log_line = refuse;
    start_with_thread(&callbacks);
    for (int i = 0; i < kMoreThanOneWrite; ++i) clsdwrf("x");
    std::exit(0);
    return 1;
  });
  EXPECT_EQ(child.wait(), 0);
  EXPECT_EQ(read_file(file("errors")), "WARNING: 2000 log messages dropped\n");
}

int32_t stay_in_one_thread(const char*, ...) {
  static const std::thread::id first = std::this_thread::get_id();
  if (std::this_thread::get_id() != first) std::_Exit(1);
  return 0;
}

/// The function may have no lock, and other threads may log until that exit handler has ended them.
TEST_F(LastLines, of_an_exit_handler_come_from_the_same_thread_as_all_others) {
  Child child([this] {
    clsdusrcbk callbacks{};
    callbacks.log_line = stay_in_one_thread;
    start_with_thread(&callbacks);
    std::atexit([] { clsdwrf("late"); });
    clsdwrf("first");
    clsdfflush(4);
    std::exit(0);
    return 1;
  });
  EXPECT_EQ(child.wait(), 0);
}

/// The signal comes while the thread logs, perhaps with a lock of the log held.
TEST_F(LastLines, can_be_those_of_a_thread_that_a_signal_has_interrupted) {
  constexpr int kProcesses = 20;
  const auto began = steady_clock::now();
  std::list<Child> children;
  for (int i = 0; i < kProcesses; ++i) {
    children.emplace_back([&] {
      start(i % 2 ? CLSD_INIT_THREAD : 0);
      std::signal(SIGALRM, [](int) { clsdfflush_to(4, 100), scls_exit_fast(7); });
      const itimerval soon{{}, {0, 20'000 + 100 * i}};
      ::setitimer(ITIMER_REAL, &soon, nullptr);
      while (true) clsdwrf("x");
      return 1;
    });
  }
  for (Child& child : children) EXPECT_EQ(child.wait(), 7);
  EXPECT_LT(steady_clock::now() - began, seconds(20));
}

}  // namespace
}  // namespace qvx

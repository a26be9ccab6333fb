// Lines per second that reach the log file, beside a plain write of the same bytes and beside spdlog; and
// what a line costs that no level wants. `logging [directory]` writes there, else in the temporary directory.

#include <fcntl.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "diag/tracer.h"
#include "qvx/clsd.h"
#include "qvx/clsd_service.h"
#include "qvx/clsd_settings.h"

namespace {

using Seconds = std::chrono::duration<double>;

// Shared out among the threads: 8 of them write 100,000 lines each.
constexpr int kLines = 800'000;
constexpr int kRounds = 5;
// Set in main() before anything is measured. It is global because the configuring function has no
// captures to carry it.
std::string directory;

// All ways of writing must end up in this one file, which measure() removes, reads and counts.
std::string log_path() { return directory + "/bench.log"; }

// Returns when all threads are done, so `write` may hold references to the caller's locals. The
// number of threads should divide kLines, or the remainder isn't written.
void on_threads(int threads, const std::function<void(int thread, int line)>& write) {
  std::vector<std::thread> writers;
  for (int thread = 0; thread < threads; ++thread) {
    // `thread` is copied, as the loop goes on changing its own.
    writers.emplace_back([&, thread] {
      for (int line = 0; line < kLines / threads; ++line) write(thread, line);
    });
  }
  for (std::thread& writer : writers) writer.join();
}

void log_lines(int threads, uint32_t flags) {
  // Has no captures, so that it can be passed as a plain function pointer.
  const auto configure = [](void*, uint32_t, uint32_t) -> int32_t {
    std::ofstream(directory + "/bench.ini") << "logbufsize=" << kLines << "\n";
    clsdset_ifile((directory + "/bench.ini").c_str());
    return clsdset_logloc(directory.c_str(), "bench", 1);
  };
  uint32_t status = 0;
  clsdinit(configure, nullptr, nullptr, flags, 0, &status);
  clsdcid* const component = clsdcompreg(nullptr, "BENCH", 0, 0, 3, 0);
  on_threads(threads, [component](int thread, int line) {
    clsdprintft(component, 1, "request %d of thread %d was answered in time", line, thread);
  });
  // Part of the timed work, and done before measure() reads the file.
  clsdterm();
}

void write_plainly(int threads) {
  // O_APPEND puts each write at the end, so threads that share the descriptor don't overwrite each
  // other.
  const int file = ::open(log_path().c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
  // Has to end with the words that measure() looks for, like the lines of the other loggers.
  const std::string text =
      "2026-01-01 12:00:00.000: [   BENCH][1234567]request 123456 of thread 1 was answered in time\n";
  on_threads(threads, [&](int, int) {
    if (::write(file, text.data(), text.size()) < 0) std::abort();
  });
  ::close(file);
}

void log_with_spdlog(int threads) {
  const auto log = spdlog::basic_logger_mt("BENCH", log_path());
  log->set_pattern("%Y-%m-%d %H:%M:%S.%e: [%8n][%t]%v");
  on_threads(threads, [&](int thread, int line) {
    log->info("request {} of thread {} was answered in time", line, thread);
  });
  // Takes the name out of spdlog's registry, since a second logger called "BENCH" would throw in
  // the next round. The last reference goes with `log`, which closes the file.
  spdlog::drop_all();
}

/// Million lines in the file per second, the best of some rounds.
double measure(const std::function<void()>& write) {
  double best = 0;
  for (int round = 0; round < kRounds; ++round) {
    std::filesystem::remove(log_path());
    // The clock covers the writing, not the counting below.
    const auto start = std::chrono::steady_clock::now();
    write();
    const Seconds time = std::chrono::steady_clock::now() - start;
    std::ifstream log(log_path());
    int written = 0;
    // Counts what arrived, not what was asked for, so lost lines lower the figure. 800,000 lines
    // in 0.5 s give 1.6.
    for (std::string line; std::getline(log, line);) written += line.ends_with("was answered in time");
    best = std::max(best, written / time.count() / 1e6);
  }
  return best;
}

double nanoseconds_of_unwanted_line() {
  // All zero and never registered, so that level 4 is not wanted and the loop measures the test
  // alone.
  clsdcid component{};
  constexpr int kCalls = 200'000'000;
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kCalls; ++i) {
    if (qvx::wants(&component, 4)) clsdprintft(&component, 4, "%d", i);
  }
  // 0.2 s for 200 million calls is 1 ns each.
  return Seconds(std::chrono::steady_clock::now() - start).count() / kCalls * 1e9;
}

}  // namespace

int main(int count, char** arguments) {
  // A new folder inside the given one, so that the removal at the end leaves the user's other
  // files alone.
  std::string name =
      std::string(count > 1 ? arguments[1] : std::filesystem::temp_directory_path()) + "/logging-XXXXXX";
  if (!::mkdtemp(name.data())) return 1;
  directory = name;
  std::printf("million lines per second (share of plain write)\n%38s%20s\n", "1 thread", "8 threads");
  double plain[2];
  const auto report = [&](const char* what, const std::function<void(int threads)>& write) {
    std::printf("%-24s", what);
    for (const int threads : {1, 8}) {
      const double speed = measure([&] { write(threads); });
      // One base for each number of threads. The plain write has to be reported first, because it
      // sets them; 1.5 against a base of 3 prints as 0.50.
      double& base = plain[threads == 8];
      if (what == std::string_view("plain write")) base = speed;
      std::printf("%10.2f (%.2f)   ", speed, speed / base);
    }
    std::printf("\n");
  };
  report("plain write", write_plainly);
  report("direct", [](int threads) { log_lines(threads, 0); });
  report("through the thread", [](int threads) { log_lines(threads, CLSD_INIT_THREAD); });
  report("spdlog, synchronous", log_with_spdlog);
  std::printf("unwanted line: %.2f ns\n", nanoseconds_of_unwanted_line());
  std::filesystem::remove_all(directory);
}

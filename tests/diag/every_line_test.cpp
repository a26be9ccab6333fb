/*
 * Lets eight threads write 100,000 numbered lines each into rolling logs, in a child process, then
 * reads the files back and accounts for each line. The parameters choose how the service writes,
 * how the process ends and whether lines may be dropped. The parent reads after the child has
 * ended, so a line still held in memory at that point counts as lost.
 */
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "diag/service_fixture.h"
#include "support/child.h"

namespace qvx {
namespace {

constexpr int kThreads = 8;
constexpr int kLinesEach = 100'000;

enum class Ending { termination, exit };

struct Case {
  const char* name;
  uint32_t flags;
  const char* settings;  // of the initialisation file
  Ending ending;
  bool may_drop;
};
// Googletest would otherwise print the struct as raw bytes.
void PrintTo(const Case& value, std::ostream* out) { *out << value.name; }

class EveryLine : public ServiceTest, public testing::WithParamInterface<Case> {
 protected:
  void write_lines() {
    write_file(file("test.ini"), GetParam().settings);
    start(GetParam().flags, [this] {
      clsdset_ifile(file("test.ini").c_str());
      // 99 files of 1,000,000 bytes leave about 120 bytes for each of the 800,000 lines. With less
      // room, old files would be removed and their lines missed.
      clsdset_logrollover(99);
      clsdset_maxlogfilesz(1'000'000);
    });
    std::vector<std::thread> writers;
    for (int thread = 0; thread < kThreads; ++thread) {
      writers.emplace_back([thread] {
        for (int line = 0; line < kLinesEach; ++line) clsdprintft(nullptr, 0, "<%d %d>", thread, line);
      });
    }
    for (std::thread& writer : writers) writer.join();
    if (GetParam().ending == Ending::termination) clsdterm();
  }
};

TEST_P(EveryLine, is_written_once_and_in_order) {
  Child child([this] {
    write_lines();
    std::exit(0);
    // Never reached; it gives the lambda its return type.
    return 1;
  });
  ASSERT_EQ(child.wait(), 0);

  // Carried over from file to file, so logs() has to list the oldest first.
  int next[kThreads] = {};
  int written = 0, dropped = 0, other = 0;
  for (const std::string& path : logs()) {
    EXPECT_LE(std::filesystem::file_size(path), 1'000'000u);
    std::ifstream log(path);
    for (std::string line; std::getline(log, line);) {
      // end must start at 0 for each line: "<3 17" without its bracket still converts two numbers
      // but never reaches %n, and is then reported as torn.
      int thread = 0, number = 0, count = 0, end = 0;
      const size_t text = line.find_first_of("<W");
      if (text == line.npos) {
        ++other;
      } else if (std::sscanf(&line[text], "<%d %d>%n", &thread, &number, &end) == 2 &&
                 text + end == line.size()) {
        ASSERT_TRUE(number == next[thread] || (GetParam().may_drop && number > next[thread])) << line;
        next[thread] = number + 1;
        ++written;
      } else if (std::sscanf(&line[text], "WARNING: %d log messages dropped%n", &count, &end) == 1 &&
                 end > 0) {
        dropped += count;
      } else {
        ADD_FAILURE() << "torn: " << line;
      }
    }
  }
  // Holds with drops too, so the warnings must add up to exactly the number of lines that are
  // missing.
  EXPECT_EQ(written + dropped, kThreads * kLinesEach);
  EXPECT_TRUE(dropped == 0 || GetParam().may_drop) << dropped;
  EXPECT_EQ(other, int(logs().size())) << "one banner in each file";
}

INSTANTIATE_TEST_SUITE_P(
    Modes, EveryLine,
    testing::Values(Case{"direct", 0, "", Ending::termination, false},
                    Case{"direct_exit", 0, "", Ending::exit, false},
                    Case{"thread", CLSD_INIT_THREAD, "logbufsize=800000\n", Ending::termination, false},
                    Case{"thread_exit", CLSD_INIT_THREAD, "logbufsize=800000\n", Ending::exit, false},
                    Case{"thread_drops", CLSD_INIT_THREAD, "", Ending::exit, true}),
    [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace qvx

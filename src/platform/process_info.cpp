#include "platform/process_info.h"

#include <unistd.h>

#include <ctime>
#include <fstream>
#include <sstream>
#include <string>

#include "platform/error.h"

namespace qvx {
namespace {

constexpr uint64_t kUnitsPerSecond = 10'000'000;
constexpr uint64_t kSecondsFrom1601To1970 = 11'644'473'600;
constexpr int kStartTimeField = 22;  // of the stat file, counted from 1

/// Clock ticks from the start of the machine to the start of the thread.
uint64_t start_ticks(pid_t thread) {
  std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
  std::string line;
  if (!std::getline(file, line)) throw_system_error("thread", ESRCH);
  // The second field is a name in parentheses that may hold anything.
  std::istringstream fields(line.substr(line.rfind(')') + 1));
  std::string field;
  for (int i = 3; i <= kStartTimeField; ++i) fields >> field;
  return std::stoull(field);
}

}  // namespace

uint64_t thread_creation_time(pid_t thread) {
  timespec now, running;
  ::clock_gettime(CLOCK_REALTIME, &now);
  ::clock_gettime(CLOCK_BOOTTIME, &running);
  const auto started_at = uint64_t(now.tv_sec - running.tv_sec);
  return (started_at + kSecondsFrom1601To1970) * kUnitsPerSecond +
         start_ticks(thread) * kUnitsPerSecond / uint64_t(::sysconf(_SC_CLK_TCK));
}

}  // namespace qvx

#include "msg/network_trace.h"

#include <unistd.h>

#include <mutex>

#include "diag/line_prefix.h"
#include "diag/log_file.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr uint64_t kLargestFile = 15'000'000;
constexpr uint32_t kCopies = 4;

LogFile& file() {
  static auto& file = *new LogFile;
  return file;
}

void write_line(void*, uint32_t, const char* text) {
  constexpr size_t kLongestThread = 12;
  char start[kStampLength + kLongestThread];
  const size_t length = size_t(put_thread(put_stamp(start)) - start);
  Troubles troubles;  // a lost line of this trace is none
  std::string line = std::string(start, length).append(" ").append(text).append("\n");
  file().write(Message(line), troubles);
}

}  // namespace

Tracer& network_tracer() {
  static constinit Tracer tracer{0, write_line};
  return tracer;
}

bool trace_network(uint32_t level, const std::string& directory) {
  static constinit std::mutex mutex;
  const std::lock_guard lock(mutex);
  if (level > 0 && file().directory() != directory) {
    file().close();
    file().set_place({FileKind::trace, directory, format("%s_%d", kNetworkTraceFile, int(::getpid())), true});
    file().set_size_limit(kLargestFile);
    file().set_copies(kCopies);
    file().set_mode(0640);
    Troubles troubles;
    if (file().open({}, troubles) != LogFile::State::open) {
      file().close();
      return false;
    }
  }
  network_tracer().level = level;
  return true;
}

}  // namespace qvx

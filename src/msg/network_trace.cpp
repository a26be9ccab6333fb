#include "msg/network_trace.h"

#include <unistd.h>

#include <atomic>
#include <memory>

#include "diag/line_prefix.h"
#include "diag/log_file.h"
#include "platform/fork.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// The file of one process in one directory. Never destroyed: other threads may still write there when
/// another one takes its place.
class TraceFile {
 public:
  TraceFile(std::string directory, TraceFile* former) : directory_(std::move(directory)), former_(former) {
    constexpr uint64_t kLargestFile = 15'000'000;
    constexpr uint32_t kCopies = 4;
    log_.set_place({FileKind::trace, directory_, format("%s_%d", kNetworkTraceFile, int(::getpid())), true});
    log_.set_size_limit(kLargestFile);
    log_.set_copies(kCopies);
    log_.set_mode(0640);
    Troubles troubles;
    is_open_ = log_.open({}, troubles) == LogFile::State::open;
  }

  bool is_open() const { return is_open_; }
  bool is_parents() const { return process_ != fork_depth(); }
  const std::string& directory() const { return directory_; }

  void write(std::string line) {
    Troubles troubles;  // a lost line of this trace is none
    log_.write(Message(line), troubles);
  }
  void close() { log_.close(); }

 private:
  const std::string directory_;
  const uint32_t process_ = fork_depth();
  LogFile log_;
  bool is_open_;
  TraceFile* const former_;  // or it would count as leaked
};

constinit std::atomic<TraceFile*> current{nullptr};

/// A forked process begins a file of its own: its parent's may have been locked at that moment.
TraceFile& file_of_process() {
  TraceFile* file = current;
  if (!file->is_parents()) return *file;
  auto own = std::make_unique<TraceFile>(file->directory(), file);
  return current.compare_exchange_strong(file, own.get()) ? *own.release() : *file;
}

void write_line(void*, uint32_t, const char* text) {
  constexpr size_t kLongestThread = 12;
  char start[kStampLength + kLongestThread];
  const size_t length = size_t(put_thread(put_stamp(start)) - start);
  file_of_process().write(std::string(start, length).append(" ").append(text).append("\n"));
}

}  // namespace

Tracer& network_tracer() {
  static constinit Tracer tracer{0, write_line};
  return tracer;
}

bool trace_network(uint32_t level, const std::string& directory) {
  TraceFile* const old = current;
  if (level > 0 && (!old || old->is_parents() || old->directory() != directory)) {
    auto file = std::make_unique<TraceFile>(directory, old);
    if (!file->is_open()) return false;
    current = file.release();
    if (old && !old->is_parents()) old->close();
  }
  network_tracer().level = level;
  return true;
}

}  // namespace qvx

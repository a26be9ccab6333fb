#pragma once

#include <pthread.h>

#include <atomic>
#include <cstddef>

#include "osd/error_lines.h"
#include "platform/clock.h"
#include "platform/file_mark.h"
#include "platform/stop_sign.h"
#include "platform/unique_fd.h"

namespace qvx {

/// The file of a last gasp. A thread stands ready to write it, so that a disk that hangs doesn't hold the
/// caller. Whoever writes allocates nothing.
class LastGaspFile {
 public:
  /// Makes the file ready: `size` bytes of spaces. What was there before is lost. The path stays in use.
  bool prepare(const char* path, size_t size, ErrorLines& complaints);
  bool is_ready() const { return bool(file_); }

  /// Begins to replace the spaces. A process that has forked since `prepare` has no such thread and writes
  /// at once.
  void start_writing(const char* record);

  enum class Outcome { unknown, written, failed };
  /// Waits for the end of the writing, if there is any.
  Outcome wait(Deadline limit);

  /// Ends the thread and closes the file. False when the disk still hangs: then the thread goes on using this
  /// object and the record.
  bool close(ErrorLines& complaints);

 private:
  int start_thread();
  void work();
  void write();
  bool has_thread() const { return owner_ == ::getpid(); }

  const char* path_ = nullptr;
  UniqueFd file_;
  FileMark mark_;
  size_t size_ = 0;
  const char* record_ = nullptr;
  pthread_t thread_{};
  pid_t owner_ = 0;
  StopSign order_, done_, end_;  // no descriptors, which the process might close
  std::atomic<Outcome> outcome_ = Outcome::unknown;
};

}  // namespace qvx

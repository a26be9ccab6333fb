#pragma once

#include <sys/types.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "diag/caller_file.h"
#include "diag/log_store.h"

namespace qvx {

/// The log, the trace file or the alert log of a service. Each has a lock of its own; where it is, how large
/// it may grow and how many copies are kept belongs to it.
class LogFile {
 public:
  enum class State {
    none,    ///< no place
    closed,  ///< will be opened by the first line
    open,
    failed,  ///< could not be opened; for good
    ended    ///< takes lines and forgets them
  };

  State state() const { return state_.load(std::memory_order_acquire); }

  void set_place(FilePlace place);
  void set_size_limit(uint64_t bytes);
  void set_copies(uint32_t copies);
  void set_mode(uint32_t mode);

  /// Opens the file if need be: on disk, or through the caller's functions. Returns the state after that. A
  /// log that cannot be opened has failed for good; the others stay closed and are tried again.
  State open(const CallerFunctions& functions, Troubles& troubles);

  /// Writes whole lines. Returns how many bytes were taken, always whole lines, or -1 when the file is not
  /// open. What the disk took of a line is never written again: the rest follows when there is room.
  ssize_t write(std::string_view lines, Troubles& troubles);

  void flush();

  /// Ends logging: an open file forgets all lines from now on, another one never opens.
  void end();

  /// Closes the file and forgets all settings.
  void close();

  /// Path and directory; nothing without a place.
  std::optional<std::string> path() const;
  std::optional<std::string> directory() const;

 private:
  bool write_rest();
  size_t write_lines(std::string_view lines);
  void write_banner();
  void set_state(State state) { state_.store(state, std::memory_order_release); }

  mutable std::mutex mutex_;
  std::atomic<State> state_{State::none};
  FilePlace place_{};
  std::unique_ptr<LogStore> store_;
  std::string rest_;  // of a line whose beginning is in the file
  uint64_t size_limit_ = 0;
  uint32_t copies_ = 0;
  uint32_t mode_ = 0;
};

}  // namespace qvx

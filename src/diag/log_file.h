#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "diag/caller_file.h"
#include "diag/log_store.h"
#include "diag/messages.h"
#include "platform/clock.h"

namespace qvx {

/// The log, the trace file or the alert log of a service. Each has a lock of its own; where it is, how large
/// it may grow and how many copies are kept belongs to it. What the disk does takes that lock; settings and
/// questions never wait for it.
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
  void set_size_limit(uint64_t bytes) { size_limit_ = bytes; }
  void set_copies(uint32_t copies) { copies_ = copies; }
  /// The rights of new files.
  void set_mode(uint32_t mode) { mode_ = mode; }
  /// Gives them to the file that is open, too. Returns 0, or why that one keeps its own.
  int update_mode();

  /// Opens the file if need be: on disk, or through the caller's functions. Returns the state after that. A
  /// log that cannot be opened has failed for good; the others stay closed and are tried again, which is a
  /// trouble only the first time.
  State open(const CallerFunctions& functions, Troubles& troubles);

  /// Returns how many messages were taken, or nothing when the file is not open. One that the disk took a
  /// part of is taken: the rest follows when there is room, or all of it in a new file.
  std::optional<size_t> write(const Messages& messages, Troubles& troubles);

  /// Writes what is left of a message and has the caller's functions write what they hold, unless another
  /// thread writes until the deadline.
  void flush(const Deadline& deadline);

  /// Tries once more to write what is left of a message. What stays cut off is returned, from its beginning.
  std::string give_up();

  /// Ends logging: an open file forgets all lines from now on, another one never opens.
  void end();

  /// Closes the file and forgets all settings.
  void close();

  /// Path and directory; nothing without a place.
  std::optional<std::string> path() const;
  std::optional<std::string> directory() const;

 private:
  bool finish();
  bool rotate(Troubles& troubles);
  size_t write_now(const Messages& messages);
  void set_state(State state) { state_.store(state, std::memory_order_release); }

  mutable std::mutex mutex_;
  std::atomic<State> state_{State::none};
  std::unique_ptr<LogStore> store_;
  std::string unfinished_;   // a message (and the banner of a new file) that comes before all others
  size_t written_ = 0;       // bytes of it that are in the file
  bool has_failed_ = false;  // to open, and told it
  std::atomic<uint64_t> size_limit_{0};
  std::atomic<uint32_t> copies_{0};
  std::atomic<uint32_t> mode_{0};

  mutable std::mutex place_mutex_;  // held for moments
  FilePlace place_{};
  std::string path_, directory_;  // of the open file, or as they will be
};

}  // namespace qvx

#pragma once

#include "platform/clock.h"
#include "platform/unique_fd.h"

namespace qvx {

/// A lock on a file or a folder, held until the end of the scope. A forked process has none of its parent's:
/// a daemon's way into the background would leave them locked for as long as it lives.
class FileLock {
 public:
  FileLock() = default;

  /// Holds nothing when somebody else has the lock.
  static FileLock try_lock(UniqueFd file) { return lock_until(Deadline::after({}), std::move(file)); }
  /// The same when he has it for so long.
  static FileLock lock_until(const Deadline& limit, UniqueFd file);

  FileLock(FileLock&& other) noexcept;
  FileLock& operator=(FileLock&&) = delete;
  ~FileLock() { unlock(); }

  void unlock() noexcept;
  explicit operator bool() const { return bool(file_); }
  int file() const { return file_.get(); }

 private:
  friend struct OpenLocks;

  explicit FileLock(UniqueFd file) noexcept;

  UniqueFd file_;
  FileLock *next_ = nullptr, *previous_ = nullptr;  // among all that have a file
};

}  // namespace qvx

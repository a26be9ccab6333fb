#pragma once

#include "platform/unique_fd.h"

namespace qvx {

/// A lock on a file or a folder, held until the end of the scope.
class FileLock {
 public:
  /// Waits for the lock.
  explicit FileLock(UniqueFd file);
  /// Holds nothing when somebody else has the lock.
  static FileLock try_lock(UniqueFd file);

  FileLock(FileLock&&) noexcept = default;
  FileLock& operator=(FileLock&&) = delete;
  ~FileLock();

  explicit operator bool() const { return bool(file_); }
  int file() const { return file_.get(); }

 private:
  FileLock() = default;
  UniqueFd file_;
};

}  // namespace qvx

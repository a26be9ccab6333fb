#include "platform/file_lock.h"

#include <sys/file.h>

#include <cerrno>
#include <utility>

#include "platform/error.h"

namespace qvx {

FileLock::FileLock(UniqueFd file) : file_(std::move(file)) {
  while (::flock(file_.get(), LOCK_EX) != 0) {
    if (errno != EINTR) throw_system_error("lock a file");
  }
}

FileLock FileLock::try_lock(UniqueFd file) {
  FileLock lock;
  if (::flock(file.get(), LOCK_EX | LOCK_NB) == 0) {
    lock.file_ = std::move(file);
  } else if (errno != EWOULDBLOCK && errno != EINTR) {
    throw_system_error("lock a file");
  }
  return lock;
}

FileLock::~FileLock() {
  // Closing is not enough: a process forked meanwhile still has the file open.
  if (file_) ::flock(file_.get(), LOCK_UN);
}

}  // namespace qvx

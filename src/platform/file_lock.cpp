#include "platform/file_lock.h"

#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/error.h"
#include "platform/fork.h"

namespace qvx {

/// Those of this process, also those that are about to be locked.
struct OpenLocks {
  static void add(FileLock& lock) {
    lock.next_ = first;
    if (first) first->previous_ = &lock;
    first = &lock;
  }

  static void remove(FileLock& lock) {
    if (lock.next_) lock.next_->previous_ = lock.previous_;
    (lock.previous_ ? lock.previous_->next_ : first) = lock.next_;
    lock.next_ = lock.previous_ = nullptr;
  }

  static void close_in_child() {
    while (first) {
      first->file_.reset();
      remove(*first);
    }
    mutex.unlock();
  }

  static constinit inline std::mutex mutex;
  static constinit inline FileLock* first = nullptr;
  static constinit inline ForkHandler handler{[] { mutex.lock(); }, [] { mutex.unlock(); }, close_in_child};
};

namespace {
const bool are_closed_in_children = add_fork_handler(OpenLocks::handler);
}

FileLock::FileLock(UniqueFd file) noexcept {
  if (!file) return;
  const std::lock_guard lock(OpenLocks::mutex);
  file_ = std::move(file);
  OpenLocks::add(*this);
}

FileLock::FileLock(FileLock&& other) noexcept {
  const std::lock_guard lock(OpenLocks::mutex);
  if (!other.file_) return;
  OpenLocks::remove(other);
  file_ = std::move(other.file_);
  OpenLocks::add(*this);
}

void FileLock::unlock() noexcept {
  if (!file_) return;
  // Closing is not enough: a process that was forked just now has the file open, too.
  ::flock(file(), LOCK_UN);
  const std::lock_guard lock(OpenLocks::mutex);
  OpenLocks::remove(*this);
  file_.reset();
}

FileLock FileLock::lock_until(const Deadline& limit, UniqueFd file) {
  constexpr std::chrono::microseconds kLongestPause{1000};
  FileLock lock(std::move(file));
  // The kernel has no lock with a time limit.
  for (std::chrono::microseconds pause(20);; pause = std::min(2 * pause, kLongestPause)) {
    if (::flock(lock.file(), LOCK_EX | LOCK_NB) == 0) return lock;
    if (errno != EWOULDBLOCK && errno != EINTR) throw_system_error("lock a file");
    if (limit.passed()) return {};
    std::this_thread::sleep_for(pause);
  }
}

}  // namespace qvx

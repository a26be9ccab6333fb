#include "osd/last_gasp_file.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>

#include "platform/regular_file.h"
#include "platform/thread.h"

namespace qvx {
namespace {

bool write_all(int file, std::string_view data, off_t place) {
  while (!data.empty()) {
    const ssize_t written = ::pwrite(file, data.data(), data.size(), place);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    data.remove_prefix(size_t(written));
    place += written;
  }
  return true;
}

/// Whoever can write to the folder could link another file there, which would lose its beginning.
UniqueFd open_own_file(const char* path) {
  UniqueFd file = open_regular_file(AT_FDCWD, path, O_WRONLY | O_CREAT | O_DSYNC, 0644);
  struct stat status {};
  if (!file || (::fstat(file.get(), &status) == 0 && status.st_nlink == 1)) return file;
  errno = EMLINK;
  return {};
}

bool write_spaces(int file, size_t size) {
  char spaces[4096];
  std::memset(spaces, ' ', sizeof spaces);
  for (size_t done = 0; done < size; done += sizeof spaces) {
    const size_t part = std::min(size - done, sizeof spaces);
    if (!write_all(file, {spaces, part}, off_t(done))) return false;
  }
  return true;
}

// Plain reads and writes: the thread sanitizer doesn't know eventfd_read and eventfd_write.

bool signal(const UniqueFd& event) {
  const uint64_t one = 1;
  return ::write(event.get(), &one, sizeof one) == sizeof one;
}

bool wait_for(const UniqueFd& event) {
  uint64_t count;
  ssize_t got;
  do {
    got = ::read(event.get(), &count, sizeof count);
  } while (got < 0 && errno == EINTR);
  return got == sizeof count;
}

}  // namespace

bool LastGaspFile::prepare(const char* path, size_t size, ErrorLines& complaints) {
  file_ = open_own_file(path);
  if (!file_) {
    complaints.add("Last Gasp file %s open failed with error code %d (%s)\n", path, errno,
                   ::strerrordesc_np(errno));
    return false;
  }
  size_ = size;
  if (!write_spaces(file_.get(), size)) {
    complaints.add("Last Gasp Initfile %s failed during WriteFile call with error code %d (%s)\n", path,
                   errno, ::strerrordesc_np(errno));
  } else if (const int error = start_thread()) {
    complaints.add("Last Gasp File %s CreateEvent failed with error code %d (%s)\n", path, error,
                   ::strerrordesc_np(error));
  } else {
    return true;
  }
  outcome_ = Outcome::failed;
  for (UniqueFd* const descriptor : {&file_, &order_, &done_}) descriptor->reset();
  return false;
}

void LastGaspFile::start_writing(const char* record) {
  record_ = record;
  if (!has_thread() || !signal(order_)) write();
}

LastGaspFile::Outcome LastGaspFile::wait(Deadline limit) {
  pollfd done{done_.get(), POLLIN, 0};
  while (file_ && outcome_ == Outcome::unknown) {
    const int ready = ::poll(&done, 1, limit.poll_timeout());
    if (ready == 0 || (ready < 0 && errno != EINTR)) break;
  }
  return outcome_;
}

bool LastGaspFile::close(const char* path, ErrorLines& complaints) {
  if (has_thread()) {
    stop_ = true;
    const bool hangs = record_ && outcome_ == Outcome::unknown;
    if (!signal(order_) || hangs) {
      ::pthread_detach(thread_);
      return false;
    }
    ::pthread_join(thread_, nullptr);
  }
  order_.reset();
  done_.reset();
  if (::close(file_.release()) != 0) {
    complaints.add("Last Gasp file %s termination close failed with error code %d (%s)\n", path, errno,
                   ::strerrordesc_np(errno));
  }
  return true;
}

/// Returns 0 or the reason. The thread takes none of the process's signals.
int LastGaspFile::start_thread() {
  order_ = UniqueFd(::eventfd(0, EFD_CLOEXEC));
  done_ = UniqueFd(::eventfd(0, EFD_CLOEXEC));
  if (!order_ || !done_) return errno;
  const auto body = [](void* self) -> void* {
    static_cast<LastGaspFile*>(self)->work();
    return nullptr;
  };
  const NoSignals no_signals;
  const int error = ::pthread_create(&thread_, nullptr, body, this);
  if (!error) owner_ = ::getpid();
  return error;
}

/// The thread stays after it has written: to end it would touch the heap.
void LastGaspFile::work() {
  while (wait_for(order_)) {
    if (record_ && outcome_ == Outcome::unknown) {  // also when the caller has given up waiting already
      write();
      signal(done_);
    }
    if (stop_) break;
  }
}

void LastGaspFile::write() {
  outcome_ = write_all(file_.get(), {record_, size_}, 0) ? Outcome::written : Outcome::failed;
}

}  // namespace qvx

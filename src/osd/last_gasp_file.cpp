#include "osd/last_gasp_file.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/regular_file.h"

namespace qvx {
namespace {

/// Writes `size` bytes to the start of a file. What `next` answers for a place in it comes from there.
template <class Next>
bool write_all(int file, size_t size, Next next) {
  for (size_t done = 0; done < size;) {
    const auto [data, length] = next(done);
    const ssize_t written = ::pwrite(file, data, length, off_t(done));
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    done += size_t(written);
  }
  return true;
}

bool write_spaces(int file, size_t size) {
  char spaces[4096];
  std::memset(spaces, ' ', sizeof spaces);
  return write_all(file, size, [&](size_t done) {
    return std::pair<const char*, size_t>(spaces, std::min(size - done, sizeof spaces));
  });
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

/// Returns 0 or the reason. The thread takes none of the process's signals.
int start_thread(pthread_t& thread, void* (*body)(void*), void* argument) {
  sigset_t all, before;
  ::sigfillset(&all);
  ::pthread_sigmask(SIG_SETMASK, &all, &before);
  const int error = ::pthread_create(&thread, nullptr, body, argument);
  ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return error;
}

}  // namespace

bool LastGaspFile::prepare(const char* path, size_t size, Complaints& complaints) {
  file_ = open_regular_file(AT_FDCWD, path, O_WRONLY | O_CREAT | O_DSYNC, 0644);
  if (!file_) {
    complaints.add("Last Gasp file %s open failed with error code %d (%s)\n", path, errno,
                   ::strerrordesc_np(errno));
    return false;
  }
  size_ = size;
  order_ = UniqueFd(::eventfd(0, EFD_CLOEXEC));
  done_ = UniqueFd(::eventfd(0, EFD_CLOEXEC));
  if (!write_spaces(file_.get(), size)) {
    complaints.add("Last Gasp Initfile %s failed during WriteFile call with error code %d (%s)\n", path,
                   errno, ::strerrordesc_np(errno));
  } else if (const int error = order_ && done_ ? start_thread(
                                                     thread_,
                                                     [](void* self) -> void* {
                                                       static_cast<LastGaspFile*>(self)->work();
                                                       return nullptr;
                                                     },
                                                     this)
                                               : errno) {
    complaints.add("Last Gasp File %s CreateEvent failed with error code %d (%s)\n", path, error,
                   ::strerrordesc_np(error));
  } else {
    owner_ = ::getpid();
    return true;
  }
  for (UniqueFd* const descriptor : {&file_, &order_, &done_}) descriptor->reset();
  return false;
}

void LastGaspFile::start_writing(const char* record) {
  record_ = record;
  if (!has_thread() || !signal(order_)) write();
}

LastGaspFile::Outcome LastGaspFile::wait(Deadline limit) {
  pollfd done{done_.get(), POLLIN, 0};
  while (outcome_ == Outcome::unknown) {
    const int ready = ::poll(&done, 1, limit.poll_timeout());
    if (ready == 0 || (ready < 0 && errno != EINTR)) break;
  }
  return outcome_;
}

bool LastGaspFile::close(const char* path, Complaints& complaints) {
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

/// The thread stays after it has written: to end it would touch the heap.
void LastGaspFile::work() {
  while (wait_for(order_) && !stop_) {
    write();
    signal(done_);
  }
}

void LastGaspFile::write() {
  const bool written = write_all(file_.get(), size_, [this](size_t done) {
    return std::pair<const char*, size_t>(record_ + done, size_ - done);
  });
  outcome_ = written ? Outcome::written : Outcome::failed;
}

}  // namespace qvx

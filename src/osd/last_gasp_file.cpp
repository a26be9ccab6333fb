#include "osd/last_gasp_file.h"

#include <fcntl.h>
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

}  // namespace

bool LastGaspFile::prepare(const char* path, size_t size, ErrorLines& complaints) {
  path_ = path;
  file_ = open_own_file(path);
  if (!file_) {
    complaints.add("Last Gasp file %s open failed with error code %d (%s)\n", path, errno,
                   ::strerrordesc_np(errno));
    return false;
  }
  mark_ = FileMark(file_.get());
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
  file_.reset();
  return false;
}

void LastGaspFile::start_writing(const char* record) {
  record_ = record;
  if (has_thread()) {
    order_.give();
  } else {
    write();
  }
}

LastGaspFile::Outcome LastGaspFile::wait(Deadline limit) {
  if (is_ready()) done_.await(limit);
  return outcome_;
}

bool LastGaspFile::close(ErrorLines& complaints) {
  if (has_thread()) {
    end_.give();
    order_.give();
    const bool hangs = record_ && !done_.is_given();
    if (hangs) {
      ::pthread_detach(thread_);
      return false;
    }
    ::pthread_join(thread_, nullptr);
  }
  const int file = file_.release();
  if (mark_.is_on(file) && ::close(file) != 0) {
    complaints.add("Last Gasp file %s termination close failed with error code %d (%s)\n", path_, errno,
                   ::strerrordesc_np(errno));
  }
  return true;
}

/// Returns 0 or the reason. The thread takes none of the process's signals.
int LastGaspFile::start_thread() {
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
  order_.await(Deadline::never());
  if (record_) write();  // also when the caller has given up waiting already
  end_.await(Deadline::never());
}

/// A daemon may have closed the file with all its descriptors, and have another under its number. Then the
/// path leads there again, and the mark tells whether it's still the same.
void LastGaspFile::write() {
  const bool is_open = mark_.is_on(file_.get());
  const UniqueFd anew(is_open ? -1 : ::open(path_, O_WRONLY | O_DSYNC | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  const int file = is_open ? file_.get() : anew.get();
  const bool is_written = mark_.is_on(file) && write_all(file, {record_, size_}, 0);
  outcome_ = is_written ? Outcome::written : Outcome::failed;
  done_.give();
}

}  // namespace qvx

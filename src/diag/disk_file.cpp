#include "diag/disk_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <ctime>

#include "platform/regular_file.h"

namespace qvx {
namespace {

/// Whether the last line of the file is cut off, as a full disk or a killed process leaves it.
bool is_cut_off(int folder, const char* name, off_t size) {
  const UniqueFd file = open_regular_file(folder, name, O_RDONLY);
  char last = '\n';
  return file && size > 0 && ::pread(file.get(), &last, 1, size - 1) == 1 && last != '\n';
}

}  // namespace

bool DiskFile::open(Troubles& troubles) {
  int error = 0;
  unsigned number = 0;
  do {
    path_ = place_.path(number++);
    error = open_path(place_.append);
  } while (error == EEXIST);
  if (error == 0) return true;
  const bool exists = ::access(path_.c_str(), F_OK) == 0;
  troubles.push_back(file_system_trouble(exists ? 3 : 23, exists ? "open" : "create default permissions for",
                                         Phase::opening, names(), error));
  return false;
}

/// Makes the file, or opens what is there when it may be reused. Returns 0 or the reason why not.
int DiskFile::open_path(bool reuse) {
  constexpr int kFlags = O_WRONLY | O_APPEND;
  const UniqueFd folder = open_or_make_folder(place_.directory.c_str());
  if (!folder) return errno;
  const char* const name = name_of(path_);
  UniqueFd file;
  bool made = false;
  for (int tries = 0; !file && tries < 100; ++tries) {  // another process may rotate the file in between
    file = open_regular_file(folder.get(), name, kFlags | O_CREAT | O_EXCL, 0644);
    made = bool(file);
    if (made || errno != EEXIST || !reuse) break;
    file = open_regular_file(folder.get(), name, kFlags);
    if (!file && errno != ENOENT) break;
  }
  if (!file) return errno;
  if (made && mode_ != 0) ::fchmod(file.get(), mode_);  // as asked for, whatever the umask says
  struct stat status {};
  ::fstat(file.get(), &status);
  size_ = uint64_t(status.st_size);
  begun_ = begun_ || made;
  file_ = std::move(file);
  if (!made && is_cut_off(folder.get(), name, status.st_size)) write("\n");
  return 0;
}

size_t DiskFile::write(std::string_view text) {
  size_t written = 0;
  while (written < text.size()) {
    const ssize_t result = ::write(file_.get(), text.data() + written, text.size() - written);
    if (result > 0) {
      written += size_t(result);
    } else if (result == 0 || errno != EINTR) {
      break;
    }
  }
  size_ += written;
  return written;
}

bool DiskFile::is_live() const {
  struct stat mine {
  }, named{};
  return ::fstat(file_.get(), &mine) == 0 && ::stat(path_.c_str(), &named) == 0 &&
         mine.st_ino == named.st_ino && mine.st_dev == named.st_dev;
}

void DiskFile::look_again() {
  timespec now{};
  ::clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  if (now.tv_sec == looked_) return;
  looked_ = now.tv_sec;
  if (!is_live()) {
    open_path(true);  // when that fails, lines go on in the old file
  } else if (struct stat status{}; ::fstat(file_.get(), &status) == 0) {
    size_ = uint64_t(status.st_size);
  }
}

LogStore::Rotation DiskFile::rotate(uint32_t copies, Troubles& troubles) {
  std::vector<std::string> paths{path_};  // made before the lock is held: there may be no memory for them
  for (uint32_t i = 1; i <= copies; ++i) paths.push_back(place_.copy_of(path_, i));
  if (::flock(file_.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    return Rotation::done;  // another process is at it; the next write looks again
  }
  if (!is_live()) {
    open_path(true);
    return Rotation::done;
  }
  const UniqueFd folder = open_or_make_folder(place_.directory.c_str());
  for (uint32_t i = copies; i > 0; --i) {
    const std::string& from = paths[i - 1];
    const std::string& to = paths[i];
    if (::renameat(folder.get(), name_of(from), folder.get(), name_of(to)) == 0) continue;
    if (errno != ENOENT) {
      troubles.push_back(rename_trouble(from, to, errno));
      return keep_file(troubles);
    }
    ::unlinkat(folder.get(), name_of(to), 0);
  }
  const int error = open_path(true);
  if (error == 0) return Rotation::done;

  troubles.push_back(
      file_system_trouble(23, "create default permissions for", Phase::rotation, names(), error));
  return take_back(folder.get(), troubles);
}

/// Gives the file its name back after no new one could be made.
LogStore::Rotation DiskFile::take_back(int folder, Troubles& troubles) {
  const std::string newest = place_.copy_of(path_, 1);
  if (::renameat2(folder, name_of(newest), folder, name_of(path_), RENAME_NOREPLACE) == 0) {
    return keep_file(troubles);
  }
  const int error = errno;
  ::flock(file_.get(), LOCK_UN);
  if (error == EEXIST)
    return Rotation::done;  // another process made the new file; the next write looks again
  troubles.push_back(rename_trouble(newest, path_, error));
  troubles.push_back(logging_ended(names()));
  return Rotation::logging_ended;
}

/// Goes on with the file as it is, for good.
LogStore::Rotation DiskFile::keep_file(Troubles& troubles) {
  ::flock(file_.get(), LOCK_UN);
  troubles.push_back(reopened(names()));
  troubles.push_back(rotation_ended(names()));
  return Rotation::ended;
}

void DiskFile::set_mode(uint32_t mode) {
  mode_ = mode;
  if (mode != 0) ::fchmod(file_.get(), mode);
}

}  // namespace qvx

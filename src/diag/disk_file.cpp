#include "diag/disk_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <optional>
#include <thread>

#include "platform/regular_file.h"
#include "platform/thread.h"

namespace qvx {
namespace {

using std::chrono::nanoseconds;

timespec now(clockid_t clock) {
  timespec time{};
  ::clock_gettime(clock, &time);
  return time;
}

nanoseconds since_epoch(const timespec& time) {
  return std::chrono::seconds(time.tv_sec) + nanoseconds(time.tv_nsec);
}

/// Whether the last line of the file is cut off, as a full disk or a killed process leaves it.
bool is_cut_off(int file) {
  struct stat before {
  }, after{};
  char last = '\n';
  if (::fstat(file, &before) != 0 || before.st_size == 0) return false;
  if (::pread(file, &last, 1, before.st_size - 1) != 1 || last == '\n') return false;
  // A write that is still under way shows its beginning already. To set the times waits until it is done.
  ::futimens(file, nullptr);
  return ::fstat(file, &after) == 0 && after.st_size == before.st_size;
}

/// The group, others or both: those to whom a mode gives nothing.
mode_t without_rights(mode_t mode) {
  mode_t shut_out = 0;
  for (const mode_t who : {S_IRWXG, S_IRWXO}) {
    if ((mode & who) == 0) shut_out |= who;
  }
  return shut_out;
}

/// Opens a file that is there; for reading, too, if its rights allow that, so that its end can be looked at.
UniqueFd open_existing(int folder, const char* name) {
  UniqueFd file = open_regular_file(folder, name, O_RDWR | O_APPEND);
  if (!file && errno == EACCES) file = open_regular_file(folder, name, O_WRONLY | O_APPEND);
  return file;
}

/// Gives the others time to notice that the file was moved the last time, before its oldest copy goes: what
/// they have written meanwhile may be there.
void let_others_notice(int folder, const char* oldest) {
  constexpr std::chrono::milliseconds kEnough(20);  // they look with each tick of the coarse clock
  struct stat copy {};
  if (::fstatat(folder, oldest, &copy, AT_SYMLINK_NOFOLLOW) != 0) return;
  const nanoseconds age = since_epoch(now(CLOCK_REALTIME)) - since_epoch(copy.st_ctim);
  if (age >= nanoseconds(0) && age < kEnough) std::this_thread::sleep_for(kEnough - age);
}

/// Whether there is a size beyond which no file of the process may grow.
bool files_are_limited() {
  rlimit limit{};
  return ::getrlimit(RLIMIT_FSIZE, &limit) != 0 || limit.rlim_cur != RLIM_INFINITY;
}

/// A rotation that fails is the last one, so none begins while the process lacks the descriptors to end it.
bool has_descriptors_for_new_file() {
  constexpr int kMostAtOnce = 5;
  UniqueFd spare[kMostAtOnce];
  return std::all_of(std::begin(spare), std::end(spare), [](UniqueFd& one) {
    one.reset(::open("/", O_PATH | O_CLOEXEC));
    return bool(one);
  });
}

// These return 0, or the reason why a copy can't be moved. ENOENT and EEXIST say that somebody else rotates,
// too: only one finds each copy, and the free place behind it.

int move_copy(int folder, const char* from, const char* to) {
  if (::renameat2(folder, from, folder, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno == ENOENT || errno == EEXIST) return errno;  // else perhaps nobody can tell whether it's free
  return ::renameat(folder, from, folder, to) == 0 ? 0 : errno;
}

int replace_copy(int folder, const char* from, const char* to) {
  struct stat moved {
  }, replaced{};
  const bool are_one = ::fstatat(folder, from, &moved, AT_SYMLINK_NOFOLLOW) == 0 && moved.st_nlink > 1 &&
                       ::fstatat(folder, to, &replaced, AT_SYMLINK_NOFOLLOW) == 0 &&
                       moved.st_ino == replaced.st_ino && moved.st_dev == replaced.st_dev;
  // The kernel would leave both names of one file where they are.
  const int result = are_one ? ::unlinkat(folder, from, 0) : ::renameat(folder, from, folder, to);
  if (result == 0) return 0;
  return errno == EEXIST ? ENOTEMPTY : errno;  // file systems call a folder with files either way
}

}  // namespace

bool DiskFile::open(Troubles& troubles) {
  int error = 0;
  unsigned number = 0;
  do {
    path_ = place_.path(number++);
    error = open_path(place_.append, Phase::opening, troubles);
  } while (error == EEXIST);
  if (error == 0) return true;
  troubles.push_back(cannot_open(error));
  return false;
}

Trouble DiskFile::cannot_open(int error) const {
  const bool exists = ::faccessat(AT_FDCWD, path_.c_str(), F_OK, AT_EACCESS) == 0;
  return file_system_trouble(exists ? 3 : 23, exists ? "open" : "create default permissions for",
                             Phase::opening, names(), error);
}

/// Makes the file, or opens what is there when it may be reused. Returns 0 or the reason why not.
int DiskFile::open_path(bool reuse, Phase phase, Troubles& troubles) {
  constexpr mode_t kUsualMode = 0644;
  const UniqueFd folder = open_or_make_folder(place_.directory.c_str());
  if (!folder) return errno;
  const char* const name = name_of(path_);
  // Another program that shares the log, or an operator, may have made the last file private, or for one
  // group only. Then that group gets its rights when the new file belongs to it.
  struct stat last {};
  const bool follows_one = file_ && ::fstat(file_.get(), &last) == 0;
  const mode_t shut_out = follows_one ? without_rights(last.st_mode) : 0;
  const mode_t mode = (mode_ ? mode_ : kUsualMode) & ~shut_out;
  const bool is_for_its_group = shut_out == S_IRWXO;
  UniqueFd file;
  bool made = false;
  for (int tries = 0; !file && tries < 100; ++tries) {  // another process may rotate the file in between
    file = open_regular_file(folder.get(), name, O_RDWR | O_APPEND | O_CREAT | O_EXCL,
                             is_for_its_group ? mode & ~S_IRWXG : mode);
    made = bool(file);
    if (made || errno != EEXIST || !reuse) break;
    file = open_existing(folder.get(), name);
    if (!file && errno != ENOENT) break;
  }
  if (!file) return errno;
  file_ = LastingFd(std::move(file));
  locked_since_.reset();
  begun_ = begun_ || made;
  end_is_whole_ = made;
  const auto set_rights = [&] {
    if (!made) return keep_private();
    if (is_for_its_group && ::fchown(file_.get(), uid_t(-1), last.st_gid) != 0) return 0;
    return mode_ == 0 && !is_for_its_group ? 0 : change_mode(07777, mode);
  };
  if (const int error = set_rights()) {
    troubles.push_back(
        file_system_trouble(23, "change access permissions and privileges for", phase, names(), error));
  }
  is_live();  // for the size
  return 0;
}

size_t DiskFile::write(std::string_view text) {
  if (!end_is_whole_ && is_cut_off(file_.get()) && append("\n") == 0) return 0;
  return append(text);
}

size_t DiskFile::append(std::string_view text) {
  std::optional<NoSignalOfFailure> no_signal;
  if (has_largest_size_) no_signal.emplace(SIGXFSZ);
  const ssize_t result = TEMP_FAILURE_RETRY(::write(file_.get(), text.data(), text.size()));
  const size_t written = result > 0 ? size_t(result) : 0;
  end_is_whole_ = written == text.size();
  has_largest_size_ = has_largest_size_ || !end_is_whole_;  // it may be new
  size_ += written;
  return written;
}

/// The rest belongs behind the beginning only. Others may write until the last moment, so the kernel is asked
/// where it went.
size_t DiskFile::finish(std::string_view message, size_t written) {
  const auto own_end = [this] { return ::lseek(file_.get(), 0, SEEK_CUR); };
  const off_t end = own_end();
  struct stat status {};
  if (written > 0 && ::fstat(file_.get(), &status) == 0 && status.st_size == end) {
    const size_t more = append(message.substr(written));
    if (own_end() == end + off_t(more)) return written + more;
  }
  return write(message);
}

/// Whether the file has its name still. Then its size is known again, too.
bool DiskFile::is_live() {
  struct stat mine {
  }, named{};
  if (::fstat(file_.get(), &mine) != 0 || ::stat(path_.c_str(), &named) != 0) return false;
  if (mine.st_ino != named.st_ino || mine.st_dev != named.st_dev) return false;
  size_ = uint64_t(named.st_size);
  return true;
}

/// Looks once with each tick of the coarse clock: a system call for each line would be as dear as the line. A
/// forked process looks at once: a daemon's own file may have the descriptor's number by now.
bool DiskFile::look_again(Troubles& troubles) {
  const timespec time = now(CLOCK_MONOTONIC_COARSE);
  const bool is_new_here = std::exchange(looked_in_, fork_depth()) != fork_depth();
  if (!is_new_here && time.tv_nsec == looked_.tv_nsec && time.tv_sec == looked_.tv_sec) return false;
  looked_ = time;
  has_largest_size_ = files_are_limited();
  end_is_whole_ = false;
  if (is_live()) return false;
  const bool is_told = !file_;
  if (!file_.is_still_open()) file_.reset();
  const int error = open_path(true, Phase::opening, troubles);
  if (error == 0) return true;
  // Lines go on in the old file, unless it was deleted: nobody would ever read them there.
  struct stat old {};
  if (is_told || (::fstat(file_.get(), &old) == 0 && old.st_nlink > 0)) return false;
  file_.reset();
  troubles.push_back(cannot_open(error));
  return false;
}

/// Whether who holds the lock may be rotating the file. Everybody who can read the file can take its lock,
/// and must not keep it from being rotated: no rotation takes as long as this. The clock's last digits give
/// each process another time, or all would begin at once.
bool DiskFile::others_rotate() {
  const nanoseconds time = since_epoch(now(CLOCK_MONOTONIC));
  if (!locked_since_) locked_since_ = time;
  return time - *locked_since_ < std::chrono::milliseconds(500 + locked_since_->count() % 500);
}

LogStore::Rotation DiskFile::rotate(uint32_t copies, Troubles& troubles) {
  // Made before the lock is held: there may be no memory for them.
  const std::vector<std::string> paths = place_.names_to_rotate(path_, copies, [](const std::string& path) {
    struct stat found {};
    return ::lstat(path.c_str(), &found) == 0;
  });
  const bool is_locked = ::flock(file_.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
  if (is_locked && others_rotate()) return Rotation::done;  // the next write looks again
  if (!is_live() || !has_descriptors_for_new_file()) return try_again(troubles);
  const UniqueFd folder = open_or_make_folder(place_.directory.c_str());
  if (!folder) {
    troubles.push_back(rename_trouble(paths[0], paths[1], errno));
    return keep_file(troubles);
  }
  let_others_notice(folder.get(), name_of(paths.back()));
  if (!is_live()) return try_again(troubles);
  for (size_t i = paths.size() - 1; i > 0; --i) {
    const std::string& from = paths[i - 1];
    const std::string& to = paths[i];
    const auto move = i == copies ? replace_copy : move_copy;
    const int error = move(folder.get(), name_of(from), name_of(to));
    if (error == ENOENT || error == EEXIST) return try_again(troubles);
    if (error == 0) continue;
    troubles.push_back(rename_trouble(from, to, error));
    return keep_file(troubles);
  }
  const int error = open_path(true, Phase::rotation, troubles);
  if (error == 0) return Rotation::done;

  troubles.push_back(
      file_system_trouble(23, "create default permissions for", Phase::rotation, names(), error));
  return take_back(folder.get(), troubles);
}

/// Leaves it to the next write, or to others. What they have moved away may be gone soon.
LogStore::Rotation DiskFile::try_again(Troubles& troubles) {
  ::flock(file_.get(), LOCK_UN);
  if (!is_live()) open_path(true, Phase::rotation, troubles);
  return Rotation::done;
}

/// Gives the file its name back after no new one could be made.
LogStore::Rotation DiskFile::take_back(int folder, Troubles& troubles) {
  const std::string newest = place_.copy_of(path_, 1);
  if (::renameat2(folder, name_of(newest), folder, name_of(path_), RENAME_NOREPLACE) == 0) {
    return keep_file(troubles);
  }
  const int error = errno;
  if (error == EEXIST) return try_again(troubles);  // another process made the new file
  ::flock(file_.get(), LOCK_UN);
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

int DiskFile::set_mode(uint32_t mode) {
  mode_ = mode;
  return mode == 0 ? 0 : change_mode(07777, mode);
}

/// Takes a log that was there from the group, or from others, when they are to have no right at all. An
/// operator may have given them more rights than were asked for, which stay.
int DiskFile::keep_private() {
  if (mode_ == 0 || place_.kind != FileKind::log) return 0;
  return change_mode(without_rights(mode_), 0);
}

/// Sets those of the file's rights that `which` names. Returns 0 or the reason why not.
int DiskFile::change_mode(mode_t which, mode_t mode) {
  struct stat status {};
  if (::fstat(file_.get(), &status) != 0 || (status.st_mode & which) == mode) return 0;
  return ::fchmod(file_.get(), (status.st_mode & 07777 & ~which) | mode) == 0 ? 0 : errno;
}

}  // namespace qvx

#include "platform/shared_memory.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <climits>
#include <cstdio>
#include <mutex>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/fork.h"
#include "platform/memory_file.h"
#include "platform/mounts.h"
#include "platform/random.h"
#include "platform/short_name.h"
#include "platform/state_dir.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr char kFolder[] = "/dev/shm";  // of the C library's shared memory, too

/// The folder is open to everybody, so the name of each account's memory differs, and so does that of each
/// state directory.
std::string folder_of_own() { return state_dir() + "/memory/" + std::to_string(::geteuid()) + "/"; }

/// Long names end in a digest, which no other has.
std::string path_of(const std::string& name) {
  return std::string(kFolder) + "/" + short_name(file_name(folder_of_own() + name), NAME_MAX);
}

/// Leads to an open file, whatever its name is.
struct PathOfOpen {
  explicit PathOfOpen(const UniqueFd& file) {
    std::snprintf(text, sizeof text, "/proc/self/fd/%d", file.get());
  }
  char text[32];
};

/// Whether the file has its name still.
bool is_there(const UniqueFd& file) {
  struct stat status {};
  return ::fstat(file.get(), &status) == 0 && status.st_nlink > 0;
}

bool is_own(const UniqueFd& file) {
  struct stat status {};
  return ::fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == ::geteuid();
}

UniqueFd open_own(const std::string& path) {
  const UniqueFd found = open_name(AT_FDCWD, path.c_str());
  if (!found) return {};
  if (is_own(found)) return UniqueFd(::open(PathOfOpen(found).text, O_RDWR | O_NONBLOCK | O_CLOEXEC));
  errno = EACCES;
  return {};
}

/// Takes the name of a file unless somebody has it mapped: that keeps its lock, also where all descriptors
/// were closed. True when the name is free now.
bool remove_abandoned(const UniqueFd& file, const std::string& path) {
  if (::flock(file.get(), LOCK_EX | LOCK_NB) != 0) return false;
  return !is_there(file) || ::unlink(path.c_str()) == 0;
}

/// The same for whatever has the name. What isn't ours may go as it is.
bool free_name(const char* path) {
  const UniqueFd file = open_own(path);
  return file ? remove_abandoned(file, path) : errno == ENOENT || errno == EACCES;
}

/// Takes away what its last users have left behind: those that were killed or became other programs. In a
/// folder that strangers have filled, some of it.
void remove_all_abandoned() {
  constexpr size_t kMostNames = 10'000;
  const UniqueFd folder(::open(kFolder, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!folder) return;
  const std::string start = file_name(folder_of_own()).substr(0, NAME_MAX - digest_name("").size());
  for (const std::string& name : names_in(folder.get(), kMostNames)) {
    if (name.starts_with(start)) free_name((std::string(kFolder) + "/" + name).c_str());
  }
}

/// A process shows that it lives by a lock on one byte of the file, far behind its end. A mapping keeps that
/// until the process is gone, also where all descriptors were closed.
struct flock byte_of(uint32_t number) {
  struct flock byte {};
  byte.l_type = F_WRLCK;
  byte.l_whence = SEEK_SET;
  byte.l_start = off_t{1} << 40 | number;
  byte.l_len = 1;
  return byte;
}

constexpr uint32_t kUnknown = 1;  // of processes that can't show that they live

std::mutex numbers;  // a process forked meanwhile would keep the lock, too
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return numbers; });

}  // namespace

SharedMemory::SharedMemory(std::string path, const UniqueFd& file, size_t size)
    : path_(std::move(path)),
      file_(file.get()),
      size_(size),
      data_(static_cast<char*>(::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0))) {
  if (data_ == MAP_FAILED) throw_system_error("mmap");
  const std::lock_guard lock(numbers);
  take_number(UniqueFd(::open(PathOfOpen(file).text, O_RDWR | O_CLOEXEC)));
}

SharedMemory::SharedMemory(SharedMemory&& other) noexcept
    : path_(std::move(other.path_)),
      nameless_(std::move(other.nameless_)),
      file_(other.file_),
      size_(other.size_),
      data_(std::exchange(other.data_, nullptr)),
      number_(other.number_),
      process_(other.process_),
      life_sign_(other.life_sign_) {}

SharedMemory::~SharedMemory() {
  if (!data_) return;
  ::munmap(data_, size_);
  if (life_sign_ && process_ == fork_depth()) ::munmap(life_sign_, 1);
  nameless_.reset();
  try {
    free_name(path_.c_str());
    remove_all_abandoned();
  } catch (const std::exception&) {  // then whoever comes next does it
  }
}

SharedMemory SharedMemory::create(const std::string& name, size_t size) {
  insist_on_length(size);
  remove_all_abandoned();
  UniqueFd file(::open(kFolder, O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
  if (!file || ::flock(file.get(), LOCK_SH) != 0) throw_system_error("shared memory");
  // Taken now: else whoever touches it later would be ended when there is no more.
  int error = EINTR;
  while (error == EINTR) error = ::posix_fallocate(file.get(), 0, off_t(size));
  if (error) throw_system_error("shared memory", error);
  SharedMemory made(path_of(name), file, size);
  made.nameless_ = std::move(file);
  return made;
}

void SharedMemory::publish() {
  const PathOfOpen nameless(nameless_);
  const auto link = [&](const std::string& path) {
    if (::linkat(AT_FDCWD, nameless.text, AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0) return true;
    if (errno != EEXIST) throw_system_error("shared memory");
    return false;
  };
  if (!link(path_)) {
    const struct Aside {
      ~Aside() { ::unlink(path.c_str()); }
      const std::string path = format("%s/=%016llx", kFolder, random_number<unsigned long long>());
    } aside;
    if (!link(aside.path) || take_name(aside.path, path_, free_name) != 0)
      throw_system_error("shared memory", EEXIST);
  }
  nameless_.reset();
}

SharedMemory SharedMemory::open(const std::string& name) {
  remove_all_abandoned();
  const std::string path = path_of(name);
  free_name(path.c_str());
  const UniqueFd file = open_own(path);
  if (!file) throw_system_error("shared memory");
  if (TEMP_FAILURE_RETRY(::flock(file.get(), LOCK_SH)) != 0) throw_system_error("shared memory");
  struct stat status {};
  if (::fstat(file.get(), &status) != 0) throw_system_error("shared memory");
  if (status.st_nlink == 0) throw_system_error("shared memory", ENOENT);
  return {path, file, size_t(status.st_size)};
}

/// Nothing when somebody has taken its name away, or when it belongs to the account that this process had.
UniqueFd SharedMemory::open_again() const try {
  UniqueFd file = open_own(path_);
  return file_.is_on(file.get()) ? std::move(file) : UniqueFd();
} catch (const std::exception&) {
  return {};
}

/// `file` must have been opened for this alone.
void SharedMemory::take_number(const UniqueFd& file) {
  number_ = kUnknown;
  process_ = fork_depth();
  life_sign_ = nullptr;
  const uint32_t number = random_number<uint32_t>() | 2;
  struct flock byte = byte_of(number);
  if (!file || ::fcntl(file.get(), F_OFD_SETLK, &byte) != 0) return;
  void* const sign = ::mmap(nullptr, 1, PROT_NONE, MAP_SHARED, file.get(), 0);
  if (sign == MAP_FAILED) return;
  ::madvise(sign, 1, MADV_DONTFORK);
  life_sign_ = sign;
  number_ = number;
}

uint32_t SharedMemory::own_number() {
  const std::lock_guard lock(numbers);
  if (process_ != fork_depth()) take_number(open_again());
  return number_;
}

std::optional<bool> SharedMemory::has_ended(uint32_t number) const {
  const UniqueFd file = open_again();
  struct flock byte = byte_of(number);
  if (number == kUnknown || !file || ::fcntl(file.get(), F_OFD_GETLK, &byte) != 0) return std::nullopt;
  return byte.l_type == F_UNLCK;
}

bool sleep_on(uint32_t* word, uint32_t value) {
  const timespec moment{0, 100'000'000};
  return ::syscall(SYS_futex, word, FUTEX_WAIT, value, &moment, nullptr, 0) == 0 || errno != ETIMEDOUT;
}

void wake_one(uint32_t* word) { ::syscall(SYS_futex, word, FUTEX_WAKE, 1, nullptr, nullptr, 0); }

}  // namespace qvx

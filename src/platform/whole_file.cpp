#include "platform/whole_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "platform/error.h"
#include "platform/regular_file.h"

namespace qvx {
namespace {

void write_all(int file, std::string_view text) {
  while (!text.empty()) {
    const ssize_t done = ::write(file, text.data(), text.size());
    if (done < 0 && errno != EINTR) throw_system_error("write a file");
    if (done > 0) text.remove_prefix(size_t(done));
  }
}

/// Whether a file holds this text and nothing else, as far as it can be read.
bool holds(int file, std::string_view text) {
  std::string found(text.size() + 1, '\0');
  const ssize_t length = ::pread(file, found.data(), found.size(), 0);
  return length < 0 || std::string_view(found).substr(0, size_t(length)) == text;
}

/// Reserves a file's first bytes on the disk. Some file systems can't do that.
void make_room(int file, size_t size, off_t old_size) {
  if (TEMP_FAILURE_RETRY(::fallocate(file, 0, 0, off_t(size))) == 0 || errno == EOPNOTSUPP) return;
  const int refusal = errno;
  (void)!::ftruncate(file, old_size);  // a part of it may be there
  throw_system_error("make room for a text", refusal);
}

}  // namespace

UniqueFd open_to_read(const char* path) noexcept {
  constexpr int kFlags = O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
  const UniqueFd name(::open(path, O_PATH | O_CLOEXEC));
  struct stat found;
  if (!name || ::fstat(name.get(), &found) != 0) return {};
  const bool is_device = S_ISCHR(found.st_mode) || S_ISBLK(found.st_mode);
  if (is_device && !(found.st_mode & S_IROTH)) {
    errno = ENXIO;
    return {};
  }
  char same[32];
  std::snprintf(same, sizeof same, "/proc/self/fd/%d", name.get());
  UniqueFd file(::open(same, kFlags));
  const bool lacks_proc = !file && errno == ENOENT;
  return lacks_proc ? UniqueFd(::open(path, kFlags)) : std::move(file);
}

std::string read_whole_file(const std::string& path, size_t most) {
  const UniqueFd file = open_to_read(path.c_str());
  struct stat found;
  if (!file || ::fstat(file.get(), &found) != 0) throw_system_error("open a file");
  if (size_t(found.st_size) > most) throw_system_error("read a large file", EFBIG);
  std::string bytes(size_t(found.st_size), '\0');
  size_t length = 0;
  while (length < bytes.size()) {
    const ssize_t got = ::read(file.get(), bytes.data() + length, bytes.size() - length);
    if (got < 0 && errno != EINTR) throw_system_error("read a file");
    if (got == 0) break;
    if (got > 0) length += size_t(got);
  }
  bytes.resize(length);
  return bytes;
}

void replace_file(const std::string& folder, const ReplacedFile& names, std::string_view text) {
  constexpr mode_t kReadableByAll = 0644;
  const UniqueFd place = open_existing_folder(folder.c_str(), O_RDONLY);
  if (!place) throw_system_error("open a folder");
  const struct Remnant {
    ~Remnant() { ::unlinkat(place, name.c_str(), 0); }
    int place;
    const std::string& name;
  } remnant{place.get(), names.next};
  UniqueFd file =
      open_regular_file(place.get(), names.next.c_str(), O_WRONLY | O_CREAT | O_TRUNC, kReadableByAll);
  if (!file) throw_system_error("make a file");
  write_all(file.get(), text);
  if (::fsync(file.get()) != 0 || ::close(file.release()) != 0) throw_system_error("bring a file to disk");

  // The previous file is a courtesy: without it the new one still counts.
  ::unlinkat(place.get(), names.previous.c_str(), 0);
  (void)!::linkat(place.get(), names.name.c_str(), place.get(), names.previous.c_str(), 0);
  if (::renameat(place.get(), names.next.c_str(), place.get(), names.name.c_str()) != 0) {
    throw_system_error("replace a file");
  }
  if (::fsync(place.get()) != 0) throw_system_error("bring a folder to disk");
}

void write_whole_file(const std::string& path, std::string_view text) {
  constexpr off_t kShort = 4096;
  constexpr int kMostTries = 100;
  UniqueFd file = open_regular_file(AT_FDCWD, path.c_str(), O_RDWR | O_CREAT, 0666);
  if (!file && errno == EACCES) file = open_regular_file(AT_FDCWD, path.c_str(), O_WRONLY | O_CREAT, 0666);
  // Who writes at the same time may leave a mixture: the last one of them sees that.
  for (int tries = 0; tries == 0 || (tries < kMostTries && !holds(file.get(), text)); ++tries) {
    struct stat old;
    if (!file || ::fstat(file.get(), &old) != 0) throw_system_error("open a file");
    if (!text.empty()) {
      // A short old text is covered at once: nobody finds its end behind the new one.
      std::string bytes(text);
      bytes.resize(std::max(text.size(), size_t(std::min(old.st_size, kShort))));
      make_room(file.get(), bytes.size(), old.st_size);
      ::lseek(file.get(), 0, SEEK_SET);
      write_all(file.get(), bytes);
    }
    if (::ftruncate(file.get(), off_t(text.size())) != 0) throw_system_error("write a file");
  }
  if (::close(file.release()) != 0) throw_system_error("write a file");
}

void remove_file(const std::string& folder, const std::string& name) {
  const UniqueFd place = open_existing_folder(folder.c_str(), O_RDONLY);
  const bool is_gone = place && ::unlinkat(place.get(), name.c_str(), 0) == 0;
  if (!is_gone && errno != ENOENT) throw_system_error("remove a file");
}

}  // namespace qvx

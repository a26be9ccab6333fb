#include "platform/whole_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/error.h"
#include "platform/random.h"
#include "platform/regular_file.h"
#include "platform/text.h"

namespace qvx {
namespace {

void write_all(int file, std::string_view text) {
  while (!text.empty()) {
    const ssize_t done = ::write(file, text.data(), text.size());
    if (done < 0 && errno != EINTR) throw_system_error("write a file");
    if (done > 0) text.remove_prefix(size_t(done));
  }
}

void bring_to_disk(UniqueFd file) {
  if (::fsync(file.get()) != 0 || ::close(file.release()) != 0) throw_system_error("bring a file to disk");
}

/// Makes the next one of a file with the same owner and rights. Nothing when that can't be: the name is a
/// link, or this account may change the file but not the folder.
UniqueFd make_next(int folder, const char* name, const char* next) {
  struct stat old;
  const bool is_there = ::fstatat(folder, name, &old, AT_SYMLINK_NOFOLLOW) == 0;
  if (is_there ? !S_ISREG(old.st_mode) || ::faccessat(folder, name, W_OK, AT_EACCESS) != 0
               : errno != ENOENT) {
    return {};
  }
  UniqueFd file(::openat(folder, next, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!file || !is_there) return file;
  if (::fchown(file.get(), old.st_uid, old.st_gid) == 0 && ::fchmod(file.get(), old.st_mode & 07777) == 0) {
    return file;
  }
  ::unlinkat(folder, next, 0);
  return {};
}

void write_in_place(const char* path, std::string_view text) {
  const UniqueFd file = open_regular_file(AT_FDCWD, path, O_WRONLY | O_CREAT, 0666);
  if (!file) throw_system_error("open a file");
  const int refusal = text.empty() ? 0 : ::posix_fallocate(file.get(), 0, off_t(text.size()));
  if (refusal != 0) throw_system_error("make room for a text", refusal);
  write_all(file.get(), text);
  if (::ftruncate(file.get(), off_t(text.size())) != 0) throw_system_error("write a file");
}

}  // namespace

std::string read_whole_file(const std::string& path, size_t most) {
  const UniqueFd file = open_regular_file(AT_FDCWD, path.c_str(), O_RDONLY);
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
  bring_to_disk(std::move(file));

  // The previous file is a courtesy: without it the new one still counts.
  ::unlinkat(place.get(), names.previous.c_str(), 0);
  (void)!::linkat(place.get(), names.name.c_str(), place.get(), names.previous.c_str(), 0);
  if (::renameat(place.get(), names.next.c_str(), place.get(), names.name.c_str()) != 0) {
    throw_system_error("replace a file");
  }
  if (::fsync(place.get()) != 0) throw_system_error("bring a folder to disk");
}

void write_whole_file(const std::string& path, std::string_view text) {
  const size_t slash = path.rfind('/') + 1;
  const std::string above = path.substr(0, slash), name = path.substr(slash);
  const std::string next = format(".%08x.new", random_number<uint32_t>());
  const UniqueFd place = open_existing_folder(above.empty() ? "." : above.c_str(), O_RDONLY);
  UniqueFd file = place ? make_next(place.get(), name.c_str(), next.c_str()) : UniqueFd();
  if (!file) return write_in_place(path.c_str(), text);
  try {
    write_all(file.get(), text);
    bring_to_disk(std::move(file));
    if (::renameat(place.get(), next.c_str(), place.get(), name.c_str()) == 0) return;
    if (errno != EBUSY) throw_system_error("replace a file");
  } catch (...) {
    ::unlinkat(place.get(), next.c_str(), 0);
    throw;
  }
  ::unlinkat(place.get(), next.c_str(), 0);
  write_in_place(path.c_str(), text);  // a container has the file mounted
}

void remove_file(const std::string& folder, const std::string& name) {
  const UniqueFd place = open_existing_folder(folder.c_str(), O_RDONLY);
  const bool is_gone = place && ::unlinkat(place.get(), name.c_str(), 0) == 0;
  if (!is_gone && errno != ENOENT) throw_system_error("remove a file");
}

}  // namespace qvx

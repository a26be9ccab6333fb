#include "platform/regular_file.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <cstring>
#include <thread>

#include "platform/clock.h"
#include "platform/ownership.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr int kMostLinks = 40;  // as in the kernel

UniqueFd refuse(int error) {
  errno = error;
  return {};
}

bool is_trusted(const struct stat& status) { return status.st_uid == ::geteuid() || is_root(status.st_uid); }

/// Whether a new file may be made where the links of a folder lead: its owner can bring links of others
/// there.
bool may_make_behind_links_of(int folder) {
  struct stat status {};
  return ::fstatat(folder, ".", &status, 0) == 0 && is_trusted(status);
}

/// Reads the link that `refusal` to open a name may be due to into `target` (PATH_MAX bytes). Returns 0, or
/// why it is not followed.
int read_link(int folder, const char* name, char* target, int refusal, struct stat& status) {
  const bool may_be_link = refusal == ELOOP || refusal == ENOTDIR || refusal == EEXIST;
  if (!may_be_link || (refusal == EEXIST && !may_make_behind_links_of(folder))) return refusal;
  const UniqueFd link(::openat(folder, name, O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!link || ::fstat(link.get(), &status) != 0) return errno;
  if (!S_ISLNK(status.st_mode)) return refusal;
  const ssize_t length = ::readlinkat(link.get(), "", target, PATH_MAX - 1);
  if (length < 0) return errno;
  target[length] = '\0';
  return 0;
}

UniqueFd open_folder(int parent, const char* name) {
  return UniqueFd(::openat(parent, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

UniqueFd open_or_make(int parent, const char* name) {
  UniqueFd folder = open_folder(parent, name);
  if (folder || errno != ENOENT) return folder;
  if (::mkdirat(parent, name, 0777) != 0 && errno != EEXIST) return {};
  return open_folder(parent, name);
}

enum class End { folder, file };

/// Whether everybody can put links into a folder, as into "/tmp". Those of its owner belong there.
bool is_open_to_all_but(uid_t owner, int folder) {
  struct stat status {};
  return ::fstatat(folder, ".", &status, 0) != 0 || (status.st_uid != owner && (status.st_mode & S_IWOTH));
}

/// Opens a file where a stranger's link leads, if it's his: to open another's may do something already.
template <class Open>
UniqueFd open_file_of(uid_t account, int folder, const char* name, Open open) {
  struct stat status {};
  if (::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) != 0) return {};
  if (S_ISREG(status.st_mode) && status.st_uid == account) return open(folder, name);
  return refuse(S_ISLNK(status.st_mode) ? ELOOP : EACCES);
}

/// A file server may have promised a client that nobody changes the file, and takes that back when it's
/// opened. Others than the file's owner can't have such a lease, and a stranger would keep it.
bool may_be_free_soon(int folder, const char* name) {
  struct stat status {};
  return errno == EWOULDBLOCK && ::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) == 0 &&
         is_trusted(status);
}

/// A stranger whose link is followed.
struct Guide {
  static constexpr uid_t kNobody = -1;
  uid_t account = kNobody;
  size_t behind = 0;  ///< the length of the path that comes after what the link leads to
  explicit operator bool() const { return account != kNobody; }
};

/// Goes from folder to folder, so that nobody can exchange one that was looked at. `open_next` opens those on
/// the way, `open_last` what the path leads to; neither follows links. A stranger's link is followed to what
/// belongs to him, and on from there.
template <class OpenNext, class OpenLast>
UniqueFd walk(int start, const char* path, OpenNext open_next, OpenLast open_last, End end_of_path) {
  UniqueFd reached;
  Guide guide;
  struct stat status {};
  char rest[PATH_MAX], target[PATH_MAX];
  if (!put(rest, sizeof rest, path)) return refuse(ENAMETOOLONG);
  for (int links = 0; links <= kMostLinks;) {
    char* name = rest;
    if (*name == '/') {
      reached = open_folder(AT_FDCWD, "/");
      if (!reached) return {};
      name += std::strspn(name, "/");
    }
    char* const end = ::strchrnul(name, '/');
    const char* const behind = end + std::strspn(end, "/");
    const bool is_last = !*behind, is_file = is_last && end_of_path == End::file;
    *end = '\0';
    const int folder = reached ? reached.get() : start;
    const char* const entry = *name ? name : ".";
    UniqueFd found = !guide    ? (is_last ? open_last(folder, entry) : open_next(folder, entry))
                     : is_file ? open_file_of(guide.account, folder, entry, open_last)
                               : open_folder(folder, entry);  // he has nothing made elsewhere
    if (found && guide && std::strlen(behind) <= guide.behind) {
      if (::fstat(found.get(), &status) != 0 || status.st_uid != guide.account) return refuse(EACCES);
      guide = {};
    }
    if (found && is_last) return found;
    if (found) {
      reached = std::move(found);
      std::memmove(rest, behind, std::strlen(behind) + 1);
      continue;
    }
    const int refusal = errno;
    int error = read_link(folder, name, target, refusal, status);
    if (!error && !is_trusted(status)) {
      if (!guide) guide = {status.st_uid, std::strlen(behind)};
      const bool leads_nowhere = refusal == EEXIST || (is_file && is_open_to_all_but(status.st_uid, folder));
      if (leads_nowhere || guide.account != status.st_uid) error = EACCES;
    }
    if (error) return refuse(refusal == EEXIST ? EEXIST : error);
    ++links;
    if (std::strlen(target) + 1 + std::strlen(behind) >= sizeof target) return refuse(ENAMETOOLONG);
    if (!is_last) std::strcat(std::strcat(target, "/"), behind);
    std::strcpy(rest, target);
  }
  return refuse(ELOOP);
}

}  // namespace

UniqueFd open_or_make_folder(const char* path) noexcept {
  return walk(AT_FDCWD, path, open_or_make, open_or_make, End::folder);
}

UniqueFd open_existing_folder(const char* path, int flags) noexcept {
  flags |= O_DIRECTORY | O_CLOEXEC;
  const open_how without_links{.flags = uint64_t(flags), .mode = 0, .resolve = RESOLVE_NO_SYMLINKS};
  UniqueFd direct(int(::syscall(SYS_openat2, AT_FDCWD, path, &without_links, sizeof without_links)));
  if (direct) return direct;  // as nearly always

  const UniqueFd found = walk(AT_FDCWD, path, open_folder, open_folder, End::folder);
  return found ? UniqueFd(::openat(found.get(), ".", flags)) : UniqueFd();
}

UniqueFd open_regular_file(int folder, const char* path, int flags, mode_t mode) noexcept {
  const auto open_last = [=](int parent, const char* name) {
    for (const Deadline limit = Deadline::after(std::chrono::seconds(1));;) {
      UniqueFd file(::openat(parent, name, flags | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC, mode));
      if (file || !may_be_free_soon(parent, name) || limit.passed()) return file;
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  };
  UniqueFd file = walk(folder, path, open_folder, open_last, End::file);
  struct stat status {};
  if (!file || ::fstat(file.get(), &status) != 0) return {};
  if (S_ISREG(status.st_mode)) return file;
  return refuse(S_ISDIR(status.st_mode) ? EISDIR : ENXIO);
}

}  // namespace qvx

#include "platform/regular_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <climits>
#include <cstring>

#include "platform/text.h"

namespace qvx {
namespace {

constexpr int kMostLinks = 40;  // as in the kernel

UniqueFd refuse(int error) {
  errno = error;
  return {};
}

/// Reads a link into `target` (PATH_MAX bytes). Returns 0, or why it is not followed; `not_a_link` when it is
/// none.
int read_link(int folder, const char* name, char* target, int not_a_link) {
  const UniqueFd link(::openat(folder, name, O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status {};
  if (!link || ::fstat(link.get(), &status) != 0) return errno;
  if (!S_ISLNK(status.st_mode)) return not_a_link;
  if (status.st_uid != 0 && status.st_uid != ::geteuid()) return EACCES;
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

/// Goes from folder to folder, so that nobody can exchange one that was looked at. `open_next` opens those on
/// the way, `open_last` what the path leads to; neither follows links.
template <class OpenNext, class OpenLast>
UniqueFd walk(int start, const char* path, OpenNext open_next, OpenLast open_last) {
  UniqueFd reached;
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
    const bool is_last = !*behind;
    *end = '\0';
    const int folder = reached ? reached.get() : start;
    UniqueFd found = is_last ? open_last(folder, *name ? name : ".") : open_next(folder, name);
    if (found && is_last) return found;
    if (found) {
      reached = std::move(found);
      std::memmove(rest, behind, std::strlen(behind) + 1);
      continue;
    }
    if (errno != ELOOP && errno != ENOTDIR) return {};
    if (const int error = read_link(folder, name, target, errno)) return refuse(error);
    ++links;
    if (std::strlen(target) + 1 + std::strlen(behind) >= sizeof target) return refuse(ENAMETOOLONG);
    if (!is_last) std::strcat(std::strcat(target, "/"), behind);
    std::strcpy(rest, target);
  }
  return refuse(ELOOP);
}

}  // namespace

UniqueFd open_or_make_folder(const char* path) noexcept {
  return walk(AT_FDCWD, path, open_or_make, open_or_make);
}

UniqueFd open_regular_file(int folder, const char* path, int flags, mode_t mode) noexcept {
  const auto open_last = [=](int parent, const char* name) {
    return UniqueFd(::openat(parent, name, flags | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC, mode));
  };
  UniqueFd file = walk(folder, path, open_folder, open_last);
  struct stat status {};
  if (!file || ::fstat(file.get(), &status) != 0) return {};
  if (S_ISREG(status.st_mode)) return file;
  return refuse(S_ISDIR(status.st_mode) ? EISDIR : ENXIO);
}

}  // namespace qvx

#include "platform/folder.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string_view>

#include "platform/error.h"
#include "platform/unique_fd.h"

namespace qvx {

namespace {

/// Calls `use` with the name of each entry. False, with the reason in errno, when not all could be read.
template <class Use>
bool for_each_entry(UniqueFd folder, Use use) {
  if (!folder) return false;
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(::fdopendir(folder.get()), ::closedir);
  if (!entries) return false;
  folder.release();
  for (;;) {
    errno = 0;
    const dirent* const entry = ::readdir(entries.get());
    if (!entry) return errno == 0;
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") use(::dirfd(entries.get()), entry->d_name);
  }
}

UniqueFd open_folder(int parent, const char* path) {
  return UniqueFd(::openat(parent, path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

std::vector<std::string> names_of(UniqueFd folder) {
  std::vector<std::string> names;
  if (!for_each_entry(std::move(folder), [&](int, const char* name) { names.emplace_back(name); })) {
    throw_system_error("read a folder");
  }
  std::sort(names.begin(), names.end());
  return names;
}

void remove_below(int parent, const char* path) noexcept {
  if (::unlinkat(parent, path, 0) == 0 || errno != EISDIR) return;
  for_each_entry(open_folder(parent, path), remove_below);
  ::unlinkat(parent, path, AT_REMOVEDIR);
}

}  // namespace

std::vector<std::string> names_in(int folder) { return names_of(open_folder(folder, ".")); }
std::vector<std::string> names_in(const std::string& path) {
  return names_of(open_folder(AT_FDCWD, path.c_str()));
}

void remove_tree(const char* path) noexcept { remove_below(AT_FDCWD, path); }

}  // namespace qvx

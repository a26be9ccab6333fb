#include "platform/folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <exception>
#include <string_view>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/mounts.h"
#include "platform/random.h"
#include "platform/text.h"
#include "platform/unique_fd.h"

namespace qvx {

namespace {

/// Calls `use` with the name of each entry until it says no. False, with the reason in errno, when they could
/// not be read.
template <class Use>
bool for_each_entry(int folder, Use use) {
  alignas(dirent64) char entries[8192];
  for (;;) {
    const ssize_t size = ::getdents64(folder, entries, sizeof entries);
    if (size <= 0) return size == 0;
    for (ssize_t place = 0; place < size;) {
      const auto* const entry = reinterpret_cast<const dirent64*>(entries + place);
      const std::string_view name = entry->d_name;
      if (name != "." && name != ".." && !use(entry->d_name)) return true;
      place += entry->d_reclen;
    }
  }
}

UniqueFd open_folder(int parent, const char* path) {
  return UniqueFd(::openat(parent, path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

std::vector<std::string> names_of(const UniqueFd& folder, size_t most = SIZE_MAX) {
  std::vector<std::string> names;
  const auto keep = [&](const char* name) {
    names.emplace_back(name);
    return names.size() < most;
  };
  if (!folder || !for_each_entry(folder.get(), keep)) {
    throw_system_error("read a folder");
  }
  std::sort(names.begin(), names.end());
  // On some disks one that is removed and made anew meanwhile comes twice.
  names.erase(std::unique(names.begin(), names.end()), names.end());
  return names;
}

/// What has a name, without what strangers have mounted on it.
UniqueFd open_entry(int folder, const char* name) try {
  return open_name(folder, name);
} catch (const std::exception&) {  // there is no memory to look for mounts
  return {};
}

/// Removes a file, a link or an empty folder.
bool remove_entry(int folder, const char* name) {
  const auto remove = [=] {
    return ::unlinkat(folder, name, 0) == 0 ||
           (errno == EISDIR && ::unlinkat(folder, name, AT_REMOVEDIR) == 0);
  };
  return remove() || (errno == EBUSY && open_entry(folder, name) && remove());
}

/// Removes what a folder holds. What lies deeper first moves up into it, so no depth is too much. Whoever
/// works in one of the folders may add to them as fast as this removes: so it says no when its time ends
/// while it's getting on.
bool empty_folder(int top, const Deadline& limit) {
  auto moved = uint64_t(Clock::now().time_since_epoch().count());  // others may have moved some before
  const auto move_up = [&](int folder, const char* name) {
    char new_name[24];
    do {
      std::snprintf(new_name, sizeof new_name, "%lu", moved++);
    } while (has_name(top, new_name));
    return ::renameat(folder, name, top, new_name) == 0;
  };
  for (bool changed = true; changed;) {
    changed = false;
    ::lseek(top, 0, SEEK_SET);
    for_each_entry(top, [&](const char* name) {
      bool removed = remove_entry(top, name);
      if (!removed) {
        const UniqueFd folder = open_folder(open_entry(top, name).get(), ".");
        for_each_entry(folder.get(), [&](const char* inner) {
          changed |= remove_entry(folder.get(), inner) || move_up(folder.get(), inner);
          return !limit.passed();
        });
        removed = remove_entry(top, name);
      }
      changed |= removed;
      return !limit.passed();
    });
    if (limit.passed()) return !changed;
  }
  return true;
}

/// Whether a folder may have been made by this account just now.
bool is_new(int folder) {
  struct stat found;
  bool is_empty = true;
  return ::fstat(folder, &found) == 0 && found.st_uid == ::geteuid() &&
         for_each_entry(folder, [&](const char*) { return is_empty = false; }) && is_empty;
}

/// Makes a folder that only this account can use, and opens it.
UniqueFd make_own_folder(int above, const char* name) {
  if (::mkdirat(above, name, 0700) != 0) throw_system_error("make a folder");
  UniqueFd folder = open_folder(above, name);
  // Who owns the folder above may have put another one there, to have that opened to everybody.
  const int refusal = !folder ? errno : is_new(folder.get()) ? 0 : EACCES;
  if (refusal == 0) return folder;
  ::unlinkat(above, name, AT_REMOVEDIR);
  throw_system_error("open a new folder", refusal);
}

bool rename_file(const std::string& from, const std::string& to, unsigned how) {
  return ::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), how) == 0;
}

/// Removes what had a name until now. Another owner may have taken that since the last look: then it gets the
/// name back.
bool remove_replaced(const std::string& file, const std::string& name,
                     const std::function<bool(const char*)>& may_go) {
  struct Return {
    ~Return() {
      if (is_due) rename_file(file, name, RENAME_EXCHANGE);
    }
    const std::string &file, &name;
    bool is_due = true;
  } to_its_name{file, name};
  if (!may_go(file.c_str())) return false;
  to_its_name.is_due = false;
  remove_entry(AT_FDCWD, file.c_str());
  return true;
}

/// As `take_name`, but gives up with ENOENT or EBUSY when something has just changed there.
int try_to_take_name(const std::string& file, const std::string& name,
                     const std::function<bool(const char*)>& may_go) {
  if (rename_file(file, name, RENAME_NOREPLACE)) return 0;
  if (errno != EEXIST) throw_system_error("rename a file");
  if (!may_go(name.c_str())) return EADDRINUSE;
  if (!rename_file(file, name, RENAME_EXCHANGE)) return errno;
  return remove_replaced(file, name, may_go) ? 0 : EADDRINUSE;
}

}  // namespace

std::vector<std::string> names_in(int folder, size_t most) {
  return names_of(open_folder(folder, "."), most);
}
std::vector<std::string> names_in(const std::string& path) {
  return names_of(open_folder(AT_FDCWD, path.c_str()));
}

bool has_name(int folder, const char* path) noexcept {
  struct statx found;
  return ::statx(folder, path, AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC, 0, &found) == 0;
}

void make_folder(int above, const std::string& path, mode_t mode, const std::function<void(int)>& fill) {
  const std::string name = path.substr(0, path.find_last_not_of('/') + 1);
  const std::string aside = name + format("-%016lx", random_number<uint64_t>());
  const UniqueFd folder = make_own_folder(above, aside.c_str());
  try {
    if (::fchmod(folder.get(), mode) != 0) throw_system_error("open a new folder to others");
    fill(folder.get());
    if (::renameat2(above, aside.c_str(), above, name.c_str(), RENAME_NOREPLACE) != 0)
      throw_system_error("name a new folder");
  } catch (...) {
    empty_folder(folder.get(),
                 Deadline::after(kTimeToRemove));  // what has its name may be another one by now
    ::unlinkat(above, aside.c_str(), AT_REMOVEDIR);
    throw;
  }
}

int take_name(const std::string& file, const std::string& name,
              const std::function<bool(const char*)>& may_go) {
  constexpr int kAttempts = 10;  // others may take and leave the name meanwhile, or mount something there
  int refusal = ENOENT;
  for (int i = 0; i < kAttempts && (refusal == ENOENT || refusal == EBUSY); ++i) {
    refusal = try_to_take_name(file, name, may_go);
  }
  return refusal;
}

bool remove_tree(int parent, const char* path, const Deadline& limit) noexcept {
  if (remove_entry(parent, path)) return true;
  const UniqueFd folder = open_folder(open_entry(parent, path).get(), ".");
  const bool is_done = !folder || empty_folder(folder.get(), limit);
  return ::unlinkat(parent, path, AT_REMOVEDIR) == 0 || is_done;
}

}  // namespace qvx

/*
 * Opens, locks, moves and makes the folders and files of keys, by paths below an open folder.
 * Paths are walked by open_below(): with one openat2() call at first, and part by part when that
 * meets a mount, so that a stranger's is refused and another passed. A missing entry comes back as
 * an empty descriptor, and the callers decide whether that is an error. lock_value() tries again
 * until it has the lock, while make_key() builds a key at its place and applies its rights last.
 */
#include "platform/registry/key_files.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/folder.h"
#include "platform/mounts.h"
#include "platform/registry/key_names.h"
#include "platform/registry/key_value_file.h"
#include "platform/text.h"

namespace qvx {

namespace {

// ENOTDIR comes when a file stands where the path needs a folder: then there is nothing below it
// either.
bool is_missing(int error) { return error == ENOENT || error == ENOTDIR; }

UniqueFd open_without_links(int folder, const std::string& path, int flags, uint64_t resolve = 0) {
  open_how how{};
  how.flags = uint64_t(flags | O_CLOEXEC);
  how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS | resolve;
  return UniqueFd(int(::syscall(SYS_openat2, folder, path.c_str(), &how, sizeof how)));
}

/// The administrator may have mounted something on the way, or a key's owner: then it's EXDEV.
UniqueFd open_over_mounts(int folder, const std::string& path, int flags) {
  UniqueFd reached;
  for (std::string_view rest = path; !rest.empty();) {
    const std::string part(take_field(rest, '/'));
    const int from = reached ? reached.get() : folder;
    if (rest.empty()) {
      // The last part gets the caller's flags at once unless it is a mount itself. O_PATH has no
      // effect on a device or a pipe, so a mount is judged before it is really opened.
      UniqueFd file = open_without_links(from, part, flags, RESOLVE_NO_XDEV);
      if (file || errno != EXDEV) return file;
    }
    reached = open_without_links(from, part, O_PATH | O_NOFOLLOW);
    if (!reached) return {};
    if (!is_strangers_mount(reached.get())) continue;
    errno = EXDEV;
    return {};
  }
  // An O_PATH descriptor can't be read or written. Opening it through /proc gives the very file
  // that was checked, wherever its path leads by now. That entry is a link itself, so O_NOFOLLOW
  // has to go.
  const std::string same_file = format("/proc/self/fd/%d", reached.get());
  return UniqueFd(::open(same_file.c_str(), (flags & ~O_NOFOLLOW) | O_CLOEXEC));
}

// The pauses double from 20 microseconds: 20, 40, 80, 160, 320, 640, and from then on 1000.
constexpr std::chrono::microseconds kLongestPause{1000};

UniqueFd make_file(int folder, const char* name) {
  UniqueFd file(::openat(folder, name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!file) throw_system_error("make a key's file");
  return file;
}

/// Nothing when somebody else has the lock.
std::optional<LockedValue> try_lock_value(int root, const std::string& path) {
  // Both files from one folder: another key may take the place of the one at `path`.
  const UniqueFd folder = open_below(root, path, O_PATH | O_DIRECTORY);
  UniqueFd file, turn;
  if (folder) file = open_below(folder.get(), kValueFile, O_RDWR | O_NONBLOCK);
  if (file) turn = open_below(folder.get(), kLockFile, O_WRONLY | O_NONBLOCK);
  if (!turn) throw_system_error(("write " + key_name(path, '.')).c_str(), ENOENT);
  FileLock lock = FileLock::try_lock(std::move(turn));
  if (!lock) return std::nullopt;
  return LockedValue{std::move(lock), std::move(file)};
}

}  // namespace

UniqueFd open_below(int folder, const std::string& path, int flags) {
  UniqueFd file = open_without_links(folder, path, flags, RESOLVE_NO_XDEV);
  if (!file && errno == EXDEV) file = open_over_mounts(folder, path, flags);
  if (!file && !is_missing(errno)) throw_system_error("open a key");
  return file;
}

UniqueFd open_to_remove(int root, const std::string& path) {
  const UniqueFd folder = open_below(root, parent_of(path), O_PATH | O_DIRECTORY);
  if (!folder) return {};
  // Without a slash rfind() gives npos, and npos + 1 is 0: of "a/b" this is "b", of "a" the whole.
  UniqueFd found = open_name(folder.get(), path.c_str() + (path.rfind('/') + 1));
  if (!found && !is_missing(errno)) throw_system_error("open a key to remove it");
  return found;
}

std::vector<std::string> subkeys_in(int folder) try {
  std::vector<std::string> names = names_in(folder);
  std::erase_if(names, [](const std::string& name) { return name[0] == '.'; });
  return names;
} catch (const std::system_error& error) {
  if (error.code().value() == ENOENT) return {};  // it was removed since it was opened
  throw;
}

std::string parent_of(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == std::string::npos ? "." : path.substr(0, slash);
}

Place place_below(int folder, const std::string& path) {
  Place place{open_below(folder, parent_of(path), O_PATH | O_DIRECTORY), path.substr(path.rfind('/') + 1)};
  if (!place.folder) throw_system_error("open the parent of a key", ENOENT);
  return place;
}

bool move_entry(int from, const char* name, int to, const char* new_name) {
  // Check and move are one step: an entry that appears at the new place meanwhile gives EEXIST,
  // which is thrown, and isn't overwritten.
  if (::renameat2(from, name, to, new_name, RENAME_NOREPLACE) == 0) return true;
  if (is_missing(errno)) return false;
  throw_system_error("move a key");
}

void sync_folder(int folder, const std::string& path) {
  const UniqueFd found = open_below(folder, path, O_RDONLY | O_DIRECTORY);
  if (found && ::fsync(found.get()) != 0) throw_system_error("bring a key to disk");
}

LockedValue lock_value(int root, const std::string& path) {
  const Deadline limit = Deadline::after(kPatience);
  // The kernel has no lock with a time limit.
  for (auto pause = std::chrono::microseconds(20);; pause = std::min(2 * pause, kLongestPause)) {
    // The path is opened anew at every try, so a new key that took the old one's place meanwhile
    // is found. A missing key throws at once, without waiting for the limit.
    if (auto value = try_lock_value(root, path)) return std::move(*value);
    if (limit.passed()) throw_system_error((key_name(path, '.') + " is locked by somebody").c_str(), EBUSY);
    std::this_thread::sleep_for(pause);
  }
}

void make_key(int root, const std::string& path, const KeyValue& value, const KeyRights& rights,
              const KeyRights& parent) {
  const Place place = place_below(root, path);
  // 0700 here and 0600 for the files keep other accounts out until the rights are applied at the
  // end. A failure further down leaves the folder to the caller.
  if (::mkdirat(place.folder.get(), place.name.c_str(), 0700) != 0) throw_system_error("make a key");
  KeyParts key;
  key.folder = open_below(place.folder.get(), place.name, O_RDONLY | O_DIRECTORY);
  if (!key.folder) throw_system_error("open a new key", ENOENT);
  key.lock = make_file(key.folder.get(), kLockFile);
  key.value = make_file(key.folder.get(), kValueFile);
  write_slot(key.value.get(), {next_sequence(key.value.get()), value});
  // Rights equal to KeyRights{} say nothing. Then the parent's are taken, and its owners are set
  // only if that is allowed; rights that were asked for must be set in full.
  const bool inherited = rights == KeyRights{};
  apply_rights(key, inherited ? parent : rights, inherited ? Owners::set_if_allowed : Owners::must_be_set);
}

}  // namespace qvx

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/registry/key_transaction.h"

namespace qvx {

namespace {

/// The last part of a path.
const char* name_of(const std::string& path) { return path.c_str() + (path.rfind('/') + 1); }

/// Where a folder is taken apart. So short that it needs no memory.
std::string parts_of(const std::string& aside) { return aside + '+'; }

/// Whether there is a key, and not only a folder that is being moved.
bool is_key(int folder, const std::string& name) {
  return has_name(folder, (name + "/" + kValueFile).c_str());
}

/// Moves what a folder holds, for an overlay that can't move the folder itself. Another one that is there
/// already gets the rest. The value goes first: without it the folder is no key any more.
void move_in_parts(int from, const char* name, int to, const char* new_name) {
  const UniqueFd source(::openat(from, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat found;
  if (!source || ::fstat(source.get(), &found) != 0) throw_system_error("take a key apart");
  const bool is_there = ::mkdirat(to, new_name, 0700) == 0 || errno == EEXIST;
  const UniqueFd target(::openat(to, new_name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!is_there || !target || ::fchown(target.get(), found.st_uid, found.st_gid) != 0 ||
      ::fchmod(target.get(), found.st_mode & 07777) != 0) {
    throw_system_error("take a key apart");
  }
  std::vector<std::string> names = names_in(source.get());
  std::partition(names.begin(), names.end(), [](const std::string& part) { return part == kValueFile; });
  for (const std::string& part : names) {
    const char* const entry = part.c_str();
    if (::renameat2(source.get(), entry, target.get(), entry, RENAME_NOREPLACE) == 0) continue;
    if (errno != EXDEV && errno != EEXIST) throw_system_error("take a key apart");
    move_in_parts(source.get(), entry, target.get(), entry);
  }
  if (::unlinkat(from, name, AT_REMOVEDIR) != 0) throw_system_error("take a key apart");
}

}  // namespace

void KeyTransaction::open_place() { place_ = open_below(root_, parent_of(path_), O_PATH | O_DIRECTORY); }

void KeyTransaction::make_change() {
  if (new_.empty()) {
    take_out();
  } else if (old_.empty()) {
    put_in();
  } else {
    replace();
  }
}

void KeyTransaction::put_in() { move_entry(work_.file(), new_.c_str(), place_.get(), name_of(path_)); }

/// In one step, so that nobody misses the key or puts another one in between.
void KeyTransaction::replace() {
  const char *const aside = new_.c_str(), *const name = name_of(path_);
  const int work = work_.file(), place = place_.get();
  for (;;) {
    is_exchanged_ = ::renameat2(work, aside, place, name, RENAME_EXCHANGE) == 0;
    if (is_exchanged_) return;
    // The file system can't, or the old one was removed meanwhile.
    if (errno != EXDEV && errno != EINVAL && errno != ENOENT) throw_system_error("replace a key");
    if (errno != ENOENT) {
      write_journal();
      take_out();
    }
    if (::renameat2(work, aside, place, name, RENAME_NOREPLACE) == 0) return;
    if (errno != EEXIST) throw_system_error("replace a key");
  }
}

void KeyTransaction::take_out() {
  const char* const name = name_of(path_);
  const std::string parts = parts_of(old_);
  const int work = work_.file(), place = place_.get();
  if (!has_name(work, parts.c_str())) {
    if (::renameat2(place, name, work, old_.c_str(), RENAME_NOREPLACE) == 0 || errno == ENOENT) return;
    if (errno != EXDEV) throw_system_error("remove a key");
    write_journal();
  }
  // After a crash the key may have been created anew.
  const bool is_new = is_key(work, parts) && is_key(place, name);
  if (!is_new && has_name(place, name)) move_in_parts(place, name, work, parts.c_str());
  move_entry(work, parts.c_str(), work, old_.c_str());
}

void KeyTransaction::take_back() {
  const char *const aside = new_.c_str(), *const name = name_of(path_);
  const int work = work_.file(), place = place_.get();
  if (is_exchanged_) {
    if (::renameat2(place, name, work, aside, RENAME_EXCHANGE) != 0) throw_system_error("give a key back");
  } else if (!new_.empty() && !has_name(work, aside)) {
    move_entry(place, name, work, aside);
  }
  if (!old_.empty()) give_back();
  end_journal();
}

/// Undoes take_out(), also when that was cut off.
void KeyTransaction::give_back() {
  const char* const name = name_of(path_);
  const std::string parts = parts_of(old_);
  const int work = work_.file(), place = place_.get();
  const bool is_apart = has_name(work, parts.c_str());
  // A key that was removed may have been created anew since the crash.
  if (!has_name(place, name)) {
    move_entry(work, (is_apart ? parts : old_).c_str(), place, name);
  } else if (is_apart && !is_key(place, name)) {
    move_in_parts(work, parts.c_str(), place, name);
  }
}

}  // namespace qvx

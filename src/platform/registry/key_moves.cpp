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

// Where a folder is taken apart, and where an old key goes that can't be exchanged for the new one. So short
// that they need no memory.
std::string parts_of(const std::string& aside) { return aside + '+'; }
std::string old_of(const std::string& aside) { return aside + '~'; }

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

bool KeyTransaction::is_done(const Move& move) const {
  if (move.kind == Move::replaces) return inode_of(work_.file(), move.aside) != move.inode;
  return has_name(work_.file(), move.aside.c_str()) == (move.kind == Move::removes);
}

/// The folder that holds the key in the store; -1 when it's missing.
int KeyTransaction::folder_of(const Move& move) {
  const size_t slash = move.path.rfind('/');
  const auto above = slash == std::string::npos ? "." : std::string_view(move.path).substr(0, slash);
  auto found = parents_.find(above);
  if (found == parents_.end()) found = parents_.emplace(above, UniqueFd()).first;
  if (!found->second) found->second = open_below(root_, found->first, O_PATH | O_DIRECTORY);
  return found->second.get();
}

void KeyTransaction::make_all_moves() {
  try {
    for (const Move& move : moves_) {
      const int folder = folder_of(move);
      if (is_done(move)) continue;  // before a crash
      if (folder < 0) throw_system_error("open the parent of a key", ENOENT);
      make(move, folder);
    }
  } catch (...) {
    take_back();
    throw;
  }
}

void KeyTransaction::sync_moves() const {
  for (const auto& [path, folder] : parents_) {
    if (folder) sync_folder(folder.get(), ".");
  }
}

void KeyTransaction::take_back() {
  undo_moves();
  end_journal();
}

void KeyTransaction::make(const Move& move, int folder) {
  switch (move.kind) {
    case Move::creates:
      move_entry(work_.file(), move.aside.c_str(), folder, name_of(move.path));
      return;
    case Move::removes:
      return take_out(folder, move.path, move.aside);
    case Move::replaces:
      return replace(move, folder);
  }
}

/// In one step, so that nobody misses the key or puts another one in between.
void KeyTransaction::replace(const Move& move, int folder) {
  const char *const aside = move.aside.c_str(), *const name = name_of(move.path);
  const int work = work_.file();
  for (;;) {
    if (::renameat2(work, aside, folder, name, RENAME_EXCHANGE) == 0) return;
    // The file system can't, or the old one was removed meanwhile.
    if (errno != EXDEV && errno != EINVAL && errno != ENOENT) throw_system_error("replace a key");
    if (errno != ENOENT) {
      write_journal();
      take_out(folder, move.path, old_of(move.aside));
    }
    if (::renameat2(work, aside, folder, name, RENAME_NOREPLACE) == 0) return;
    if (errno != EEXIST) throw_system_error("replace a key");
  }
}

void KeyTransaction::take_out(int folder, const std::string& path, const std::string& aside) {
  const char* const name = name_of(path);
  const std::string parts = parts_of(aside);
  const int work = work_.file();
  if (!has_name(work, parts.c_str())) {
    if (::renameat2(folder, name, work, aside.c_str(), RENAME_NOREPLACE) == 0 || errno == ENOENT) return;
    if (errno != EXDEV) throw_system_error("remove a key");
    write_journal();
  }
  // After a crash the key may have been created anew.
  const bool is_new = is_key(work, parts) && is_key(folder, name);
  if (!is_new && has_name(folder, name)) move_in_parts(folder, name, work, parts.c_str());
  move_entry(work, parts.c_str(), work, aside.c_str());
}

void KeyTransaction::undo_moves() {
  for (auto move = moves_.rbegin(); move != moves_.rend(); ++move) {
    const int folder = folder_of(*move);
    if (folder >= 0) undo(*move, folder);
  }
}

void KeyTransaction::undo(const Move& move, int folder) {
  const char *const aside = move.aside.c_str(), *const name = name_of(move.path);
  const int work = work_.file();
  switch (move.kind) {
    case Move::creates:
      if (is_done(move)) move_entry(folder, name, work, aside);
      return;
    case Move::removes:
      return give_back(folder, move.path, move.aside);
    case Move::replaces:
      if (inode_of(folder, name) == move.inode &&
          ::renameat2(folder, name, work, aside, RENAME_EXCHANGE) != 0) {
        move_entry(folder, name, work, aside);
      }
      return give_back(folder, move.path, is_done(move) ? move.aside : old_of(move.aside));
  }
}

/// Undoes take_out(), also when that was cut off.
void KeyTransaction::give_back(int folder, const std::string& path, const std::string& aside) {
  const char* const name = name_of(path);
  const std::string parts = parts_of(aside);
  const int work = work_.file();
  const bool is_apart = has_name(work, parts.c_str());
  // A key that was removed may have been created anew since the crash.
  if (!has_name(folder, name)) {
    move_entry(work, (is_apart ? parts : aside).c_str(), folder, name);
  } else if (is_apart && !is_key(folder, name)) {
    move_in_parts(work, parts.c_str(), folder, name);
  }
}

}  // namespace qvx

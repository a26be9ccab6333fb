/*
 * Prepares a change of one tree of keys in a locked work folder and puts it in place at commit.
 * remove only notes that the old tree is to go, create builds new keys below "new", and commit
 * syncs them, opens the parent and makes the change. To replace a tree, remove must come before
 * the first create, and parents must be created before their subkeys.
 */
#include "platform/registry/key_transaction.h"

#include <fcntl.h>
#include <unistd.h>

#include <utility>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/random.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// What a key without a parent gets.
KeyRights top_rights() { return {KeyRights::kAll, KeyRights::kWrite, KeyRights::kRead, {}, {}}; }

}  // namespace

KeyTransaction::KeyTransaction(int root, std::string path)
    : KeyTransaction(root, make_folder_in(place_for_changes(root).get())) {
  path_ = std::move(path);
}

KeyTransaction::WorkFolder KeyTransaction::make_folder_in(int place) {
  for (;;) {
    const std::string name = format("%016lx", random_number<uint64_t>());
    if (::mkdirat(place, name.c_str(), 0700) != 0) throw_system_error("prepare a change of a key store");
    UniqueFd file(::openat(place, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    // Someone tidying up removed the folder before it was opened, so another name is tried.
    if (!file && errno == ENOENT) continue;
    if (!file) {
      // Kept because unlinkat may overwrite errno.
      const int reason = errno;
      ::unlinkat(place, name.c_str(), AT_REMOVEDIR);
      throw_system_error("prepare a change of a key store", reason);
    }
    FileLock lock = FileLock::lock_until(Deadline::after(kPatience), std::move(file));
    // Until it was locked, a process that tidies up could take it for a remnant.
    if (lock && has_name(place, name.c_str())) return {std::move(lock), "../" + name};
  }
}

void KeyTransaction::remove() {
  open_to_remove(root_, path_);
  old_ = "old";
}

KeyRights KeyTransaction::rights_above() const {
  const std::string above = parent_of(path_);
  const KeyRights rights = above == "." ? top_rights() : read_rights(root_, above);
  // O_PATH with O_NOFOLLOW finds whatever bears the name, even a link or a file the caller may not
  // read.
  if (old_.empty() && open_below(root_, path_, O_PATH | O_NOFOLLOW))
    throw_system_error("create a key", EEXIST);
  return rights;
}

void KeyTransaction::create(const std::string& path, const KeyValue& value, const KeyRights& rights) {
  new_ = "new";
  // With path_ "a/b", the path "a/b" becomes "new" and "a/b/c" becomes "new/c". Each path must
  // therefore begin with path_. Only the first key has its parent in the store; later ones find
  // theirs in the work folder.
  const std::string aside = new_ + path.substr(path_.size());
  const KeyRights parent = created_.empty() ? rights_above() : read_rights(work_.file(), parent_of(aside));
  make_key(work_.file(), aside, value, rights, parent);
  created_.push_back(aside);
}

void KeyTransaction::sync_created() const {
  // One by one takes as long for each key as all of the disk does for many.
  constexpr size_t kFew = 8;
  const int folder = work_.file();
  // Eight keys take 16 single syncs, a value and a folder each; nine take one syncfs.
  if (created_.size() > kFew) {
    if (::syncfs(folder) != 0) throw_system_error("bring new keys to disk");
    return;
  }
  for (const std::string& path : created_) {
    for (const std::string& part : {path + "/" + kValueFile, path}) {
      const UniqueFd file = open_below(folder, part, O_RDONLY);
      if (::fsync(file.get()) != 0) throw_system_error("bring a new key to disk");
    }
  }
}

void KeyTransaction::commit() {
  // New keys must be on disk before they get their place, or a crash could leave names without
  // their contents.
  sync_created();
  open_place();
  if (!place_) throw_system_error("open the parent of a key", ENOENT);
  try {
    make_change();
    // Inside the try, so that a failed sync is taken back as well. The journal ends only after it.
    sync_folder(place_.get(), ".");
  } catch (...) {
    take_back();
    throw;
  }
  end_journal();
}

}  // namespace qvx

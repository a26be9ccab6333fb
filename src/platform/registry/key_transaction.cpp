#include "platform/registry/key_transaction.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <tuple>
#include <utility>

#include "platform/accounts.h"
#include "platform/error.h"
#include "platform/folder.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/mounts.h"
#include "platform/random.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// The last part of a path.
const char* name_of(const std::string& path) { return path.c_str() + (path.rfind('/') + 1); }

bool is_below(std::string_view path, std::string_view top) {
  return path.size() > top.size() && path.starts_with(top) && path[top.size()] == '/';
}

/// For an entry that nobody else can have thought of.
std::string new_name() { return format("%016lx", random_number<uint64_t>()); }

/// Whether this account alone can change what the folder holds.
bool is_own_folder(int folder) {
  struct stat found;
  return ::fstat(folder, &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == ::geteuid() &&
         (found.st_mode & 077) == 0;
}

/// Nothing when there is none, or not only this account can change it.
UniqueFd open_own_folder(int above, const std::string& name) {
  UniqueFd folder = open_name(above, name.c_str());
  return is_own_folder(folder.get()) ? std::move(folder) : UniqueFd();
}

/// The place where all accounts may work.
UniqueFd open_shared_place(int root) {
  UniqueFd place = open_name(root, kWorkFolder);
  if (!place) throw_system_error("open the changes of a key store");
  return place;
}

std::string own_number() { return std::to_string(::geteuid()); }

/// The place of this account, as `open` finds or makes it; nothing when it has none. Strangers can take the
/// second name, but who has rights to the store itself gets the first one.
template <class Open>
UniqueFd own_place(int root, Open open) {
  UniqueFd place = open(root, kWorkFolder + ("-" + own_number()));
  return place ? std::move(place) : open(open_shared_place(root).get(), own_number());
}

/// Whether a failure says something about the machine's state and not about one key.
bool is_general(const std::error_code& error) {
  constexpr int kGeneral[] = {EIO, ENOSPC, EDQUOT, EROFS, ENOMEM, EMFILE, ENFILE};
  return std::find(std::begin(kGeneral), std::end(kGeneral), error.value()) != std::end(kGeneral);
}

/// The same for a batch that was cut off: every change waits until its keys are free.
constexpr std::chrono::milliseconds kPatienceAfterCrash{50};

/// Writes a slot unless the key was written since, by the same batch or by others. Says no when somebody
/// keeps the key locked.
bool write_after_crash(int root, const std::string& path, const KeySlot& slot) try {
  const std::vector<LockedValue> target = lock_values(root, {path}, kPatienceAfterCrash);
  const int file = target.front().file.get();
  if (!is_before(slot.sequence, next_sequence(file))) save_slot(file, slot);
  return true;
} catch (const std::system_error& error) {
  // The key may be gone, or the right to write it, or its owner has put something odd in its place: the other
  // changes don't wait for this one.
  if (is_general(error.code())) throw;
  return error.code().value() != EBUSY;
}

/// Where this process has completed what was cut off in a folder that all accounts share. Others can fill
/// that, so it's looked through once for each account that the process has.
class Recovered {
 public:
  static Recovered& only() {
    static Immortal<Recovered> recovered;
    return *recovered;
  }

  bool contains(int place) {
    const std::lock_guard lock(mutex_);
    return places_.contains(id_of(place));
  }
  void add(int place) {
    const std::lock_guard lock(mutex_);
    places_.insert(id_of(place));
  }
  /// For a process that has left something behind itself.
  void forget() {
    const std::lock_guard lock(mutex_);
    places_.clear();
  }

 private:
  using Id = std::tuple<dev_t, ino_t, uid_t>;
  static Id id_of(int place) {
    struct stat found {};
    ::fstat(place, &found);
    return {found.st_dev, found.st_ino, ::geteuid()};
  }

  std::mutex mutex_;
  std::set<Id> places_;
  static const bool is_held_over_forks_;
};

const bool Recovered::is_held_over_forks_ = hold_over_forks([]() -> auto& { return only().mutex_; });

/// What a key without a parent gets. Root makes it for the store's owner, as it does for that of a parent.
KeyRights top_rights(int root) {
  KeyRights rights{KeyRights::kAll, KeyRights::kWrite, KeyRights::kRead, {}, {}};
  struct stat store;
  if (::geteuid() == 0 && ::fstat(root, &store) == 0 && store.st_uid != 0) {
    rights.owner = user_name(store.st_uid);
    rights.owner_group = group_name(store.st_gid);
  }
  return rights;
}

}  // namespace

KeyTransaction::KeyTransaction(int root)
    : KeyTransaction(root, make_folder_in(place_for_changes(root).get())) {}

KeyTransaction::WorkFolder KeyTransaction::make_folder_in(int place) {
  for (;;) {
    const std::string name = new_name();
    if (::mkdirat(place, name.c_str(), 0700) != 0) throw_system_error("prepare a change of a key store");
    UniqueFd file(::openat(place, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!file && errno == ENOENT) continue;
    if (!file) {
      const int reason = errno;
      ::unlinkat(place, name.c_str(), AT_REMOVEDIR);
      throw_system_error("prepare a change of a key store", reason);
    }
    // The store's owner may have put another one there.
    if (!is_own_folder(file.get())) throw_system_error("prepare a change of a key store", EACCES);
    FileLock lock(std::move(file));
    // Until it was locked, a process that tidies up could take it for a remnant.
    if (has_name(place, name.c_str())) return {std::move(lock), "../" + name};
  }
}

KeyTransaction::~KeyTransaction() {
  if (has_name(work_.file(), kJournalFile)) {
    Recovered::only().forget();
  } else {
    remove_tree(work_.file(), own_name_.c_str());  // the next opener takes what is left
  }
}

bool KeyTransaction::is_removed(const std::string& path) const {
  return std::any_of(moves_.begin(), moves_.end(), [&](const Move& move) {
    return move.removes && (move.path == path || is_below(path, move.path));
  });
}

void KeyTransaction::remove(const std::string& path) {
  if (is_removed(path) || !open_to_remove(root_, path)) throw_system_error("remove a key", ENOENT);
  moves_.push_back({true, path, format("old-%zu", moves_.size())});
}

void KeyTransaction::create(const std::string& path, const KeyValue& value, const KeyRights& rights) {
  for (const Move& move : moves_) {
    if (move.removes || !is_below(path, move.path)) continue;
    const std::string aside = move.aside + path.substr(move.path.size());
    make_key(work_.file(), aside, value, rights, read_rights(work_.file(), parent_of(aside)));
    created_.push_back(aside);
    return;
  }
  const std::string above = parent_of(path);
  if (is_removed(above)) throw_system_error("create a key", ENOENT);
  const KeyRights parent = above == "." ? top_rights(root_) : read_rights(root_, above);
  if (!is_removed(path) && open_below(root_, path, O_PATH | O_NOFOLLOW))
    throw_system_error("create a key", EEXIST);
  const std::string aside = format("new-%zu", moves_.size());
  make_key(work_.file(), aside, value, rights, parent);
  created_.push_back(aside);
  moves_.push_back({false, path, aside});
}

void KeyTransaction::write(const std::string& path, const KeyValue& value) {
  if (is_removed(path)) throw_system_error("write a key", ENOENT);
  writes_.push_back({path, {0, value}, std::nullopt});
}

void KeyTransaction::lock_writes() {
  std::vector<std::string> paths;
  for (const Write& write : writes_) paths.push_back(write.path);
  std::vector<LockedValue> locked = lock_values(root_, paths, kPatience);
  for (size_t i = 0; i < writes_.size(); ++i) {
    const int file = locked[i].file.get();
    KeySlot& slot = writes_[i].slot;
    slot.sequence = next_sequence(file);
    reserve_slot(file, slot.sequence, slot.value.data.size());
    writes_[i].target.emplace(std::move(locked[i]));
  }
}

void KeyTransaction::sync_created() const {
  // One by one takes as long for each key as all of the disk does for many.
  constexpr size_t kFew = 8;
  const int folder = work_.file();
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
  sync_created();
  lock_writes();
  for (const Move& move : moves_) folder_of(move);  // the moves themselves must not need memory
  const bool one_step = moves_.size() + writes_.size() <= 1;
  if (!one_step) {
    try {
      write_journal();
    } catch (...) {
      end_journal();
      throw;
    }
  }
  make_all_moves();
  for (const Write& write : writes_) save_slot(write.target->file.get(), write.slot);
  if (!one_step) end_journal();
}

void KeyTransaction::make_all_moves() {
  try {
    make_moves();
  } catch (...) {
    undo_moves();
    end_journal();
    throw;
  }
}

bool KeyTransaction::is_done(const Move& move) const {
  return has_name(work_.file(), move.aside.c_str()) == move.removes;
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

void KeyTransaction::move_key(const Move& move, bool out_of_store) {
  const int folder = folder_of(move), work = work_.file();
  const char* const aside = move.aside.c_str();
  out_of_store ? move_entry(folder, name_of(move.path), work, aside)
               : move_entry(work, aside, folder, name_of(move.path));
}

void KeyTransaction::make_moves() {
  for (const Move& move : moves_) {
    const int folder = folder_of(move);
    if (is_done(move)) continue;  // before a crash
    if (folder < 0) throw_system_error("open the parent of a key", ENOENT);
    move_key(move, move.removes);
  }
  for (const auto& [path, folder] : parents_) {
    if (folder) sync_folder(folder.get(), ".");
  }
}

void KeyTransaction::undo_moves() {
  for (auto move = moves_.rbegin(); move != moves_.rend(); ++move) {
    const int folder = folder_of(*move);
    if (!is_done(*move) || folder < 0) continue;
    // A key that was removed may have been created anew since the crash.
    if (!move->removes || !has_name(folder, name_of(move->path))) move_key(*move, !move->removes);
  }
}

void KeyTransaction::finish() {
  if (!read_journal()) return;
  try {
    make_all_moves();
  } catch (const std::system_error&) {
    // What can no longer be done was undone. Only a disk that fails in the middle leaves the journal.
    if (has_name(work_.file(), kJournalFile)) throw;
    return;
  }
  bool all_written = true;
  for (const Write& write : writes_) all_written &= write_after_crash(root_, write.path, write.slot);
  if (all_written) end_journal();
}

UniqueFd KeyTransaction::place_for_changes(int root) {
  UniqueFd place = own_place(root, open_own_folder);
  if (place) return place;
  place = own_place(root, [](int above, const std::string& name) {
    const bool is_there = ::mkdirat(above, name.c_str(), 0700) == 0 || errno == EEXIST;
    UniqueFd made = is_there ? open_own_folder(above, name) : UniqueFd();
    if (made) sync_folder(above, ".");
    return made;
  });
  UniqueFd shared = open_shared_place(root);
  if (!place) return shared;
  recover_in(root, shared.get());  // what this account did there while its name was taken
  return place;
}

void KeyTransaction::recover(int root) {
  if (const UniqueFd place = own_place(root, open_own_folder)) {
    recover_in(root, place.get());
    return;
  }
  const UniqueFd shared = open_shared_place(root);
  const bool is_taken = has_name(shared.get(), own_number().c_str());
  if (!is_taken || Recovered::only().contains(shared.get())) return;
  if (recover_in(root, shared.get())) Recovered::only().add(shared.get());
}

bool KeyTransaction::recover_in(int root, int place) {
  bool is_done = true;
  for (const std::string& name : names_in(place)) {
    const UniqueFd entry = open_name(place, name.c_str());
    UniqueFd folder(::openat(entry.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat found;
    // A journal counts with the rights of the account that wrote it. Root leaves those of others alone too:
    // they could make it do anything, or keep it busy.
    if (!folder || ::fstat(folder.get(), &found) != 0) continue;
    if (found.st_uid != ::geteuid() || (found.st_mode & 022)) continue;
    if (name == own_number()) {
      is_done &= recover_in(root, folder.get());
      continue;
    }
    FileLock lock = FileLock::try_lock(std::move(folder));
    if (!lock) {
      is_done = false;
      continue;
    }
    KeyTransaction(root, {std::move(lock), "../" + name}).finish();
    if (has_name(place, (name + "/" + kJournalFile).c_str())) {
      is_done = false;
    } else if (has_name(place, name.c_str())) {
      // Others may have put into a removed key what only they can delete: it goes where nobody looks again.
      ::renameat(place, name.c_str(), open_shared_place(root).get(), new_name().c_str());
    }
  }
  return is_done;
}

}  // namespace qvx

#include "platform/registry/key_transaction.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <set>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/mounts.h"
#include "platform/random.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// Asks no file system that a stranger may have mounted there.
bool exists(int folder, const char* name) {
  struct statx found;
  return ::statx(folder, name, AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC, 0, &found) == 0;
}

/// The last part of a path.
const char* name_of(const std::string& path) { return path.c_str() + (path.rfind('/') + 1); }

bool is_below(std::string_view path, std::string_view top) {
  return path.size() > top.size() && path.starts_with(top) && path[top.size()] == '/';
}

/// For an entry that nobody else can have thought of.
std::string new_name_in(const std::string& folder) {
  return folder + format("/%016lx", random_number<uint64_t>());
}

/// Whether this account alone can change what the folder holds.
bool is_own_folder(const std::string& path) {
  const UniqueFd folder = open_name(AT_FDCWD, path.c_str());
  struct stat found;
  return folder && ::fstat(folder.get(), &found) == 0 && S_ISDIR(found.st_mode) &&
         found.st_uid == ::geteuid() && (found.st_mode & 077) == 0;
}

/// Where an account may have a place of its own. Strangers can take the second one's name, but who has rights
/// to the store itself gets the first one.
std::array<std::string, 2> own_places(const std::string& store) {
  const std::string work = store + "/" + kWorkFolder, user = std::to_string(::geteuid());
  return {work + "-" + user, work + "/" + user};
}

/// The place of this account; empty when it has none.
std::string own_place(const std::string& store) {
  for (std::string& place : own_places(store)) {
    if (is_own_folder(place)) return std::move(place);
  }
  return {};
}

/// Makes a folder for one change and locks it, which tells others that somebody is working there.
std::pair<std::string, FileLock> make_folder_in(const std::string& place) {
  for (;;) {
    std::string folder = new_name_in(place);
    if (::mkdir(folder.c_str(), 0700) != 0) throw_system_error("prepare a change of a key store");
    UniqueFd file(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!file && errno == ENOENT) continue;
    if (!file) {
      const int reason = errno;
      ::rmdir(folder.c_str());
      throw_system_error("prepare a change of a key store", reason);
    }
    FileLock lock(std::move(file));
    // Until it was locked, a process that tidies up could take it for a remnant.
    if (exists(AT_FDCWD, folder.c_str())) return {std::move(folder), std::move(lock)};
  }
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
/// that, so it's looked through once.
class Recovered {
 public:
  static Recovered& only() {
    static Immortal<Recovered> recovered;
    return *recovered;
  }

  bool contains(const std::string& place) {
    const std::lock_guard lock(mutex_);
    return places_.contains(place);
  }
  void add(const std::string& place) {
    const std::lock_guard lock(mutex_);
    places_.insert(place);
  }
  /// For a process that has left something behind itself.
  void forget() {
    const std::lock_guard lock(mutex_);
    places_.clear();
  }

 private:
  std::mutex mutex_;
  std::set<std::string> places_;
  static const bool is_held_over_forks_;
};

const bool Recovered::is_held_over_forks_ = hold_over_forks([]() -> auto& { return only().mutex_; });

/// What a key without a parent gets.
const KeyRights top_rights{KeyRights::kAll, KeyRights::kWrite, KeyRights::kRead, {}, {}};

}  // namespace

KeyTransaction::KeyTransaction(int root, const std::string& store)
    : KeyTransaction(root, make_folder_in(place_for_changes(root, store))) {}

KeyTransaction::KeyTransaction(int root, std::pair<std::string, FileLock> work)
    : root_(root), folder_(std::move(work.first)), work_(std::move(work.second)) {}

KeyTransaction::~KeyTransaction() {
  if (exists(work_.file(), kJournalFile)) {
    Recovered::only().forget();
  } else {
    remove_tree(folder_.c_str());  // the next opener takes what is left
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
  const KeyRights parent = above == "." ? top_rights : read_rights(root_, above);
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
  return exists(work_.file(), move.aside.c_str()) == move.removes;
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
    if (!move->removes || !exists(folder, name_of(move->path))) move_key(*move, !move->removes);
  }
}

void KeyTransaction::finish() {
  if (!read_journal()) return;
  try {
    make_all_moves();
  } catch (const std::system_error&) {
    // What can no longer be done was undone. Only a disk that fails in the middle leaves the journal.
    if (exists(work_.file(), kJournalFile)) throw;
    return;
  }
  bool all_written = true;
  for (const Write& write : writes_) all_written &= write_after_crash(root_, write.path, write.slot);
  if (all_written) end_journal();
}

std::string KeyTransaction::place_for_changes(int root, const std::string& store) {
  std::string place = own_place(store);
  if (!place.empty()) return place;
  const std::string shared = store + "/" + kWorkFolder;
  for (std::string& own : own_places(store)) {
    const bool made = ::mkdir(own.c_str(), 0700) == 0 || errno == EEXIST;
    if (!made || !is_own_folder(own)) continue;
    sync_folder(root, parent_of(own.substr(store.size() + 1)));
    recover_in(root, shared);  // what this account did there while its name was taken
    return std::move(own);
  }
  return shared;
}

void KeyTransaction::recover(int root, const std::string& store) {
  const std::string place = own_place(store), taken = own_places(store).back();
  if (!place.empty()) {
    recover_in(root, place);
  } else if (exists(AT_FDCWD, taken.c_str()) && !Recovered::only().contains(taken)) {
    if (recover_in(root, store + "/" + kWorkFolder)) Recovered::only().add(taken);
  }
}

bool KeyTransaction::recover_in(int root, const std::string& place) {
  bool is_done = true;
  for (const std::string& name : names_in(place)) {
    const std::string path = place + "/" + name;
    const UniqueFd entry = open_name(AT_FDCWD, path.c_str());
    UniqueFd folder(::openat(entry.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat found;
    // A journal counts with the rights of the account that wrote it. Root leaves those of others alone too:
    // they could make it do anything, or keep it busy.
    if (!folder || ::fstat(folder.get(), &found) != 0 || found.st_uid != ::geteuid()) continue;
    if (name == std::to_string(::geteuid())) {
      is_done &= recover_in(root, path);
      continue;
    }
    FileLock lock = FileLock::try_lock(std::move(folder));
    if (!lock) {
      is_done = false;
      continue;
    }
    KeyTransaction(root, {path, std::move(lock)}).finish();
    if (exists(AT_FDCWD, (path + "/" + kJournalFile).c_str())) {
      is_done = false;
    } else if (exists(AT_FDCWD, path.c_str())) {
      // Others may have put into a removed key what only they can delete: it goes where nobody looks again.
      ::renameat(AT_FDCWD, path.c_str(), root, new_name_in(kWorkFolder).c_str());
    }
  }
  return is_done;
}

}  // namespace qvx

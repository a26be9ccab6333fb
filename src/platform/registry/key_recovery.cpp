#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <tuple>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/mounts.h"
#include "platform/random.h"
#include "platform/registry/key_places.h"
#include "platform/registry/key_transaction.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// Of what lies where strangers can add to it. Each takes some microseconds.
constexpr size_t kMostLookedAt = 1000;

/// Whether a failure says something about the machine's state and not about one key.
bool is_general(const std::error_code& error) {
  constexpr int kGeneral[] = {EIO, ENOSPC, EDQUOT, EROFS, ENOMEM, EMFILE, ENFILE};
  return std::find(std::begin(kGeneral), std::end(kGeneral), error.value()) != std::end(kGeneral);
}

/// Opens a folder in which changes are prepared. Nothing when it's gone or no folder. Throws when that can't
/// be told just now: it may hold a batch that was cut off.
UniqueFd open_work_folder(int place, const std::string& name) {
  const UniqueFd entry = open_name(place, name.c_str());
  UniqueFd folder(entry ? ::openat(entry.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC) : -1);
  if (!folder && is_general({errno, std::generic_category()}))
    throw_system_error("look for changes that were cut off");
  return folder;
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

}  // namespace

KeyTransaction::~KeyTransaction() {
  if (has_name(work_.file(), kJournalFile)) {
    Recovered::only().forget();
  } else {
    remove_tree(work_.file(), own_name_.c_str());  // the next opener takes what is left
  }
}

void KeyTransaction::finish() {
  if (!read_journal()) return;
  // Some values may have been written already: then the moves must not be undone for want of a descriptor.
  for (const Move& move : moves_) folder_of(move);
  try {
    make_all_moves();
  } catch (const std::system_error&) {
    // What can no longer be done was undone. Only a disk that fails in the middle leaves the journal.
    if (has_name(work_.file(), kJournalFile)) throw;
    return;
  }
  sync_moves();
  bool all_written = true;
  for (const Write& write : writes_) all_written &= write_after_crash(root_, write.path, write.slot);
  if (all_written) end_journal();
}

UniqueFd KeyTransaction::place_for_changes(int root) {
  UniqueFd place = open_own_place(root);
  if (place) return place;
  place = make_own_place(root);
  UniqueFd shared = open_shared_place(root);
  if (!place) return shared;
  recover_in(root, shared.get(), kMostLookedAt);  // what this account did there while its name was taken
  return place;
}

void KeyTransaction::recover(int root) {
  if (const UniqueFd place = open_own_place(root)) {
    recover_in(root, place.get());
    return;
  }
  const UniqueFd shared = open_shared_place(root);
  const bool is_taken = has_name(shared.get(), own_number().c_str());
  if (!is_taken || Recovered::only().contains(shared.get())) return;
  if (recover_in(root, shared.get(), kMostLookedAt)) Recovered::only().add(shared.get());
}

bool KeyTransaction::recover_in(int root, int place, size_t most) {
  const Deadline limit = Deadline::after(kPatience);
  bool is_done = true;
  for (const std::string& name : names_in(place, most)) {
    UniqueFd folder = open_work_folder(place, name);
    struct stat found;
    // A journal counts with the rights of the account that wrote it. Root leaves those of others alone too:
    // they could make it do anything, or keep it busy.
    if (!folder || ::fstat(folder.get(), &found) != 0) continue;
    if (found.st_uid != ::geteuid() || (found.st_mode & 022)) continue;
    if (name == own_number()) {
      is_done &= recover_in(root, folder.get());
      continue;
    }
    // With a journal it's half done, be it by its own process or by one that completes it.
    const bool is_half_done = has_name(folder.get(), kJournalFile);
    FileLock lock =
        is_half_done ? FileLock::lock_until(limit, std::move(folder)) : FileLock::try_lock(std::move(folder));
    if (!lock) {
      is_done = false;
      continue;
    }
    try {
      KeyTransaction(root, {std::move(lock), "../" + name}).finish();
    } catch (const std::system_error& error) {
      if (error.code().value() != EROFS) throw;  // else the store is read as it is
    }
    if (has_name(place, (name + "/" + kJournalFile).c_str())) {
      is_done = false;
    } else if (has_name(place, name.c_str())) {
      // Others may have put into a removed key what only they can delete: it goes where nobody looks again.
      const std::string elsewhere = format("%016lx", random_number<uint64_t>());
      ::renameat(place, name.c_str(), open_shared_place(root).get(), elsewhere.c_str());
    }
  }
  return is_done;
}

}  // namespace qvx

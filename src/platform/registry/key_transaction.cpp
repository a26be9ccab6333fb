#include "platform/registry/key_transaction.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/random.h"
#include "platform/registry/key_places.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// Beside the work folders: a change has lost its patience with a backup.
constexpr char kOvertakenFile[] = "overtaken";

bool is_below(std::string_view path, std::string_view top) {
  return path.size() > top.size() && path.starts_with(top) && path[top.size()] == '/';
}

/// What a key without a parent gets.
KeyRights top_rights() { return {KeyRights::kAll, KeyRights::kWrite, KeyRights::kRead, {}, {}}; }

}  // namespace

KeyTransaction::KeyTransaction(int root)
    : KeyTransaction(root, make_folder_in(place_for_changes(root).get())) {}

KeyTransaction::WorkFolder KeyTransaction::make_folder_in(int place) {
  for (;;) {
    const std::string name = format("%016lx", random_number<uint64_t>());
    if (::mkdirat(place, name.c_str(), 0700) != 0) throw_system_error("prepare a change of a key store");
    UniqueFd file(::openat(place, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!file && errno == ENOENT) continue;
    if (!file) {
      const int reason = errno;
      ::unlinkat(place, name.c_str(), AT_REMOVEDIR);
      throw_system_error("prepare a change of a key store", reason);
    }
    FileLock lock = FileLock::lock_until(Deadline::after(kPatience), std::move(file));
    // Until it was locked, a process that tidies up could take it for a remnant.
    if (lock && has_name(place, name.c_str())) return {std::move(lock), "../" + name};
  }
}

bool KeyTransaction::is_removed(const std::string& path) const {
  return std::any_of(moves_.begin(), moves_.end(), [&](const Move& move) {
    return move.kind != Move::creates && (move.path == path || is_below(path, move.path));
  });
}

void KeyTransaction::remove(const std::string& path) {
  if (is_removed(path) || !open_to_remove(root_, path)) throw_system_error("remove a key", ENOENT);
  moves_.push_back({Move::removes, path, format("old-%zu", moves_.size())});
}

void KeyTransaction::create(const std::string& path, const KeyValue& value, const KeyRights& rights) {
  for (const Move& move : moves_) {
    if (move.kind == Move::removes || !is_below(path, move.path)) continue;
    const std::string aside = move.aside + path.substr(move.path.size());
    make_key(work_.file(), aside, value, rights, read_rights(work_.file(), parent_of(aside)));
    created_.push_back(aside);
    return;
  }
  const std::string above = parent_of(path);
  if (is_removed(above)) throw_system_error("create a key", ENOENT);
  const KeyRights parent = above == "." ? top_rights() : read_rights(root_, above);
  const auto same = std::find_if(moves_.begin(), moves_.end(), [&](auto& move) { return move.path == path; });
  const bool is_there =
      same == moves_.end() ? bool(open_below(root_, path, O_PATH | O_NOFOLLOW)) : same->kind != Move::removes;
  if (is_there) throw_system_error("create a key", EEXIST);

  const std::string aside = format("new-%zu", size_t(same - moves_.begin()));
  make_key(work_.file(), aside, value, rights, parent);
  created_.push_back(aside);
  if (same == moves_.end()) {
    moves_.push_back({Move::creates, path, aside});
  } else {
    *same = {Move::replaces, path, aside, inode_of(work_.file(), aside)};
  }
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
  if (!one_step) write_journal();
  {
    const FileLock turn = one_step ? wait_for_backups() : FileLock();
    make_all_moves();
  }
  try {
    sync_moves();
  } catch (...) {
    take_back();
    throw;
  }
  for (const Write& write : writes_) save_slot(write.target->file.get(), write.slot);
  end_journal();
}

FileLock KeyTransaction::wait_for_backups() const {
  UniqueFd place(::openat(work_.file(), "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!is_own_folder(place.get())) return {};  // strangers could keep it locked
  FileLock turn = FileLock::lock_until(Deadline::after(kPatience), std::move(place), FileLock::with_others);
  if (turn) return turn;
  const std::string mark = std::string("../") + kOvertakenFile;
  const UniqueFd made(::openat(work_.file(), mark.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  if (!made) throw_system_error("overtake a backup");
  return {};
}

FileLock KeyTransaction::hold_up(int root) {
  const UniqueFd place = open_own_place(root);
  if (!place) return {};
  UniqueFd folder(::openat(place.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  FileLock hold = FileLock::lock_until(Deadline::after(kPatience), std::move(folder));
  if (!hold) throw_system_error("wait for a backup or a change of the key store", EBUSY);
  ::unlinkat(place.get(), kOvertakenFile, 0);
  recover_in(root, place.get());
  for (const std::string& name : names_in(place.get())) {
    if (has_name(place.get(), (name + "/" + kJournalFile).c_str()))
      throw_system_error("wait for a batch that is half done", EBUSY);
  }
  return hold;
}

void KeyTransaction::check_hold(const FileLock& hold) {
  if (hold && ::unlinkat(hold.file(), kOvertakenFile, 0) == 0)
    throw_system_error("keep a key store still for so long", EBUSY);
}

}  // namespace qvx

#include "platform/key_transaction.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/random.h"
#include "platform/text.h"

namespace qvx {

namespace {

bool exists(int folder, const char* name) {
  return ::faccessat(folder, name, F_OK, AT_SYMLINK_NOFOLLOW) == 0;
}

/// The last part of a path.
const char* name_of(const std::string& path) { return path.c_str() + path.rfind('/') + 1; }

bool is_below(std::string_view path, std::string_view top) {
  return path.size() > top.size() && path.starts_with(top) && path[top.size()] == '/';
}

/// Makes an own work folder and locks it, which tells others that somebody is working there.
std::pair<std::string, FileLock> make_work_folder(const std::string& store) {
  for (;;) {
    std::string folder = store + "/" + kWorkFolder + "/" + format("%016lx", random_number<uint64_t>());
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

/// Writes a slot unless the key was written since, by the same batch or by others.
void write_after_crash(int root, const std::string& path, const KeySlot& slot) try {
  const auto target = lock_value(root, path);
  if (target && !is_before(slot.sequence, next_sequence(target->file.get()))) {
    save_slot(target->file.get(), slot);
  }
} catch (const std::system_error& error) {
  // The right to write the key may have been taken away, or its owner has put something odd in its place: the
  // other changes don't wait for this one.
  if (is_general(error.code())) throw;
}

/// What a key without a parent gets.
const KeyRights top_rights{KeyRights::kAll, KeyRights::kWrite, KeyRights::kRead, {}, {}};

}  // namespace

KeyTransaction::KeyTransaction(int root, const std::string& store)
    : KeyTransaction(root, make_work_folder(store)) {}

KeyTransaction::KeyTransaction(int root, std::pair<std::string, FileLock> work)
    : root_(root), folder_(std::move(work.first)), work_(std::move(work.second)) {}

KeyTransaction::~KeyTransaction() {
  if (exists(work_.file(), kJournalFile)) return;
  remove_tree(folder_.c_str());  // the next opener takes what is left
}

bool KeyTransaction::is_removed(const std::string& path) const {
  return std::any_of(moves_.begin(), moves_.end(), [&](const Move& move) {
    return move.removes && (move.path == path || is_below(path, move.path));
  });
}

void KeyTransaction::remove(const std::string& path) {
  if (is_removed(path) || !open_below(root_, path, O_PATH)) throw_system_error("remove a key", ENOENT);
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
  if (!is_removed(path) && open_below(root_, path, O_PATH)) throw_system_error("create a key", EEXIST);
  const std::string aside = format("new-%zu", moves_.size());
  make_key(work_.file(), aside, value, rights, parent);
  created_.push_back(aside);
  moves_.push_back({false, path, aside});
}

void KeyTransaction::write(const std::string& path, const KeyValue& value) {
  auto target = is_removed(path) ? std::nullopt : lock_value(root_, path);
  if (!target) throw_system_error("write a key", ENOENT);
  const uint64_t sequence = next_sequence(target->file.get());
  reserve_slot(target->file.get(), sequence, value.data.size());
  writes_.push_back({path, {sequence, value}, std::move(target)});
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
  carry_out();
  if (!one_step) end_journal();
}

void KeyTransaction::carry_out() {
  try {
    make_moves();
  } catch (...) {
    undo_moves();
    end_journal();
    throw;
  }
  for (const Write& write : writes_) {
    if (write.target) {
      save_slot(write.target->file.get(), write.slot);
    } else {
      write_after_crash(root_, write.path, write.slot);
    }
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
    carry_out();
  } catch (const std::system_error&) {
    // What can no longer be done was undone. Only a disk that fails in the middle leaves the journal.
    if (exists(work_.file(), kJournalFile)) throw;
  }
  end_journal();
}

void KeyTransaction::recover(int root, const std::string& store) {
  const std::string work = store + "/" + kWorkFolder;
  for (const std::string& name : names_in(work)) {
    const std::string path = work + "/" + name;
    UniqueFd folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat found;
    // A journal counts with the rights of the account that wrote it. Root leaves those of others alone too:
    // they could make it do anything, or keep it busy.
    if (!folder || ::fstat(folder.get(), &found) != 0 || found.st_uid != ::geteuid()) continue;
    FileLock lock = FileLock::try_lock(std::move(folder));
    if (lock) KeyTransaction(root, {path, std::move(lock)}).finish();
  }
}

}  // namespace qvx

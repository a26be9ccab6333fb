#include <fcntl.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <set>
#include <tuple>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/fork.h"
#include "platform/host_paths.h"
#include "platform/immortal.h"
#include "platform/mounts.h"
#include "platform/random.h"
#include "platform/registry/key_places.h"
#include "platform/registry/key_transaction.h"
#include "platform/system_log.h"
#include "platform/text.h"
#include "platform/wire.h"

namespace qvx {

namespace {

/// Of what lies where strangers can add to it. Each takes some microseconds.
constexpr size_t kMostLookedAt = 1000;

/// A journal that nobody understands any more. The keys beside it stay for the administrator.
constexpr char kDamagedJournalFile[] = "journal.damaged";

/// Whether a failure says something about the machine's state and not about one key.
bool is_general(const std::error_code& error) {
  constexpr int kGeneral[] = {EIO, ENOSPC, EDQUOT, EROFS, ENOMEM, EMFILE, ENFILE};
  return std::find(std::begin(kGeneral), std::end(kGeneral), error.value()) != std::end(kGeneral);
}

/// Opens a folder in which changes are prepared. Nothing when it's gone or no folder. Throws when that can't
/// be told just now: it may hold a change that was cut off.
UniqueFd open_work_folder(int place, const std::string& name) {
  const UniqueFd entry = open_name(place, name.c_str());
  UniqueFd folder(entry ? ::openat(entry.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC) : -1);
  if (!folder && is_general({errno, std::generic_category()}))
    throw_system_error("look for changes that were cut off");
  return folder;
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
  } else if (!own_name_.empty()) {
    remove_tree(work_.file(), own_name_.c_str());  // the next opener goes on with what is left
  }
}

void KeyTransaction::finish() {
  if (!read_journal()) return;
  open_place();
  if (!place_) return end_journal();  // the key above was removed since, with all below it
  const bool is_done = !new_.empty() && !has_name(work_.file(), new_.c_str());
  try {
    if (!is_done && !old_.empty() && !has_name(work_.file(), old_.c_str())) take_out();
    if (!is_done && !new_.empty()) put_in();
  } catch (const std::system_error&) {
    return take_back();  // somebody has made another key there since, for instance
  }
  sync_folder(place_.get(), ".");
  end_journal();
}

void KeyTransaction::set_aside(const char* reason) {
  const int work = work_.file();
  if (::renameat(work, kJournalFile, work, kDamagedJournalFile) != 0) {
    throw_system_error("set a damaged journal aside");
  }
  leave();
  try {
    const std::string place = std::filesystem::read_symlink(format("/proc/self/fd/%d", work));
    const std::string text =
        format("A change of a registry that was cut off can't be completed (%s). Its keys are in %s", reason,
               place.c_str());
    SystemLog(host_paths.system_log).write(LOG_USER | LOG_ERR, "registry", text);
  } catch (const std::system_error&) {
    // Nobody takes it.
  }
}

void KeyTransaction::leave() {
  const std::string elsewhere = format("%016lx", random_number<uint64_t>());
  ::renameat(work_.file(), own_name_.c_str(), open_shared_place(root_).get(), elsewhere.c_str());
  own_name_.clear();
}

UniqueFd KeyTransaction::place_for_changes(int root) {
  UniqueFd place = open_own_place(root);
  if (place) return place;
  place = make_own_place(root);
  UniqueFd shared = open_shared_place(root);
  if (!place) return shared;
  // What this account did there while its name was taken.
  recover_in(root, shared.get(), Deadline::after(kPatience), kMostLookedAt);
  return place;
}

void KeyTransaction::recover(int root, std::chrono::milliseconds time_to_clear) {
  const Deadline limit = Deadline::after(time_to_clear);
  if (const UniqueFd place = open_own_place(root)) {
    recover_in(root, place.get(), limit);
    return;
  }
  const UniqueFd shared = open_shared_place(root);
  const bool is_taken = has_name(shared.get(), own_number().c_str());
  if (!is_taken || Recovered::only().contains(shared.get())) return;
  if (recover_in(root, shared.get(), limit, kMostLookedAt)) Recovered::only().add(shared.get());
}

bool KeyTransaction::recover_in(int root, int place, const Deadline& time_to_clear, size_t most) {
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
      is_done &= recover_in(root, folder.get(), time_to_clear);
      continue;
    }
    if (has_name(folder.get(), kDamagedJournalFile)) continue;
    // With a journal it's half done, be it by its own process or by one that completes it.
    const bool is_half_done = has_name(folder.get(), kJournalFile);
    FileLock lock =
        is_half_done ? FileLock::lock_until(limit, std::move(folder)) : FileLock::try_lock(std::move(folder));
    is_done &= lock && KeyTransaction(root, {std::move(lock), "../" + name}).recover_one(time_to_clear);
  }
  return is_done;
}

bool KeyTransaction::recover_one(const Deadline& time_to_clear) {
  try {
    finish();
  } catch (const WireError& error) {
    set_aside(error.what());
  } catch (const std::system_error& error) {
    if (error.code().value() == EROFS) return false;  // the store is read as it is
    if (is_general(error.code())) throw;
    set_aside(error.what());
  }
  if (own_name_.empty()) return true;
  // Others may have put into a removed key what only they can delete: it goes where nobody looks again.
  if (!time_to_clear.passed() && remove_tree(work_.file(), own_name_.c_str(), time_to_clear)) leave();
  own_name_.clear();
  return true;
}

}  // namespace qvx

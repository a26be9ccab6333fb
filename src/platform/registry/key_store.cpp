/*
 * Carries out the calls on a store by turning key names into paths below its folder and kernel
 * errors into KeyStoreError. Calls that look go through begin, which opens the folder anew and
 * checks that it is still the same store; calls that change go through begin_change, which also
 * completes interrupted changes first. A new value for an existing key is saved in its file under
 * a lock, while making, replacing and removing keys goes through a KeyTransaction. Only the path,
 * the inode and the lost flag last between calls, not a descriptor.
 */
#include "platform/registry/key_store.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/registry/key_backup.h"
#include "platform/registry/key_files.h"
#include "platform/registry/key_names.h"
#include "platform/registry/key_places.h"
#include "platform/registry/key_setup.h"
#include "platform/registry/key_transaction.h"
#include "platform/registry/key_value_file.h"
#include "platform/regular_file.h"
#include "platform/text.h"
#include "platform/wire.h"

namespace qvx {

namespace {

// EEXIST shares bad_argument with other mistakes of the caller, so whoever must tell them apart
// has to look at system_error(), as create_if_missing does.
KeyTrouble trouble_of(int error) {
  switch (error) {
    case ENOENT:
    case ENOTDIR:
      return KeyTrouble::no_such_key;
    case EACCES:
    case EPERM:
    case EROFS:
      return KeyTrouble::no_right;
    case ESTALE:
      return KeyTrouble::handle_gone;
    case EEXIST:
      return KeyTrouble::bad_argument;
    default:
      return KeyTrouble::io;
  }
}

/// Opens a store's folder. Without one the trouble is `absent`.
UniqueFd open_folder(const std::string& path, KeyTrouble absent) {
  UniqueFd folder = open_existing_folder(path.c_str(), O_RDONLY);
  if (folder) return folder;
  // Kept at once, since building the message below may change errno.
  const int code = errno;
  throw KeyStoreError(code == ENOENT ? absent : trouble_of(code), path + ": " + std::strerror(code), code);
}

/// Runs `work` on a key and gives what the kernel refuses the numbers that callers know.
template <class Work>
auto on_key(std::string_view key, Work work) {
  // A KeyStoreError thrown by the work itself matches neither handler and leaves unchanged, such
  // as the refusal to remove a key with subkeys. A WireError brings no kernel number, so
  // system_error() stays 0.
  try {
    return work();
  } catch (const std::system_error& error) {
    const int code = error.code().value();
    throw KeyStoreError(trouble_of(code), std::string(key) + ": " + error.what(), code);
  } catch (const WireError& error) {
    throw KeyStoreError(KeyTrouble::io, std::string(key) + ": " + error.what());
  }
}

// Levels are not the numbers of StoreKind: 0x20000 and 0x40000 are refused here, though they stand
// for the cluster's and the local store there.
StoreKind kind_of(uint32_t level) {
  if (level == 2 || level == 3 || level == 7) return StoreKind::cluster;
  if (level == 0x30000 || level == 0x70000) return StoreKind::local;
  if (level == 0x10000) return StoreKind::machine;
  throw KeyStoreError(KeyTrouble::bad_argument, format("no registry has the level 0x%x", level));
}

void check_value(const KeyValue& value) {
  const size_t size = value.data.size();
  // The limit itself is allowed, so a text of 716800 bytes fits and one of 716801 doesn't. An
  // empty text is fine, but a number must have exactly its size.
  const bool fits = value.type == KeyType::none          ? size == 0
                    : value.type == KeyType::number      ? size == 4
                    : value.type == KeyType::wide_number ? size == 8
                                                         : size <= KeyStore::kMaxValueSize;
  if (!fits) throw KeyStoreError(KeyTrouble::bad_argument, format("a value of %zu bytes", size));
}

/// How long who opens a store goes on with what is left of removed keys.
constexpr std::chrono::milliseconds kMomentToClear{500};

}  // namespace

// The members are set in the order of their declaration, and folder_ needs kind_. A wrong level
// therefore throws before store_folder can make anything on disk.
KeyStore::KeyStore(uint32_t level) : kind_(kind_of(level)), level_(level), folder_(store_folder(kind_)) {
  const UniqueFd root = open_folder(folder_, KeyTrouble::unreachable);
  if (::faccessat(root.get(), kImportingFile, F_OK, AT_EACCESS) == 0) {
    throw KeyStoreError(KeyTrouble::importing, folder_ + " is being imported");
  }
  struct stat folder;
  // The work folder marks a store. An empty mount point opens without trouble but lacks it, and
  // must not pass for a store without keys.
  if (::fstat(root.get(), &folder) != 0 || ::faccessat(root.get(), kWorkFolder, F_OK, AT_EACCESS) != 0) {
    throw KeyStoreError(KeyTrouble::unreachable, folder_ + " holds no store");  // it may not be mounted
  }
  inode_ = folder.st_ino;
  recover(root.get(), kMomentToClear);
}

// Written out because an atomic can't be moved; its value is loaded instead. The other store loses
// its path and is of no use afterwards.
KeyStore::KeyStore(KeyStore&& other) noexcept
    : kind_(other.kind_),
      level_(other.level_),
      folder_(std::move(other.folder_)),
      inode_(other.inode_),
      lost_(other.lost_.load()) {}

/// Every call starts with this or the next one, and has the folder open until its end: daemons close all
/// descriptors on their way into the background. It may be that the handle is of no use any more.
UniqueFd KeyStore::begin() const {
  UniqueFd root = open_folder(folder_, KeyTrouble::handle_gone);
  struct stat folder;
  // A store that was removed and made again at the same path has another folder, which the inode
  // normally gives away. Old handles must not go on with it.
  const bool in_place = ::fstat(root.get(), &folder) == 0 && folder.st_ino == inode_;
  // The exchange clears the flag, so lose_handle fails one call only and the next works again if
  // the folder is in place. It stands first so that the flag is used up in either case.
  if (lost_.exchange(false) || !in_place) {
    throw KeyStoreError(KeyTrouble::handle_gone, "the registry's handle is gone");
  }
  return root;
}

UniqueFd KeyStore::begin_change() const {
  // Level 2 is refused before the disk is touched.
  if (level_ == 2) throw KeyStoreError(KeyTrouble::no_right, "the registry was opened for reading only");
  UniqueFd root = begin();
  // An interrupted change has to be settled before a new one builds on the tree. No time is
  // granted for clearing remnants, so that a change doesn't wait for it; opening a store allows
  // half a second.
  recover(root.get(), {});
  return root;
}

void KeyStore::recover(int root, std::chrono::milliseconds time_to_clear) const {
  on_key(folder_, [&] { KeyTransaction::recover(root, time_to_clear); });
}

std::string KeyStore::path_of(std::string_view key) const {
  return key_path(key, separator(), kind_ == StoreKind::machine);
}

KeyValue FoundKey::value() const {
  return on_key(name_, [&] { return read_newest_slot(value_.get()).value; });
}

KeyRights FoundKey::rights() const {
  return on_key(name_, [&] {
    struct stat found;
    if (::fstat(value_.get(), &found) != 0) throw_system_error("ask for a key's rights");
    return rights_of(found);
  });
}

std::optional<FoundKey> KeyStore::find(std::string_view key) const {
  const UniqueFd root = begin();
  const std::string path = path_of(key) + "/" + kValueFile;
  return on_key(key, [&]() -> std::optional<FoundKey> {
    // Without O_NONBLOCK a pipe that somebody put in the place of the value's file would block the
    // open until a writer came.
    UniqueFd file = open_below(root.get(), path, O_RDONLY | O_NONBLOCK);
    if (!file) return std::nullopt;
    return FoundKey(key, std::move(file));
  });
}

std::optional<KeyValue> KeyStore::read(std::string_view key) const {
  const auto found = find(key);
  return found ? std::optional(found->value()) : std::nullopt;
}

std::optional<std::vector<std::string>> KeyStore::subkeys(std::string_view key) const {
  const UniqueFd root = begin();
  const std::string path = path_of(key);
  return on_key(key, [&]() -> std::optional<std::vector<std::string>> {
    const UniqueFd folder = open_below(root.get(), path, O_RDONLY | O_DIRECTORY);
    if (!folder) return std::nullopt;
    std::vector<std::string> names = subkeys_in(folder.get());
    for (std::string& name : names) name = key_part(name);
    return names;
  });
}

KeyRights KeyStore::rights(std::string_view key) const {
  if (const auto found = find(key)) return found->rights();
  throw KeyStoreError(KeyTrouble::no_such_key, "there is no key " + std::string(key), ENOENT);
}

void KeyStore::write(std::string_view key, const KeyValue& value) const {
  check_value(value);
  const UniqueFd root = begin_change();
  const std::string path = path_of(key);
  on_key(key, [&] {
    // The lock lasts as long as `target`, so it must live until save_slot is done. The next
    // sequence number is read under it too; otherwise two writers could take the same one.
    const LockedValue target = lock_value(root.get(), path);
    const int file = target.file.get();
    save_slot(file, {next_sequence(file), value});
  });
}

void KeyStore::change(std::string_view key, const std::function<KeyValue(const KeyValue&)>& make) const {
  const UniqueFd root = begin_change();
  const std::string path = path_of(key);
  on_key(key, [&] {
    const LockedValue target = lock_value(root.get(), path);
    const int file = target.file.get();
    // `make` runs while the key is locked, so a slow one holds up other writers. If it throws, or
    // its result fails the check, nothing is saved.
    const KeyValue value = make(read_newest_slot(file).value);
    check_value(value);
    save_slot(file, {next_sequence(file), value});
  });
}

bool KeyStore::create(std::string_view key, const KeyValue& value, const KeyRights& rights) const {
  return create_if_missing({{std::string(key), value, rights}});
}

bool KeyStore::create_if_missing(const std::vector<NewKey>& keys) const try {
  create_tree(keys);
  return true;
} catch (const KeyStoreError& error) {
  // The number comes from KeyTransaction, which reports EEXIST before anything is put in place.
  if (error.system_error() == EEXIST) return false;
  throw;
}

// The list must not be empty, and its first key must be the top of all others. Values are checked
// before the store is opened, so a bad one late in the list costs nothing.
void KeyStore::make_tree(const std::vector<NewKey>& keys, bool replaces) const {
  for (const NewKey& key : keys) check_value(key.value);
  const UniqueFd root = begin_change();
  const std::string& top = keys.front().name;
  on_key(top, [&] {
    KeyTransaction change(root.get(), path_of(top));
    // This has to come before the first create, which otherwise refuses because the top key
    // exists.
    if (replaces) change.remove();
    for (const NewKey& key : keys) change.create(path_of(key.name), key.value, key.rights);
    change.commit();
  });
}

// Makes the key in the work folder only, reads what it got there and drops the transaction without
// a commit. A key that exists already is refused with EEXIST, and a store opened for reading only
// is refused as well.
KeyRights KeyStore::rights_when_created(std::string_view key) const {
  const UniqueFd root = begin_change();
  const std::string path = path_of(key);
  return on_key(key, [&] {
    KeyTransaction never_committed(root.get(), path);
    never_committed.create(path, {}, {});
    return never_committed.rights_of_created();
  });
}

// If another program makes the top missing key first, create_if_missing says no and the value is
// written instead. If the key or a parent vanishes meanwhile, no_such_key leads to another round,
// 101 tries in all. The rights count only when the key is made here.
void KeyStore::set(std::string_view key, const KeyValue& value, const KeyRights& rights) const {
  // Others may create or remove one of these keys between two steps, but not again and again.
  for (int attempts = 100;; --attempts) try {
      if (!contains(key)) {
        std::vector<NewKey> missing = missing_above(key);
        missing.push_back({std::string(key), value, rights});
        if (create_if_missing(missing)) return;
      }
      return write(key, value);
    } catch (const KeyStoreError& error) {
      if (error.trouble() != KeyTrouble::no_such_key || attempts == 0) throw;
    }
}

/// Those above a key that have to be made for it.
std::vector<NewKey> KeyStore::missing_above(std::string_view key) const {
  // With only "SYSTEM" there, "SYSTEM.css.node" first gives "SYSTEM.css", then "SYSTEM", which
  // exists and ends the recursion. The answer is "SYSTEM.css" alone; set adds the key itself
  // behind it. Deeper gaps come out topmost first, as make_tree needs them, and without rights of
  // their own. A top key has nothing above it.
  const size_t last = key.rfind(separator());
  const auto above = key.substr(0, last == std::string_view::npos ? 0 : last);
  if (above.empty() || contains(above)) return {};
  std::vector<NewKey> missing = missing_above(above);
  missing.push_back({std::string(above)});
  return missing;
}

bool KeyStore::remove(std::string_view key, bool with_subkeys) const {
  const UniqueFd root = begin_change();
  const std::string path = path_of(key);
  return on_key(key, [&] {
    const UniqueFd found = open_to_remove(root.get(), path);
    if (!found) return false;
    // Looking up "." fails on what is no folder, so something else in the key's place isn't
    // searched for subkeys and can still be removed.
    const bool is_folder = ::faccessat(found.get(), ".", F_OK, AT_EACCESS) == 0;
    if (!with_subkeys && is_folder && !subkeys_in(found.get()).empty()) {
      throw KeyStoreError(KeyTrouble::bad_argument, std::string(key) + " has subkeys");
    }
    KeyTransaction change(root.get(), path);
    change.remove();
    change.commit();
    return true;
  });
}

std::vector<std::string> KeyStore::back_up(const std::string& folder) const {
  const UniqueFd root = begin();
  std::vector<std::string> damaged;
  on_key("backup", [&] {
    make_store(AT_FDCWD, folder, [&](int copy) {
      damaged = copy_keys(root.get(), copy);
      // The data must be on disk before make_store is done and the copy can be taken for a whole
      // one.
      if (::syncfs(copy) != 0) throw_system_error("bring the backup to disk");
    });
    sync_folder(open_folder(folder + "/..", KeyTrouble::io).get(), ".");  // it has just got its name
  });
  for (std::string& key : damaged) key = key_name(key, separator());
  return damaged;
}

}  // namespace qvx

#pragma once

#include <sys/stat.h>

#include <chrono>
#include <string>
#include <vector>

#include "platform/file_lock.h"
#include "platform/registry/key_store.h"

namespace qvx {

// What a key consists of on disk: its folder, and in it the file with the value and one that writers lock.
// Who may only read can't open the latter, so readers cannot hold up writers.
inline constexpr char kValueFile[] = ".value";
inline constexpr char kLockFile[] = ".lock";

/// Opens what lies below `folder`, never through a link. An empty result means that there is none; other
/// refusals throw std::system_error: EXDEV where a stranger has mounted something on the way.
UniqueFd open_below(int folder, const std::string& path, int flags);

/// Opens what stands in a key's place (O_PATH), to remove it. What a stranger has mounted there goes at once.
UniqueFd open_to_remove(int root, const std::string& path);

/// The folders of subkeys in a folder, sorted.
std::vector<std::string> subkeys_in(int folder);

/// The folder above a path; "." for the top.
std::string parent_of(const std::string& path);

/// The folder that holds `path`, for changes to its entries.
struct Place {
  UniqueFd folder;
  std::string name;
};
/// Throws std::system_error (ENOENT) when the folder is missing.
Place place_below(int folder, const std::string& path);

/// Moves an entry from one folder to another; nothing may stand at the new place. Says no when there is
/// nothing to move.
bool move_entry(int from, const char* name, int to, const char* new_name);

/// Waits until a folder and its entries are on disk, if there is one.
void sync_folder(int folder, const std::string& path);

/// A key's value file, open and locked for writing.
struct LockedValue {
  FileLock lock;
  UniqueFd file;
};
/// How long a change waits for others.
inline constexpr std::chrono::seconds kPatience{10};

/// Who keeps a lock holds up the writers of that key only, and not for ever. Throws std::system_error that
/// names the key: ENOENT when there is none, EBUSY when the patience is over.
LockedValue lock_value(int root, const std::string& path);

/// Makes a new key at `path`. Rights that say nothing are those of `parent`.
void make_key(int root, const std::string& path, const KeyValue& value, const KeyRights& rights,
              const KeyRights& parent);

/// Throws std::system_error (ENOENT) when there is no key at `path`.
KeyRights read_rights(int root, const std::string& path);
/// Those of the key that a value file belongs to.
KeyRights rights_of(const struct stat& value_file);

/// What a key consists of, open.
struct KeyParts {
  UniqueFd folder, lock, value;
};
/// Owners are changed only where the caller may do that; the permissions alone can always be applied.
enum class Owners { must_be_set, set_if_allowed };
void apply_rights(const KeyParts& key, const KeyRights& rights, Owners owners);

}  // namespace qvx

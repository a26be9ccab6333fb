#include <fcntl.h>
#include <sys/stat.h>

#include "platform/accounts.h"
#include "platform/error.h"
#include "platform/registry/key_files.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// The permission words as the mode of the value's file; who may write may read.
mode_t value_mode(const KeyRights& rights) {
  mode_t mode = 0;
  for (const uint32_t word : {rights.user, rights.group, rights.other}) {
    mode = mode << 3 | (word & KeyRights::kWrite ? 06 : word & KeyRights::kRead ? 04 : 0);
  }
  return mode;
}

uint32_t permission_word(mode_t bits, uint32_t full) {
  return bits & 02 ? full : bits & 04 ? KeyRights::kRead : 0;
}

/// Stands for "leave it as it is" in the kernel's calls.
constexpr uint32_t kUnchanged = uint32_t(-1);

template <class Find>
uint32_t account(const std::string& name, Find find) {
  if (name.empty()) return kUnchanged;
  if (const auto id = find(name)) return *id;
  if (const auto id = to_number<uint32_t>(name)) return *id;  // rights that were read have it for a name
  throw KeyStoreError(KeyTrouble::bad_argument, "no such account: " + name);
}

}  // namespace

KeyRights read_rights(int root, const std::string& path) {
  const UniqueFd file = open_below(root, path + "/" + kValueFile, O_RDONLY | O_NONBLOCK);
  if (!file) throw_system_error("ask for a key's rights", ENOENT);
  struct stat found;
  if (::fstat(file.get(), &found) != 0) throw_system_error("ask for a key's rights");
  return rights_of(found);
}

KeyRights rights_of(const struct stat& found) {
  return {permission_word(found.st_mode >> 6, KeyRights::kAll),
          permission_word(found.st_mode >> 3, KeyRights::kWrite | KeyRights::kRead),
          permission_word(found.st_mode, KeyRights::kWrite | KeyRights::kRead), user_name(found.st_uid),
          group_name(found.st_gid)};
}

void apply_rights(const KeyParts& key, const KeyRights& rights, Owners owners) {
  const uid_t user = account(rights.owner, user_id);
  const gid_t group = account(rights.owner_group, group_id);
  const mode_t value = value_mode(rights);
  const mode_t writers = value & 0222;
  // Anybody may pass through a folder, since a subkey has rights of its own. The owner could always take the
  // rights to it back, and needs them to move the key.
  const mode_t folder = S_ISVTX | 0711 | (value & 0066);

  const struct {
    int file;
    mode_t mode;
  } parts[] = {{key.value.get(), value}, {key.lock.get(), writers}, {key.folder.get(), folder}};
  for (const auto& part : parts) {
    const auto give = [&](uid_t to) { return ::fchown(part.file, to, group) == 0; };
    const bool given =
        give(user) || (owners == Owners::set_if_allowed && (give(kUnchanged) || errno == EPERM));
    if (!given || ::fchmod(part.file, part.mode) != 0) throw_system_error("set a key's rights");
  }
}

}  // namespace qvx

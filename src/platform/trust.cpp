#include "platform/trust.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <system_error>

#include "platform/accounts.h"
#include "platform/error.h"
#include "platform/key_store.h"
#include "platform/peer_user.h"
#include "platform/state_dir.h"

namespace qvx {
namespace {

/// The group of the administrators; nothing when the one that was chosen does not exist.
std::optional<gid_t> administrators() {
  try {
    const auto name = KeyStore::machine().read("SOFTWARE\\QUARVEX\\administrators");
    if (name && name->type == KeyType::text) return group_id(name->data);
  } catch (const KeyStoreError&) {
  }
  return 0;
}

bool owns_state_dir(uid_t user) {
  struct stat found;
  return ::stat(state_dir().c_str(), &found) == 0 && found.st_uid == user;
}

/// In a sticky folder everybody changes only what is their own.
bool is_roots_own(const std::filesystem::path& path) {
  struct stat found;
  if (::lstat(path.c_str(), &found) != 0) throw_system_error(path.c_str());
  const bool is_sticky = S_ISDIR(found.st_mode) && (found.st_mode & S_ISVTX);
  return found.st_uid == 0 && (is_sticky || !(found.st_mode & (S_IWGRP | S_IWOTH)));
}

}  // namespace

bool only_root_can_change(const std::string& path) {
  std::filesystem::path way;
  for (const auto& name : std::filesystem::canonical(path)) {
    way /= name;
    if (!is_roots_own(way)) return false;
  }
  return true;
}

bool is_administrator(uid_t user) {
  if (user == 0) return true;
  const auto group = administrators();
  const auto groups = groups_of(user);
  return group && std::find(groups.begin(), groups.end(), *group) != groups.end();
}

bool is_trusted_server(int socket) try {
  const auto user = peer_user(socket);
  if (!user) return !peer_is_on_this_host(socket);
  return *user == ::geteuid() || owns_state_dir(*user) || is_administrator(*user);
} catch (const std::system_error&) {
  return false;  // nobody says who it is
}

}  // namespace qvx

#include "platform/trust.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <system_error>

#include "platform/accounts.h"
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

}  // namespace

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

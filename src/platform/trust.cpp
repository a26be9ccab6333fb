#include "platform/trust.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <system_error>

#include "platform/accounts.h"
#include "platform/error.h"
#include "platform/ownership.h"
#include "platform/peer_user.h"
#include "platform/registry/key_store.h"
#include "platform/state_dir.h"

namespace qvx {
namespace {

/// The group of the administrators; nothing when the one that was chosen does not exist.
std::optional<gid_t> administrators() {
  try {
    const auto name = KeyStore::machine().read("SOFTWARE\\QUARVEX\\administrators");
    if (name && name->type == KeyType::text) return group_id(name->data);
  } catch (const KeyStoreError& failure) {
    // Without a registry no group was chosen. One that can't be read just now may name any.
    const int reason = failure.system_error() ? failure.system_error() : EIO;
    if (failure.trouble() == KeyTrouble::io) throw_system_error("read who administers the stack", reason);
  }
  return 0;
}

/// Nobody else than root owns the one that root uses.
bool owns_state_dir(uid_t user) {
  struct stat found;
  return ::geteuid() != 0 && ::stat(state_dir().c_str(), &found) == 0 && found.st_uid == user;
}

/// Whether a server's local socket was bound somewhere else, and its file moved to where servers are found.
/// The kernel names who listened, and root does that for others as well, as systemd does.
bool was_moved_here(int connection) {
  sockaddr_un server{};
  socklen_t size = sizeof server;
  const bool is_local = ::getpeername(connection, reinterpret_cast<sockaddr*>(&server), &size) == 0 &&
                        server.sun_family == AF_UNIX;
  // As the server wrote it: in a container the state directory may have another path.
  const std::string_view place(server.sun_path, ::strnlen(server.sun_path, sizeof server.sun_path));
  return is_local && place.find("/sockets/") == place.npos;
}

}  // namespace

bool is_administrator(uid_t user) {
  if (user == 0) return true;
  if (user != ::geteuid() && is_ambiguous(user)) return false;
  const auto group = administrators();
  const auto groups = groups_of(user);
  return group && std::find(groups.begin(), groups.end(), *group) != groups.end();
}

bool is_trusted_account(uid_t user) {
  return user == ::geteuid() || (owns_state_dir(user) && !is_ambiguous(user)) || is_administrator(user);
}

ServerIdentity::ServerIdentity(int socket) {
  if (was_moved_here(socket)) return;
  try {
    user_ = server_user(socket);
    is_elsewhere_ = !user_ && !peer_is_on_this_host(socket);
  } catch (const std::system_error&) {
    // Nobody says who it is.
  }
}

bool ServerIdentity::is_trusted() const try {
  if (!user_) return is_elsewhere_;
  return is_trusted_account(*user_);
} catch (const std::system_error&) {
  return false;  // the accounts cannot be read
}

}  // namespace qvx

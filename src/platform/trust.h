#pragma once

#include <sys/types.h>

#include <optional>

namespace qvx {

/// Whether an account administers the stack: root, and the members of the group that the machine's registry
/// names. Throws std::system_error when the accounts or the registry cannot be read.
bool is_administrator(uid_t user);

/// Whether the library believes a server of this account: root's, the caller's own, that of the state
/// directory's owner, or an administrator's. In a user namespace, accounts that it doesn't know are nobody.
/// Throws like `is_administrator`.
bool is_trusted_account(uid_t user);

/// Who serves a new connection of the library's own clients. The kernel tells that at once.
class ServerIdentity {
 public:
  explicit ServerIdentity(int socket);

  /// Whether they may believe him. Any user can take the name or the port of a daemon that is not running, so
  /// one on this host must run under a trusted account. One that has closed its end already is a stranger,
  /// and so is one of root's that listens no more. Servers on other hosts are believed. Takes as long as the
  /// directory of accounts is silent, but doesn't need the socket any more.
  bool is_trusted() const;

 private:
  std::optional<uid_t> user_;
  bool is_elsewhere_ = false;
};

}  // namespace qvx

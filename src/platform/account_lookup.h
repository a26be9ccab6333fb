#pragma once

#include <sys/types.h>

#include <functional>
#include <memory>
#include <string>

namespace qvx {

/// What has to be known of an account whose programs connect to a server, or serve.
struct Account {
  uid_t number;
  std::string name = {};       ///< empty when no name leads back to this account
  bool is_privileged = false;  ///< root, the process's own account, or one that administers the stack
  bool is_trusted = false;     ///< when that was wanted: the library's own clients believe its servers
  int error = 0;               ///< errno, when the accounts cannot be read
};

/// Number and name, from the directory of accounts, which may be silent for minutes.
Account look_up_account(uid_t number);

/// The name, if a server has looked it up lately; else the number. Asks nobody.
std::string remembered_name(uid_t number);

/// Looks an account up for a thread that serves many and can't wait for the directory. Each account has a
/// thread of its own meanwhile, so that only its own programs wait. Root and the process's own account are
/// remembered.
class AccountLookup {
 public:
  enum class Wanted { name, privilege, trust };  ///< the first two with the name, the last one alone

  /// Unless the lookup has ended by then, `told` is called from another thread when it has, also when nobody
  /// has the lookup any more. It may take locks, but not throw.
  AccountLookup(uid_t number, Wanted wanted, std::function<void()> told);

  /// For a forked process, which never hears what its parent's threads look up: asks anew, and `told` is
  /// called. Throws std::system_error when there is no thread for that.
  void begin_anew();

  bool has_ended() const;

  /// Not before it has ended.
  const Account& account() const;

 private:
  std::shared_ptr<struct AccountQuestion> question_;
};

}  // namespace qvx

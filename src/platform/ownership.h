#pragma once

#include <sys/types.h>

#include <string>

namespace qvx {

/// Whether this number may stand for many accounts: a user namespace shows all that it doesn't know as one,
/// strangers as well as the host's root.
bool is_ambiguous(uid_t account) noexcept;

/// Whether files and links of this owner are root's. In a user namespace that doesn't know the host's root,
/// whoever owns "/" counts as root, too.
bool is_root(uid_t owner) noexcept;

/// Whether a file or folder belongs to root or the account, with all folders and links on the way to it, and
/// others can't change any of them. The group may, unless the account is root. Throws std::system_error
/// without it.
bool is_in_hands_of(const std::string& path, uid_t account);

}  // namespace qvx

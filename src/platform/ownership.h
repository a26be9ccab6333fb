#pragma once

#include <sys/types.h>

#include <string>

namespace qvx {

/// Whether a file or folder belongs to root or the account, with all folders and links on the way to it, and
/// others can't change any of them. The group may, unless the account is root. Throws std::system_error
/// without it.
bool is_in_hands_of(const std::string& path, uid_t account);

}  // namespace qvx

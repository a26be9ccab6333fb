#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

namespace qvx {

/// The name of an account; its number in decimal when it has none.
std::string user_name(uid_t user);
std::string group_name(gid_t group);

/// The number of an account; nothing when there is no such name. Throws std::system_error when the accounts
/// cannot be read.
std::optional<uid_t> user_id(const std::string& name);
std::optional<gid_t> group_id(const std::string& name);

}  // namespace qvx

#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

namespace qvx {

/// The name of an account; its number in decimal when it has none.
std::string user_name(uid_t user);
std::string group_name(gid_t group);

/// The number of an account; nothing when there is no such name. Throws std::system_error when the accounts
/// cannot be read.
std::optional<uid_t> user_id(const std::string& name);
std::optional<gid_t> group_id(const std::string& name);

/// The primary group of a user; nothing when there is no such account.
std::optional<gid_t> primary_group(uid_t user);

/// The groups that the calling process has besides its primary one.
std::vector<gid_t> further_groups();

/// The groups of a user, the primary one included. The calling process's own are those that it really has;
/// one with more rights than its caller may have others than he.
std::vector<gid_t> groups_of(uid_t user);

/// Whether it is the password of an account that is not locked. Throws std::system_error when the caller may
/// not read the passwords.
bool is_password_of(const std::string& user, const char* password);

/// The names of a group's members, those whose primary group it is included.
std::vector<std::string> group_members(gid_t group);

}  // namespace qvx

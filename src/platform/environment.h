#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

namespace qvx {

/// Whether the program has started with rights that its caller lacks: with other ids than his, or with
/// capabilities of its file.
bool has_more_rights_than_caller();

// All access to the environment goes through one lock: the C library has none.

/// The value of an environment variable; nothing when it is unset, empty or longer than `most` characters. A
/// program with more rights than its caller finds only what it has set itself.
std::optional<std::string> env(const char* name, size_t most = size_t(-1));

/// Whether there is such a variable under the same rule, be it empty.
bool is_in_env(const char* name);

/// All variables as they are, as NAME=value, for programs that this one starts with its own account or
/// another one. The same rule holds for those that have more rights than the caller and can't know it.
std::vector<std::string> env_for_children(std::optional<uid_t> account = {});

/// Sets a variable. Says whether that worked.
bool set_env(const char* name, const char* value);
void unset_env(const char* name);

}  // namespace qvx

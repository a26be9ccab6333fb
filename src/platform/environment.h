#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

namespace qvx {

/// Whether the program has rights that whoever started it lacks, as a set-uid program has.
bool has_more_rights_than_caller();

// All access to the environment goes through one lock: the C library has none.

/// The value of an environment variable; nothing when it is unset, empty or longer than `most` characters. A
/// program with more rights than its caller finds only what it has set itself.
std::optional<std::string> env(const char* name, size_t most = size_t(-1));

/// All variables, as NAME=value, under the same rule.
std::vector<std::string> whole_env();

/// Sets a variable. Says whether that worked.
bool set_env(const char* name, const char* value);
void unset_env(const char* name);

}  // namespace qvx

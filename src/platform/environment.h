#pragma once

#include <cstddef>
#include <optional>
#include <string>

namespace qvx {

// All access to the environment goes through one lock: the C library has none.

/// The value of an environment variable; nothing when it is unset, empty or longer than `most` characters.
std::optional<std::string> env(const char* name, size_t most = size_t(-1));

/// Sets a variable. Says whether that worked.
bool set_env(const char* name, const char* value);
void unset_env(const char* name);

}  // namespace qvx

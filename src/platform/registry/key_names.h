#pragma once

#include <string>
#include <string_view>

namespace qvx {

// Each part of a key's name is a folder. Letters, digits, '_' and '-' stand for themselves and every other
// byte is written as '%' with two digits, so no name leads out of the store or hits the store's own files,
// whose names begin with a dot.

/// The path of a key below its store. Throws KeyStoreError (bad_name) when a part is empty or too long.
std::string key_path(std::string_view key, char separator, bool any_case);

/// The name part that a folder stands for.
std::string key_part(std::string_view folder);

/// The name of the key at a path of key_path().
std::string key_name(std::string_view path, char separator);

}  // namespace qvx

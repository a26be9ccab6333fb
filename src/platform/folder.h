#pragma once

#include <string>
#include <vector>

namespace qvx {

// std::filesystem ends the process when memory runs out while it reads a folder; these don't.

/// The names in a folder, sorted. Throws std::system_error when it cannot be read.
std::vector<std::string> names_in(int folder);
std::vector<std::string> names_in(const std::string& path);

/// Removes a file, or a folder with all it holds, as far as that can be done. Follows no links and needs no
/// memory of its own.
void remove_tree(const char* path) noexcept;

}  // namespace qvx

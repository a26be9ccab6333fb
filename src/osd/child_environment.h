#pragma once

#include <string>
#include <vector>

namespace qvx {

/// The environment of a new process: `entries` (or null), ended by a null pointer, each in place of the
/// inherited one that has the same name but perhaps for its case. One that is spelt alike goes first. Entries
/// without "=" are left out.
std::vector<std::string> child_environment(std::vector<std::string> inherited, const char* const* entries);

}  // namespace qvx

#pragma once

#include <cstddef>
#include <optional>
#include <string>

namespace qvx {

/// The home of the stack that an environment variable names, if it has at most `most` characters. A program
/// with more rights than its caller takes the one that the machine's registry names.
std::optional<std::string> home_from(const char* variable, size_t most);

}  // namespace qvx

#pragma once

#include <string>

namespace qvx {

/// All that a file holds, such as those of /proc, which don't tell their size. Throws std::system_error.
std::string read_kernel_file(const std::string& path);

}  // namespace qvx

#pragma once

#include <string>
#include <vector>

namespace qvx {

/// Where the file systems on this machine's disks are mounted, each once. Throws std::system_error when the
/// kernel's list cannot be read.
std::vector<std::string> disk_mounts();

}  // namespace qvx

#pragma once

#include <string>
#include <vector>

namespace qvx {

struct DiskMount {
  std::string place;
  bool is_seen = false;  ///< no other mount lies over it
};

/// The file systems on this machine's disks, each once, by a place where it's seen if there is one. Throws
/// std::system_error when the kernel's list cannot be read.
std::vector<DiskMount> disk_mounts();

}  // namespace qvx

#pragma once

#include <string>
#include <vector>

#include "platform/unique_fd.h"

namespace qvx {

struct DiskMount {
  std::string place;
  bool is_seen = false;  ///< no other mount lies over it
};

/// The file systems on this machine's disks, each once, by a place where it's seen if there is one. Throws
/// std::system_error when the kernel's list cannot be read.
std::vector<DiskMount> disk_mounts();

// Any user can mount a file system of his own (FUSE) on what he owns. Root, too, is refused there, or it
// keeps whoever asks for ever, or lies about who owns what. So these functions ask it nothing. What the
// kernel's list of mounts refuses throws std::system_error.

/// Whether an open file, for which O_PATH will do, is what a stranger has mounted: neither root nor the own
/// account.
bool is_strangers_mount(int file);

/// Opens what has a name that strangers could take (O_PATH, and never through a link), for whoever has to
/// know what it is. What they have mounted there is taken away first, or refused with EACCES where this
/// process may not do that. Answers nothing, with the reason in errno, when there is none.
UniqueFd open_name(int folder, const char* path);

}  // namespace qvx

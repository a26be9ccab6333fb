#pragma once

#include <sys/types.h>

#include "platform/unique_fd.h"

namespace qvx {

// Files that are written or obeyed in folders where others may have put something in their place, such as a
// home of another account. Links are followed when they belong to root or to the own account. A stranger's
// link is followed only to a file or folder that belongs to him, and on from there: else he could turn what
// is done there against what others have elsewhere. Where everybody can put links, his lead to no file. What
// cannot be opened answers nothing, with the reason in errno.

/// Opens a folder, for calls that end in "at". What is missing of it is made.
UniqueFd open_or_make_folder(const char* path) noexcept;

/// Opens a folder for changes to its entries.
UniqueFd open_existing_folder(const char* path, int flags) noexcept;

/// As ::openat, for regular files only. Never waits for whoever holds the other end of something else. O_EXCL
/// makes the file that a link leads to, too, when the link's folder also belongs to root or the own account.
UniqueFd open_regular_file(int folder, const char* path, int flags, mode_t mode = 0) noexcept;

}  // namespace qvx

#pragma once

#include <cstddef>
#include <string_view>

#include "platform/unique_fd.h"

namespace qvx {

/// Throws std::system_error when files may not become so long. That counts for those in memory, too, and the
/// kernel ends a process that makes them longer.
void insist_on_length(size_t length);

/// A file without a name that holds `data` and is read from the start; it goes with its last reader. Throws
/// std::system_error.
UniqueFd memory_file(std::string_view data);

}  // namespace qvx

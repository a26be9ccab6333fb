#pragma once

#include <string_view>

#include "platform/unique_fd.h"

namespace qvx {

/// A file without a name that holds `data` and is read from the start; it goes with its last reader. Throws
/// std::system_error.
UniqueFd memory_file(std::string_view data);

}  // namespace qvx

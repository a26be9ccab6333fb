#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "diag/trouble.h"

namespace qvx {

constexpr size_t kLongestDirectory = 127;  ///< that callers give

/// As clsdset_logloc and its kin, also for a directory of the library's own, which may be longer.
int32_t set_place(FileKind kind, std::string_view directory, const char* name, bool append,
                  size_t longest_directory = std::string_view::npos);

}  // namespace qvx

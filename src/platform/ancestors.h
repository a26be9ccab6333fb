#pragma once

#include <cstdint>

namespace qvx {

/// Whether one of the processes that this one was forked from still lives, back to the one whose
/// `fork_depth` was `from`. It may go on with what it had then.
bool has_living_ancestor(uint32_t from) noexcept;

}  // namespace qvx

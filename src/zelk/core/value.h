#pragma once

#include <cstdint>

#include "zelk/core/work.h"

namespace qvx::zelk {

/// Converts the value of an attribute between kinds (zelktype: String, Number, CLSINET, Native, Pointer). A
/// source of kind Pointer is the pointer itself.
///
/// `needed` (may be null) gets the size that the value needs, also when that is too much (zelkretMoreData).
/// Between equal kinds and from native data only the given bytes are copied: who takes them ends texts and
/// starts numbers.
uint32_t zelkTypeConvert(const Work& work, uint32_t to_kind, void* to, uint32_t to_size, uint32_t* needed,
                         uint32_t from_kind, const void* from, uint32_t from_size);

}  // namespace qvx::zelk

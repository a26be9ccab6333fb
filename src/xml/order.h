#pragma once

#include <compare>
#include <functional>

#include "qvx/clsxutil.h"

namespace qvx {

/// Compares with the caller's function, or else by address.
inline int32_t compare_with(clsxcompare compare, void* context, void* element, void* key) {
  if (compare) return compare(context, element, key);
  return element == key ? 0 : std::less<>()(element, key) ? -1 : 1;
}

/// Whether a sorted insert in this mode puts in an element; `order` is how its neighbour compares with it.
inline bool wants_insert(uint32_t mode, int32_t order) { return mode == 0 || (mode == 1 && order != 0); }

}  // namespace qvx

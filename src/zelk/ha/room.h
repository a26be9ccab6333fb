#pragma once

#include <algorithm>
#include <vector>

namespace qvx::zelk::ha {

/// Lets a list take `count` more without needing memory: for steps that must not stop half-way.
template <class What>
void make_room(std::vector<What>& list, size_t count) {
  if (list.capacity() - list.size() < count) list.reserve(std::max(list.size() + count, 2 * list.size()));
}

}  // namespace qvx::zelk::ha

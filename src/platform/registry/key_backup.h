#pragma once

#include <string>
#include <vector>

namespace qvx {

/// Copies all keys of a store to the folder of another one, without half a batch of this account. Answers the
/// paths of those that aren't there as a whole, because something else stands in their place or in that of
/// their value. Throws std::system_error: EBUSY when a batch wouldn't wait or didn't end.
std::vector<std::string> copy_keys(int from, int to);

}  // namespace qvx

#pragma once

#include <string>
#include <vector>

namespace qvx {

/// Copies all keys of a store to the folder of another one. Nobody waits for it: a tree that is replaced or
/// removed meanwhile is copied again. Answers the paths of those that aren't there as a whole, because
/// something else stands in their place or in that of their value, or because they went on changing for ten
/// seconds.
std::vector<std::string> copy_keys(int from, int to);

}  // namespace qvx

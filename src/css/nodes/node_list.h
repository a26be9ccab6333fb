#pragma once

#include <cstdint>
#include <vector>

#include "css/daemon/connection.h"

namespace qvx::css {

/// Which nodes are listed, as the daemon numbers it.
enum class NodeQuery : uint32_t { none = 0, active = 1, pinned = 2, wide = 4, healthy = 8 };

/// Whether each node is in the list, by number. Throws Failure: CLSSRET_REFUSED when the local node is not in
/// the state for this query.
std::vector<bool> list_nodes(Connection& daemon, NodeQuery query);  // clssnsGetNodeList

}  // namespace qvx::css

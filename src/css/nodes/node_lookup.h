#pragma once

#include <string>

#include "css/core/global.h"
#include "css/daemon/node_name.h"

namespace qvx::css {

// Numbers and names of nodes, from the daemon, or from the cluster's registry when the process isn't
// connected. Throw Failure: CLSSRET_NOTFOUND, from the registry CLSSRET_REGISTRY, when there is no such node.

uint32_t number_of_node(Global& global, NameKind kind, std::string_view name);

/// Without the zero byte that the daemon often sends with it.
std::string name_of_node(Global& global, NameKind kind, uint32_t node);

/// The number of this node, which the daemon may know later than it answers. Throws Failure.
uint32_t number_of_this_node(Global& global);

}  // namespace qvx::css

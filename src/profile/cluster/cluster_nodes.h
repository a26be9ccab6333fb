#pragma once

#include <string>
#include <vector>

#include "profile/core/context.h"
#include "qvx/clsss.h"

namespace qvx::profile {

/// The names of the cluster's nodes; `flags` are those of clssnsNodeList. Throws Failure.
std::vector<std::string> cluster_nodes(const Context& context, clsssctx* services, uint32_t flags);

}  // namespace qvx::profile

#pragma once

#include <string>

#include "css/daemon/connection.h"

namespace qvx::css {

enum class NameKind : uint16_t { host = 1, interconnect = 2, node = 3, cluster = 4 };

/// Asks the daemon for a name of a node, or for that of the cluster with node 0. It comes as it was sent,
/// often with a zero byte at its end. Throws Failure.
std::string clssnsNameRequest(Connection& connection, NameKind kind, uint32_t node, uint32_t flags = 0);

}  // namespace qvx::css

#pragma once

#include "net/context.h"

namespace qvx::net {

/// Asks the hosts of the local network for the addresses of a name, over DNS-SD. Arguments and results are
/// those of clsinet_GetNodeData.
uint32_t clsinet_GetDNSSDNodeData(const Context& context, slosError* error, const char* name,
                                  const uint32_t* hint, clsinet_nodedata& node);

}  // namespace qvx::net

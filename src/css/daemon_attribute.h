#pragma once

#include "css/connection.h"

namespace qvx::css {

/// Single values that the daemon tells about itself and the cluster, at offset 60 of the reply.
enum class Attribute : uint32_t { recovery_time = 1, cluster_id = 5, vendor_manager = 6 };

/// Throws Failure; `function` names the caller in the trace.
Reply ask_for(Connection& daemon, Attribute attribute, const char* function);

}  // namespace qvx::css

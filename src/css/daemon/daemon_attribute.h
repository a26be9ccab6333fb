#pragma once

#include "css/daemon/connection.h"

namespace qvx::css {

/// Single values that the daemon tells about itself and the cluster, at offset 60 of the reply. The last one
/// is rather something that it's told.
enum class Attribute : uint32_t {
  recovery_time = 1,
  interconnect_info = 2,
  node_id = 3,
  node = 4,
  cluster_id = 5,
  vendor_manager = 6,
  fencing_done = 7
};

/// Throws Failure; `function` names the caller in the trace.
Reply ask_for(Connection& daemon, Attribute attribute, const char* function);

}  // namespace qvx::css

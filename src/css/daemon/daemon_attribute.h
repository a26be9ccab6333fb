#pragma once

#include "css/daemon/connection.h"

namespace qvx::css {

/// Single values that the daemon tells about itself and the cluster. The last one is rather something that
/// it's told.
enum class Attribute : uint32_t {
  recovery_time = 1,
  interconnect_info = 2,
  node_id = 3,
  node = 4,
  cluster_id = 5,
  vendor_manager = 6,
  fencing_done = 7
};

constexpr size_t kAttributeAt = 60;  ///< where the value lies in the reply

/// Throws Failure; `function` names the caller in the trace.
Reply ask_for(Connection& daemon, Attribute attribute, const char* function);

}  // namespace qvx::css

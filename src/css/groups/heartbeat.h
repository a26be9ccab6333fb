#pragma once

#include "css/daemon/reply.h"
#include "qvx/clssgs_heartbeat.h"

namespace qvx::css {

/// The clocks of this process at one moment.
struct Clocks {
  static Clocks now();

  uint32_t tick;  ///< milliseconds, for differences only
  clssgstime time;
};

/// What a heartbeat says.
struct Heartbeat {
  static constexpr uint32_t kNoDiskTimeout = 0xffffffff;  ///< the last one goes on

  explicit Heartbeat(const Reply& message);

  clssgstime time;
  uint32_t clock;
  uint32_t words[2];
  uint32_t network_timeout, disk_timeout, limit;
};

/// Fills the record from the first heartbeat.
void begin_heartbeats(clssgsheartbeat& last, const Heartbeat& heartbeat, const Clocks& now);

/// Takes a further one into the record. CLSSRET_24 when the local time was set back.
uint32_t clssgsHBProcess(clssgsheartbeat& last, const Heartbeat& heartbeat, const Clocks& now);

}  // namespace qvx::css

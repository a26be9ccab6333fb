#ifndef QVX_CLSSGS_HEARTBEAT_H
#define QVX_CLSSGS_HEARTBEAT_H

#include <stdint.h>

#include "qvx/clssgs.h"

// Heartbeats of the node's synchronization-services daemon, for programs that act when it stops.

typedef struct clssgstime {
  uint32_t seconds;  ///< since 1970
  uint32_t milliseconds;
} clssgstime;

/// What is known from the last heartbeat. The caller provides the record, with CLSSGS_HB_FIRST and the group.
/// Times are milliseconds, and clocks those that only run forward.
typedef struct clssgsheartbeat {
  uint32_t flags;
  clssgsgrp* group;
  uint32_t local_clock;
  clssgstime local_time;
  uint32_t sent;  ///< when, by the local clock
  clssgstime daemon_time;
  uint32_t daemon_clock;
  uint32_t disk_timeout;
  uint32_t network_timeout;
  uint32_t timeout;   ///< the larger of these two
  uint32_t words[2];  ///< as they came
  uint32_t limit;     ///< how long the daemon may be silent
} clssgsheartbeat;

#define CLSSGS_HB_FIRST 0x1u  ///< the next heartbeat is the first: the caller clears this afterwards

/// Joins the group in which heartbeats come, and asks for them. The group is joined also when CLSSRET_FAILURE
/// says that the request was not sent.
QVX_API uint32_t clssgsRegHeartbeat(clsssctx* context, clssgsgrp** group);

/// Takes heartbeats into the record as they come, or with `once` = 1 only what is there. CLSSRET_NOMSG:
/// nothing is there, or the daemon sends no more and `*reason` (may be null) says why. CLSSRET_24: this
/// host's time was set back.
QVX_API uint32_t clssgsCheckHeartbeat(clsssctx* context, clssgsheartbeat* last, uint8_t once,
                                      uint32_t* reason);

/// 1 when the daemon has been silent for longer than it may, else 0, also without a record.
QVX_API uint32_t clssgsHBStuck(clsssctx* context, const clssgsheartbeat* last);

#endif

#ifndef QVX_CLSLG_H
#define QVX_CLSLG_H

#include "qvx/clscb.h"

// The last-gasp monitor: a thread that reports the last records of processes which failed (qvx/sclslg.h) in
// the alert log. It begins with the files that processes of this host left behind in the last three days, and
// then listens for what processes of any node broadcast. Each record is reported once; within a minute those
// from the network are at most 200 of one host, and an alert counts what is left out.

typedef struct clslgctx clslgctx;

/// Starts a monitor. It traces through the callback record, which may be null; then its lines go to the log
/// of this program. Returns 0, or 1 and no context.
QVX_API uint32_t clslg_init(clslgctx** context, const clscb* callbacks, uint32_t flags);

/// Stops the monitor and releases it. Always 0; null is ignored.
QVX_API uint32_t clslg_term(clslgctx* context);

/// The UDP port that records are sent to.
QVX_API uint32_t clslgGetPort(void);

#endif

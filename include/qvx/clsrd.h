#ifndef QVX_CLSRD_H
#define QVX_CLSRD_H

#include "qvx/rd.h"

// Callbacks for programs that want resource discovery and have none of their own: memory from malloc, errors
// to the alert log, traces to a client log named "rd".

typedef struct clsrdctx clsrdctx;

/// Fills `callbacks` for rd_cxInit. Flag 2: the program has threads. 0, RDRET_NO_MEMORY or
/// RDRET_INITIALIZATION_FAILED.
QVX_API uint32_t clsrdInitialize(uint32_t flags, rdcb* callbacks, clsrdctx** context);

/// Ends the log. Contexts that use the callbacks must be ended before. Always 0.
QVX_API uint32_t clsrdTerminate(clsrdctx* context);

#endif

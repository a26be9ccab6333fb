#ifndef QVX_CLSINET_H
#define QVX_CLSINET_H

#include "qvx/clscb.h"
#include "qvx/clsinet_addr.h"
#include "qvx/slos.h"

// The network as the cluster sees it: names and their addresses here, the host's interfaces in
// qvx/clsinet_netdata.h, addresses in qvx/clsinet_addr.h. Results are those of qvx/clsret.h.
//
// A context serves one thread at a time. With a callback record, its functions allocate the addresses of
// nodes and write the traces; without one (null, or with functions missing) the context takes malloc and a
// log of its own, named after the program; where no log can be written (QUARVEX_HOME is not set), standard
// output.

typedef struct clsinetctx clsinetctx;

enum {
  CLSINET_INIT_THREADED = 0x1,       ///< the process has several threads
  CLSINET_INIT_PROFILE_CACHE = 0x20  ///< a profile that was read may be used again for 30 seconds
};

QVX_API uint32_t clsinet_init(clsinetctx** context, const clscb* callbacks, uint32_t flags);

/// Ends the context. What it gave out must be released before. Always 0.
QVX_API uint32_t clsinet_term(clsinetctx* context);

/// 0 to 6, at first 2. Lines of a higher level are left out of the context's own log; a trace writer of the
/// caller's gets them all.
QVX_API uint32_t clsinet_SetTraceLevel(clsinetctx* context, uint32_t level);

/// One address of a node. The marks are the caller's.
typedef struct clsinet_nodeaddr {
  clsinet_addr address;
  uint32_t marks;
} clsinet_nodeaddr;

typedef struct clsinet_nodedata {
  uint32_t count;
  clsinet_nodeaddr* entries;
} clsinet_nodedata;

enum { CLSINET_FLAG_DNSSD = 16 };  ///< ask the local network over DNS-SD; a name without a dot gets ".local"

/// Finds the addresses of a name. `hint` may be null, or point to CLSINET_IPV4 or CLSINET_IPV6 for those
/// only. 7 when there are none, 8 when it may work later; `error` then tells what the system said.
QVX_API uint32_t clsinet_GetNodeData(clsinetctx* context, slosError* error, const char* name,
                                     const uint32_t* hint, clsinet_nodedata* node, uint32_t flags);

/// Releases the addresses. `context` is the one they came from.
QVX_API void clsinet_FreeNodeData(clsinetctx* context, clsinet_nodedata* node);

#endif

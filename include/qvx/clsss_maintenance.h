#ifndef QVX_CLSSS_MAINTENANCE_H
#define QVX_CLSSS_MAINTENANCE_H

#include "qvx/clsss.h"

// The client's limits, and what tools ask of the synchronization-services daemon.

enum {
  CLSSATTR_NODE_NAME = 1,  ///< longest name of a node
  CLSSATTR_NODES = 3,      ///< nodes of a cluster: how many bits a map of nodes needs
  CLSSATTR_GROUP_NAME = 4,
  CLSSATTR_MEMBERS = 5,  ///< of a group
  CLSSATTR_GROUP_DATA = 10
};

/// One of the above, or another of the numbers up to 15. CLSSRET_FAILURE for an unknown one and a bad
/// context, CLSSRET_VENDOR when the vendor's cluster manager doesn't tell. `error` may be null.
QVX_API uint32_t clsssattrib(slosError* error, clsssctx* context, uint32_t attribute, uint32_t* value);

/// `flags` must be 0. CLSSRET_NOTSUPPORTED when the daemon doesn't know it.
QVX_API uint32_t clsssgeticin(clsssctx* context, uint32_t* value, uint32_t flags);

/// Language data that the daemon has sent: its length, a number and what belongs to that. CLSSRET_NOMSG when
/// none has come. The two others are the same: they release it.
QVX_API uint32_t clsssGetNLSData(clsssctx* context, void** data);
QVX_API uint32_t clsssDestroyNLSData(clsssctx* context, void* data);
QVX_API uint32_t clsssFreeMem(clsssctx* context, void* data);

/// Asks the daemon to end: in an orderly way, or with 0x1 or 0x2 in others.
QVX_API uint32_t clssshutdown(clsssctx* context, uint32_t flags);

/// Changes what the daemon does for debugging: 0x1, 0x4 or 0.
QVX_API uint32_t clsssdebug(clsssctx* context, uint32_t flags);

/// What the two above send, and further requests: 1 to 9. Only 6 waits for an answer. `flags` has no effect.
QVX_API uint32_t clsssMaintOperation(clsssctx* context, uint32_t operation, uint32_t flags);

/// A fault that the daemon is to show, for tests. Kind 3 with detail 1 is one of this process instead: it
/// loses its connections.
typedef struct clsssfault {
  uint32_t kind;
  uint32_t detail;
  uint8_t data[264];
} clsssfault;

QVX_API uint32_t clsssfaultinject(clsssctx* context, const clsssfault* fault);

#define CLSSS_INVALIDATE 0x2u  ///< without it nothing happens
#define CLSSS_ADD_NODES 0x10u
#define CLSSS_DELETE_NODES 0x20u  ///< not together with the one before

/// Adds or removes nodes; node n is bit n % 8 of byte n / 8, and the map has as many bits as CLSSATTR_NODES
/// says. CLSSRET_BUSY when one of them is active.
QVX_API uint32_t clsssinvalidate(clsssctx* context, const uint8_t* nodes, uint32_t flags);

#endif

#ifndef QVX_CLSSNS_H
#define QVX_CLSSNS_H

#include "qvx/clsss.h"
#include "qvx/registry.h"

// Nodes of the cluster. Each has a number and three names: that of the host, that of the node, and that of
// its private interconnect. The daemon knows them; without it they are looked up in the cluster's registry,
// where lookups answer CLSSRET_REGISTRY for what isn't there.
//
// Names are copied into a buffer whose size stands in `*length` before the call. Afterwards it holds the
// name's length as the daemon sent it, often with a zero byte; with CLSSRET_TOOSMALL it's the size that is
// needed, so a null buffer with `*length` 0 asks for that. Names have at most 255 characters. Arguments
// called `error` may be null.

// Names and numbers
// ----------------------------------------------------------------------------------------------------------

QVX_API uint32_t clssnsqname(slosError* error, clsssctx* context, uint32_t node, char* buffer, uint32_t size,
                             uint32_t* length);
QVX_API uint32_t clssnshostbynodenum(clsssctx* context, uint32_t node, char* buffer, uint32_t* length);
QVX_API uint32_t clssnsprivatebynum(clsssctx* context, uint32_t node, char* buffer, uint32_t* length);

QVX_API uint32_t clssnsqanum(slosError* error, clsssctx* context, const char* node_name, uint32_t* node);
QVX_API uint32_t clssnsnodenumbyhost(clsssctx* context, const char* host, uint32_t* node);
QVX_API uint32_t clssnsnumbyprivate(clsssctx* context, const char* interconnect, uint32_t* node,
                                    void* unused);

QVX_API uint32_t clssnsnodenamebyhost(clsssctx* context, const char* host, char* buffer, uint32_t* length);
QVX_API uint32_t clssnshostbynodename(clsssctx* context, const char* node_name, char* buffer,
                                      uint32_t* length);

/// The cluster's name; empty when neither the daemon nor this process knows it.
QVX_API uint32_t clssnsqclname(slosError* error, clsssctx* context, char* buffer, uint32_t* length);

/// Any of them, from the daemon only. `kind`: 1 host, 2 interconnect, 3 node, 4 the cluster.
QVX_API uint32_t clssnsNameRequest(clsssctx* context, uint32_t node, uint16_t kind, uint32_t flags,
                                   char* buffer, uint32_t size, uint32_t* length);

// Which nodes there are
// ----------------------------------------------------------------------------------------------------------
//
// Node n is bit n % 8 of byte n / 8. `size` is the number of nodes for which there is room; CLSSRET_TOOSMALL
// when the cluster has more (the map then holds the first ones). `*count` is the number of bits that are set.

#define CLSSNSQUERY_ACTIVE 0x1u
#define CLSSNSQUERY_PINNED 0x2u  ///< not together with the one before
#define CLSSNSQUERY_WIDE 0x4u    ///< goes before both

QVX_API uint32_t clssnsNodeList(clsssctx* context, uint8_t* nodes, uint32_t size, uint32_t* count,
                                uint32_t flags);
QVX_API uint32_t clssnsqvnodes(slosError* error, clsssctx* context, uint8_t* nodes, uint32_t size,
                               uint32_t* count);

/// CLSSRET_REFUSED when the local node is not in the state to tell.
QVX_API uint32_t clssnsHealthyNodeList(clsssctx* context, uint8_t* nodes, uint32_t size, uint32_t* count);

// Leases, by which nodes hold their numbers. Either of the two names may be null where they are given.
// ----------------------------------------------------------------------------------------------------------

QVX_API uint32_t clssnsLeaseInfo(clsssctx* context, uint32_t lease, char* host, uint32_t* host_length,
                                 char* interconnect, uint32_t* interconnect_length, uint32_t* value,
                                 uint32_t* is_leased);

/// CLSSRET_INUSE when the node has its lease already.
QVX_API uint32_t clssnsChangeLease(clsssctx* context, void* unused, const char* host,
                                   const char* interconnect, uint32_t flags);

/// Removes a lease record; CLSSRET_NOSTATUS when there is none.
QVX_API uint32_t clssnsPurge(clsssctx* context, const char* host, const char* interconnect, uint32_t flags);

/// Removes a node. CLSSRET_BADARG while it's pinned, CLSSRET_INUSE while it isn't wholly down.
QVX_API uint32_t clssnsDelNode(clsssctx* context, const char* node_name);

/// Two names that stand for no node: `hosts` and `interconnects` (each may be null) hold two buffers of at
/// least 14 bytes, `capacity` is how many there are.
QVX_API uint32_t clssnsLimboList(clsssctx* context, char* const* hosts, char* const* interconnects,
                                 uint32_t capacity, uint32_t* count);

// This node
// ----------------------------------------------------------------------------------------------------------

QVX_API uint32_t clssnsqlnum(slosError* error, clsssctx* context, uint32_t* node);
QVX_API uint32_t clssnsLocalNodeID(clsssctx* context, uint32_t* id, uint32_t flags);
QVX_API uint32_t clssnsquerymode(clsssctx* context, uint32_t* mode);

/// `is_fatal` gets 0, or any other number when the node goes down as soon as its daemon fails.
QVX_API uint32_t clssnsqueryfatal(clsssctx* context, uint32_t* is_fatal);

/// The host's name without its domain; CLSSRET_FAILURE when it isn't known.
QVX_API uint32_t clssnslocalhostname(char* buffer, uint32_t* length);

/// Tells the daemon that this node's fencing of its storage is done.
QVX_API uint32_t clssnskgzfdone(clsssctx* context);

/// Writes this host's name and number to the registry, for lookups without the daemon. Only for
/// administrators of the stack.
QVX_API uint32_t clssnssethostkeys(clsssctx* context, qvx_registry* registry);

/// Writes a key, which is made when it's missing. `type`: QVX_REGISTRY_NUMBER... CLSSRET_FAILURE when the
/// registry refuses.
QVX_API uint32_t clssns_setkey(clsssctx* context, qvx_registry* registry, const char* key, uint32_t type,
                               const void* value, uint32_t size);

#endif

#ifndef QVX_CLSSNSIF_H
#define QVX_CLSSNSIF_H

#include "qvx/clskiveo_network.h"
#include "qvx/clsss.h"

// The cluster's networks, as its profile names them (qvx/clskiveo_network.h). Whoever asks for them, or for
// names of uses, needs the node's wallets (qvx/clskiveo_key.h).

/// Lists the networks of a node (null: this one) that have any of the uses. `*count` is the room in
/// `networks` and then their number. CLSSRET_FAILURE for whatever goes wrong.
QVX_API uint32_t clssnsifquery(clsssctx* context, uint64_t uses, const char* node_name, uint64_t* count,
                               clskiveox_netintf* networks);

/// Writes the address that this node has on a network. CLSSRET_TOOSMALL: `*length` is the size that is
/// needed.
QVX_API uint32_t clssnsiftonet(clsssctx* context, const clskiveox_netintf* network, uint64_t* length,
                               char* address);

// Names of uses ("cluster_interconnect,public") and their bits. The second one knows
// CLSKIVEO_NET_INTERCONNECT and CLSKIVEO_NET_PUBLIC, and answers CLSSRET_NOSTATUS for others.

QVX_API uint32_t clssnsifconvcomptype(clsssctx* context, const char* names, uint64_t* uses);
QVX_API uint32_t clssnsifcompnames(clsssctx* context, uint64_t uses, uint64_t* length, char* names);

/// Is no longer supported: always CLSSRET_NOTSUPPORTED.
QVX_API uint32_t clssnsiflookup(clsssctx* context, void* unused, uint32_t node);

#endif

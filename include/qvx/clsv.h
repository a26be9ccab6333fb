#ifndef QVX_CLSV_H
#define QVX_CLSV_H

#include <stdint.h>

#include "qvx/clsss.h"
#include "qvx/export.h"
#include "qvx/registry.h"

// Which releases the cluster and its nodes run, for upgrades that go from node to node. Releases are texts
// such as "11.2.0.0.0" or packed numbers such as 0x0B200000.

enum clsvret {
  CLSV_OK = 0,
  CLSV_INVALID = 1,    ///< a text in the registry is no release, or the cluster is too old for this
  CLSV_TOO_SMALL = 2,  ///< the buffer has less than 60 bytes; `*length` becomes 60
  CLSV_REGISTRY = 3,   ///< the registry could not be read
  CLSV_CSS = 4,        ///< the synchronization services failed
  CLSV_MISSING = 5,    ///< an argument is missing
  CLSV_NO_MEMORY = 6
};

// `*length` is the size of the buffer and then that of the text with its terminator.

/// The cluster's active version: what all nodes have agreed on. `forced` (may be null) becomes 1 while an
/// upgrade is being forced.
QVX_API uint32_t clsvactversion(qvx_registry* registry, char* buffer, uint32_t* length);
QVX_API uint32_t clsvactversion2(qvx_registry* registry, char* buffer, uint32_t* length, uint32_t* forced);

/// The version of a node's software; of the local node, from the node's own registry, when `host` is null.
/// Only then `context` may be null, too.
QVX_API uint32_t clsvswversion(qvx_registry* registry, clsssctx* context, const char* host, char* buffer,
                               uint32_t* length);

/// The release of this library.
QVX_API uint32_t clsvrelversion(char* buffer, uint32_t* length);

#define CLSV_OFFLINE 1u      ///< look at the hosts in the registry instead of asking the daemon for its nodes
#define CLSV_ONLY_ACTIVE 2u  ///< ask for the active nodes only

/// Whether all nodes run a version. The lists (may be null) become the names of the hosts that do and of
/// those that don't, with ", " between them, as far as there is room.
QVX_API uint32_t clsv_cluster_consistent(qvx_registry* registry, clsssctx* context, uint32_t version,
                                         uint32_t* consistent, char* matching, uint32_t matching_size,
                                         char* others, uint32_t others_size, uint32_t flags);

/// Whether all other nodes run the release of this library already.
QVX_API uint32_t clsv_lastnode_upgrade(qvx_registry* registry, clsssctx* context, uint32_t* last,
                                       uint32_t flags);

#endif

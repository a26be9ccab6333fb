#ifndef QVX_CLSSCFG_H
#define QVX_CLSSCFG_H

#include <stdint.h>

#include "qvx/export.h"

// The first content of a voting file, the disk area through which the synchronization-services daemons of all
// nodes see each other. Whoever formats one begins, asks for the size, has each block filled and writes it,
// in any order, and ends. Nothing here touches a device. All functions answer 1 for a missing argument or a
// format that has ended.

typedef struct clsscfgfmt clsscfgfmt;
struct clssscfg;

#define CLSSCFG_CLUSTER_ID_SIZE 33  ///< of a cluster id's text with its terminator

/// Begins a format with a new voting-file id; or, when both are given, with `id` (16 bytes) and the settings
/// and voting files of `configuration`. `leases` is the registry's backup of the leases, which counts as
/// absent when it's damaged. `names` and `private_names` hold `count` texts by node number, or null. Of
/// `cluster_id` `*cluster_id_size` bytes are used. Answers 1 when a block would not hold all that.
QVX_API uint32_t clsscfgVFFormatBegin(clsscfgfmt** format, uint32_t block_size,
                                      const struct clssscfg* configuration, const uint8_t* id,
                                      const void* leases, uint32_t leases_size, const char* const* names,
                                      const char* const* private_names, uint32_t count,
                                      const char* cluster_id, const uint16_t* cluster_id_size,
                                      uint32_t unused);

/// The number of blocks. `ratio` becomes 1.
QVX_API uint32_t clsscfgVFFormatSize(clsscfgfmt* format, uint32_t* blocks, uint32_t* ratio);

/// Fills a block. `kind` is the daemon's number for what the format is for; 2 for a new voting file. Answers
/// 5 when the block is no part of that, and 2, with an empty block, beyond the end of the file.
QVX_API uint32_t clsscfgVFFormatBlock(clsscfgfmt* format, void* block, uint32_t number, uint32_t kind);

/// The id of the voting file in 32 hexadecimal digits; the text lives as long as the format.
QVX_API uint32_t clsscfgVFFormatVDIN(clsscfgfmt* format, const char** id);

QVX_API uint32_t clsscfgVFFormatEnd(clsscfgfmt* format);

#endif

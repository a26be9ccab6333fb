#ifndef QVX_CLSZ_H
#define QVX_CLSZ_H

#include <stdint.h>

#include "qvx/export.h"

// Who the local node is. The node's synchronization-services daemon is asked once; from then on the process
// knows. All functions answer 0, or 0xffffffff when the daemon cannot tell.

/// Finds it out.
QVX_API uint32_t clsz_Init(void);

/// The node's name up to its first dot. Also fails when the buffer is too small; then the name is empty.
QVX_API uint32_t clsz_getnodenm(char* name, uint32_t size);

QVX_API uint32_t clsz_getnodenum(uint32_t* number);

#endif

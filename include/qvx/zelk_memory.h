#ifndef QVX_ZELK_MEMORY_H
#define QVX_ZELK_MEMORY_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/zelk_codes.h"

// Memory that several processes of one account share, as an object of a Zelk context (qvx/zelk.h). One of
// them makes it, the others open it by its name. It is divided into blocks; a block's id means the same to
// all of them, and each finds its own pointer with it.
//
// The first three arguments are the place of the call (ZELK_HERE in qvx/zelk.h), and the result is a zelkret.

#define ZELK_MEMORY_OPEN 0x100000u  ///< flag of zelkMemoryF: the memory is there already

/// The id of the region in front of the blocks, which belongs to the callers.
#define ZELK_MEMORY_HEADER UINT64_MAX

/// Makes or opens the memory "smem://NAME". `len`: bytes for blocks, of which each takes 40 more; `hdrLen`:
/// of the region in front of them. Both don't count when the memory is opened. Less than 4 GB in all.
/// zelkDestroyF closes it, and what was in it is gone when the last process has done so.
QVX_API uint32_t zelkMemoryF(const char* func, const char* file, uint32_t line, uint64_t ctx, uint64_t* mem,
                             const char* name, uint64_t len, uint64_t hdrLen, uint32_t flags);

/// Allocates a block, of which `mid` gets the id and `ptr` the address. One of them may be null.
QVX_API uint32_t zelkMemoryAllocF(const char* func, const char* file, uint32_t line, uint64_t mem,
                                  uint64_t* mid, void** ptr, uint64_t len, uint32_t flags);

/// Any process may free a block.
QVX_API uint32_t zelkMemoryFreeF(const char* func, const char* file, uint32_t line, uint64_t mem,
                                 uint64_t mid, uint32_t flags);

QVX_API uint32_t zelkMemoryIdToPtrF(const char* func, const char* file, uint32_t line, uint64_t mem,
                                    uint64_t mid, void** ptr, uint32_t flags);

/// `ptr` may lead anywhere in the memory.
QVX_API uint32_t zelkMemoryPtrToIdF(const char* func, const char* file, uint32_t line, uint64_t mem,
                                    const void* ptr, uint64_t* mid, uint32_t flags);

#endif

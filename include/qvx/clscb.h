#ifndef QVX_CLSCB_H
#define QVX_CLSCB_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

/// What a caller hands to a component that allocates memory for it and writes diagnostics. The component
/// copies the record, except for arrays, lists and buffers (qvx/clsxutil.h): theirs must outlive them. Only
/// `logf` may be null. Each text is a line, and only some end with a newline.
typedef struct clscb {
  uint32_t magic1, magic2;  ///< tag words of whoever made the record
  uint64_t version;
  void* memctx;  ///< first argument of `allocf` and `freef`
  void* (*allocf)(void* memctx, size_t size);
  void (*freef)(void* memctx, void* memory);
  void (*logf)(void* logctx, const char* format, ...) QVX_PRINTF(2, 3);
  void* logctx;
  void (*tracef)(void* tracectx, void* user, uint32_t level, const char* format, ...) QVX_PRINTF(4, 5);
  void* tracectx;
  uint64_t reserved[6];  ///< zero
} clscb;

/// Clears a record and copies the two tag words from the template. Returns the first one.
QVX_API uint32_t clscbinit(clscb* record, const uint32_t tags[2]);

/// The record for callers who have none: malloc and free, log and trace lines to standard output. Shared and
/// constant.
QVX_API const clscb* clskgcbGetDefaultCallbacks(void);

#endif

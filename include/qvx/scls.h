#ifndef QVX_SCLS_H
#define QVX_SCLS_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"
#include "qvx/slos.h"

// The operating-system layer. Nearly every operation takes a context and an error record, then a reserved
// word (0) or its own arguments. The caller owns both; a context is not locked and is used by one thread at a
// time.
//
// Without an error record the result is 1 and nothing is done. These work without one, too: scls_meta_init,
// scls_meta_ctx_init, scls_meta_ctx_destroy, scls_pid_get_parent, scls_process_kill_by_pid (which kills),
// scls_idq_get_quarvex_user_id, scls_idq_get_vorel_user_id, scls_ipmi_driver_check and scls_get_IPMI_IP_addr,
// and those in qvx/scls_unsupported.h that always answer the same.
//
// Results, unless an operation says otherwise:

enum {
  SCLS_SUCCESS = 0,
  SCLS_FAILURE = 1,        ///< the error record says why
  SCLS_TOO_SHORT = 2,      ///< the buffer is too small (most give the needed length) or an input too long
  SCLS_NO_SUCH_INFO = 3,   ///< this platform does not have it
  SCLS_NO_MORE = 4,        ///< end of a listing
  SCLS_BAD_ARGUMENT = 5,   ///< missing or malformed, or a value that is not set yet
  SCLS_GONE = 6,           ///< the process or thread does not exist any more
  SCLS_NO_ENTRY = 8,       ///< a stored value is not there, or is there already
  SCLS_NOT_SUPPORTED = 10  ///< not on this platform
};

typedef struct scls_meta_ctx {
  uint32_t initialised;  ///< 1 while the context is valid
  void* reserved;
  char* volume;  ///< owned: the volume that is flushed first
  uint64_t unused[3];
} scls_meta_ctx;

/// Kinds of objects and texts that callers allocate; scls_meta_query_size tells their sizes.
enum {
  SCLS_SIZE_CONTEXT = 1,
  SCLS_SIZE_USER_NAME = 2,  ///< without the terminating zero
  SCLS_SIZE_GROUP_NAME = 3,
  SCLS_SIZE_USER_ID = 4,
  SCLS_SIZE_GROUP_ID = 5,
  SCLS_SIZE_PID = 6,
  SCLS_SIZE_TID = 7,
  SCLS_SIZE_PID_TEXT = 8,  ///< without the terminating zero
  SCLS_SIZE_TID_TEXT = 9,
  SCLS_SIZE_PROCESS = 12,
  SCLS_SIZE_AUTH = 13,
  SCLS_SIZE_AUTH_NAME = 14,
  SCLS_SIZE_CONTAINER_NAME = 15,
  SCLS_SIZE_FILE_LIST = 16,
  SCLS_SIZE_BLOCK_DEVICE = 17
};

/// Starts the layer for the process. Any number of calls.
QVX_API int scls_meta_init(slosError* error);

/// Makes a context valid, whatever its memory held.
QVX_API int scls_meta_ctx_init(scls_meta_ctx* context, slosError* error, uint32_t reserved);

/// Ends a context and frees what it owns; its memory is the caller's.
QVX_API int scls_meta_ctx_destroy(scls_meta_ctx* context, slosError* error);

/// Always 0; stores nothing unless all three are given.
QVX_API int scls_meta_version(uint8_t* major, uint8_t* minor, const char** text);

/// The size in bytes; 0 for an unknown kind.
QVX_API size_t scls_meta_query_size(uint32_t kind);

#endif

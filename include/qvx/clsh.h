#ifndef QVX_CLSH_H
#define QVX_CLSH_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/scls_identity.h"

// What command-line tools need of the operating-system layer. A tool's main thread calls clshinit first and
// clshterm last. What a tool cannot go on from is told on standard error and ends the process.

/// Sets everything up and returns the context of the operating-system layer that the whole process shares.
QVX_API scls_meta_ctx* clshinit(void);
QVX_API void clshterm(void);

/// Write at most 1023 characters to standard output or standard error. Return how many, or -2.
QVX_API int clsh_printf(const char* format, ...) QVX_PRINTF(1, 2);
QVX_API int clsh_eprintf(const char* format, ...) QVX_PRINTF(1, 2);

/// New ids of users and of privileged groups; the free functions take them back. Without memory they end the
/// process, and say so on standard output for users, on standard error for groups.
QVX_API scls_user_id* clsh_allocUserID(void);
QVX_API scls_user_id* clsh_allocPrivGrpID(void);
QVX_API scls_user_id* clsh_cpUserID(const scls_user_id* id);
QVX_API scls_user_id* clsh_cpPrivGrpID(const scls_user_id* id);
QVX_API void clsh_freeUserID(scls_user_id* id);
QVX_API void clsh_freePrivGrpID(scls_user_id* id);

/// Look a name up: 0 found; 1 not, which is told on standard error. The second pair makes the id, or null.
QVX_API int clsh_getUserID(const char* name, scls_user_id* id);
QVX_API int clsh_getPrivGrpID(const char* name, scls_user_id* id);
QVX_API int clsh_mkUserID(const char* name, scls_user_id** id);
QVX_API int clsh_mkPrivGrpID(const char* name, scls_user_id** id);

/// Writes the local time and one blank, 21 bytes in all. Returns the buffer.
QVX_API char* clsh_fmtime(char* buffer);

/// The local time, without milliseconds; each pointer may be null.
QVX_API void clsh_slgtd_wrapper(int16_t* year, int16_t* month, int16_t* day, int16_t* hour, int16_t* minute,
                                int16_t* second);

#endif

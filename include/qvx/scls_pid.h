#ifndef QVX_SCLS_PID_H
#define QVX_SCLS_PID_H

#include "qvx/scls.h"

// Names of processes and threads that can be written into files and messages and read back. In a server host
// (qvx/scls_attribute.h) a "process" is a thread that serves a client.

typedef struct scls_pid {
  uint32_t process;
  uint32_t thread;   ///< 0 outside a server host
  uint64_t created;  ///< when the thread was made, in 100 nanoseconds since 1601; only in a server host
} scls_pid;

/// A process that scls_process_spawn (qvx/scls_process.h) has started; the caller owns the memory, the rest
/// is the library's.
typedef struct scls_process {
  uint32_t state;  ///< 1 once a process was started
  uint32_t pid;
  void* inside;
  uint64_t unused[5];
} scls_process;

QVX_API int scls_pid_get_self(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_pid* pid);
QVX_API int scls_pid_get_parent(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_pid* pid);

/// The id of a process that was started into `process`.
QVX_API int scls_pid_from_hdl(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                              const scls_process* process, scls_pid* pid);

/// The texts have at most 63 characters and a terminating zero; `length` gets the number of characters.
QVX_API int scls_pid_to_string(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                               const scls_pid* pid, char* text, uint32_t* length);
QVX_API int scls_tid_to_string(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                               const uint32_t* tid, char* text, uint32_t* length);

/// Reads up to the first character that is no digit; a text without a number gives the process 0.
QVX_API int scls_pid_from_string(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_pid* pid,
                                 const char* text);

/// A text that does not begin with a number of 32 bits gives the id 0 and result 1.
QVX_API int scls_tid_from_string(scls_meta_ctx* context, slosError* error, uint32_t reserved, uint32_t* tid,
                                 const char* text);

/// Ends the process that has the id now. Ids that mean groups of processes to the kernel are refused.
QVX_API int scls_process_kill_by_pid(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                     const scls_pid* pid);

#endif

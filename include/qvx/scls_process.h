#ifndef QVX_SCLS_PROCESS_H
#define QVX_SCLS_PROCESS_H

#include "qvx/scls_identity.h"
#include "qvx/scls_pid.h"

// Processes that are started for the caller: each in a session of its own, with /dev/null for what isn't
// redirected. Usual order for one whose output is wanted: spawn, scls_process_get_output until it answers
// SCLS_NO_MORE, join, close the output. One thread at a time uses a record.

/// Flags of scls_process_spawn.
enum {
  SCLS_SPAWN_DETACHED = 0x1,      ///< no record is needed; without one nobody has to wait for the process
  SCLS_SPAWN_REDIRECT = 0x2,      ///< output and errors can be read; not with SCLS_SPAWN_DETACHED
  SCLS_SPAWN_INHERIT_ENV = 0x4,   ///< the caller's environment, changed by the entries
  SCLS_SPAWN_INPUT_BUFFER = 0x10  ///< the input is an scls_process_input, else a text
};

typedef struct scls_process_input {
  uint32_t length;
  const void* data;
} scls_process_input;

/// Starts a program in the folder that its path names; it isn't looked for in PATH. Returns 0 when it runs.
///
/// `user` (or null) is the account that it runs as, which for others than the caller's own takes root, and
/// the right `password` if there is one. `arguments` are the words after the program's name; a pair of double
/// quotes around one is dropped. `environment` (or null) ends with a null pointer; its entries "NAME=value"
/// replace inherited ones whose names differ at most in case; one without "=" is left out. `input` (or null)
/// needs SCLS_SPAWN_REDIRECT, and may not be longer than the process's files may. `process` is filled, and
/// may hold anything before.
QVX_API int scls_process_spawn(scls_meta_ctx* context, slosError* error, uint32_t flags,
                               const scls_user_id* user, const char* password, const char* program,
                               uint32_t argument_count, const char* const* arguments,
                               const char* const* environment, const void* input, scls_process* process);

/// 0 while the process runs; 1 when it has ended.
QVX_API int scls_process_exists(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                const scls_process* process);

/// 0 when a process has the id, also one of another account. SCLS_GONE when none has; with the id of a thread
/// also when that has ended, or belongs to another one now, or when the node's clock was set by more than a
/// minute since the record was made: it names the thread by its time of start.
QVX_API int scls_process_exists_from_pid(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                         const scls_pid* pid);

/// Waits for the end, once for each process. The exit code is 255 when a signal ended it. Fails in a process
/// that ignores SIGCHLD, since the kernel keeps no exit codes for it.
QVX_API int scls_process_join(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                              scls_process* process, uint32_t* exit_code);

/// Ends the process; it still has to be joined.
QVX_API int scls_process_kill(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                              const scls_process* process);

/// Reads what the process has written so far, which may be nothing, and never waits: after an empty answer
/// try again a little later. Carriage returns before line feeds are left out. `buffer` has at least 2 bytes
/// (else SCLS_TOO_SHORT) and gets no terminating zero. Returns SCLS_NO_MORE at the end of the output.
QVX_API int scls_process_get_output(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                    scls_process* process, char* buffer, uint32_t size, uint32_t* length);

QVX_API int scls_process_close_output(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                      scls_process* process);

#endif

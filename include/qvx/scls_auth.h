#ifndef QVX_SCLS_AUTH_H
#define QVX_SCLS_AUTH_H

#include "qvx/scls.h"

// Proves the account of a process on the same host. The verifier prepares a challenge and gives its text and
// a number of its own to the prover, who answers with the number. The operating system tells the verifier
// whose answer it was. A handle belongs to one thread at a time.
//
// Whoever is given a challenge can hand it on to a more powerful process, which answers it. So a verifier
// also compares the account with the one that holds the other end of its own connection to the prover (for a
// local socket SO_PEERCRED tells it), and refuses when they differ. The message layer (qvx/clsc.h) does that.
// Its challenges aren't answered from here.

typedef struct scls_auth {
  uint32_t state;
  void* inside;
  uint64_t unused[80];
} scls_auth;

/// Verifier: opens the place where the answer will come in. `name` (any text, up to 468 characters;
/// backslash, slash, dot and colon count twice) becomes part of the challenge text, which goes into a buffer
/// of 512 bytes.
QVX_API int scls_auth_response_prepare(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                       scls_auth* handle, const char* name, char* challenge);

/// Prover: answers a challenge. Marks its own handle, which has to be cleaned up too.
QVX_API int scls_auth_response_set(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                   scls_auth* handle, const char* challenge, uint32_t answer);

/// Verifier: waits up to 5 seconds for the answer and tells who gave it. `user` has 80 bytes. When nobody
/// answered in time it may be called again.
QVX_API int scls_auth_response_check(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                     scls_auth* handle, char* user, uint32_t* answer);

/// Closes what a handle holds and clears it.
QVX_API int scls_auth_cleanup(scls_meta_ctx* context, slosError* error, uint32_t reserved, scls_auth* handle);

#endif

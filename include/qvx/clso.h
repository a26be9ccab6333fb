#ifndef QVX_CLSO_H
#define QVX_CLSO_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/registry.h"

// Helpers on the cluster's and the node's registry. They write what they do to the log, as component "CLSO".
//
// Lengths go in as the size of the buffer and come out as that of the text, without its terminator, also when
// it didn't fit.

/// The account that owns the high-availability stack; `current_user` while the node has no stack yet. The
/// registry must be the node's own.
///
/// Returns 0; 2 for a wrong argument; 3 without memory; 6 when the registry failed; 7 when the buffer is too
/// small; 8 when the caller may not read the stack's key.
QVX_API uint32_t clso_get_ruvo_user(qvx_registry* local, char* user, uint32_t* user_length,
                                    const char* current_user);

/// The account that owns the resource services, and its primary group if `group` isn't null. Results as
/// above.
QVX_API uint32_t clso_get_vorel_user(qvx_registry* local, char* user, uint32_t* user_length, char* group,
                                     uint32_t* group_length);

#define CLSO_COPY_WITHOUT_VALUES 1
#define CLSO_COPY_WITHOUT_RIGHTS 2
#define CLSO_COPY_SUBKEYS 4  ///< the whole tree, not only the one key
#define CLSO_COPY_REPLACE 8  ///< remove a key that is there already

/// Copies a key from one registry to another of a different kind, whole or not at all: when it fails, the
/// destination is as it was. Neither key may be a top one, whose name has no dot, and the key above the new
/// one must exist. Owner and group of the new keys are those that the destination gives to new keys. `meta`
/// only has to be there.
///
/// Returns 0; 2 for a wrong argument; 3 without memory, for a name that gets too long or a value of an
/// unknown type; 5 when the destination exists; 6 when a registry failed or has no such key.
QVX_API uint32_t clso_copykey(const void* meta, qvx_registry* from, qvx_registry* to, const char* from_key,
                              const char* to_key, uint32_t flags);

/// Waits until the cluster's registry can be opened, with a second between the tries. `registry_result` is
/// the result of the last one. Returns 0 when it can be opened or is being imported, 1 when it never could.
QVX_API int32_t clso_wait_for_pegra(int32_t tries, uint32_t* registry_result);

#endif

#ifndef QVX_SCLS_SCR_H
#define QVX_SCLS_SCR_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/scls.h"

// Named values: small settings of the node that outlive its processes. An id is 1 to 8 lower-case letters;
// its value is a text of at most 255 printable characters. An administrator creates and removes ids.
// Everybody may read them. To let a group set one, root gives it the id's key in the machine's registry:
//
//   chgrp -R GROUP /var/lib/qvxruvogen11/registry/machine/software/quarvex/scr/ID

/// Creates an id that has no value yet. Returns SCLS_TOO_SHORT for an id that is too long, SCLS_BAD_ARGUMENT
/// for one that isn't lower case, SCLS_NO_ENTRY when it exists.
QVX_API int scls_scr_create(scls_meta_ctx* context, slosError* error, const char* id);

/// Returns SCLS_TOO_SHORT for a value that is too long, SCLS_BAD_ARGUMENT for one that isn't printable,
/// SCLS_NO_ENTRY when there is no such id.
QVX_API int scls_scr_setval(scls_meta_ctx* context, slosError* error, const char* id, const char* value);

/// Reads a value. `length` is the size of the buffer before the call and the length of the text after it.
/// Returns SCLS_TOO_SHORT when the buffer is too small, SCLS_BAD_ARGUMENT when there is no value yet,
/// SCLS_NO_ENTRY when there is no such id.
QVX_API int scls_scr_getval(scls_meta_ctx* context, slosError* error, const char* id, uint32_t* length,
                            char* value);

/// Removes an id. Returns SCLS_NO_ENTRY when there is none.
QVX_API int scls_scr_destroy(scls_meta_ctx* context, slosError* error, const char* id);

#endif

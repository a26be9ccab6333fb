#ifndef QVX_CLSEM_H
#define QVX_CLSEM_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/clscb.h"
#include "qvx/export.h"

// The message catalogue: one for the process, shared by all who start it. It holds what the headers of
// messages show of the process; qvx/clsem_gen.h makes the messages. There is one language, English; languages
// and territories are accepted and change nothing, but one without the other is an error. Errors are thrown
// as code 220 of ruvo:clsu (qvx/clsk_try.h), so clskInit (qvx/clsk.h) comes first: without it an error ends
// the process, as does a lack of memory. All other calls answer 0.

typedef struct clsemcx clsemcx;

#define CLSEM_THREADED 1u  ///< headers show the thread's number

/// Starts the catalogue or counts another user, whose other arguments are then ignored. `callbacks` may be
/// null.
QVX_API uint32_t clsem_init(clsemcx** context, const clscb* callbacks, uint32_t flags, uint32_t nls_flags,
                            const char* language, const char* territory);
QVX_API uint32_t clsem_term(clsemcx* context);

/// Stores the address of the one language, which says nothing, wherever a pointer is given.
QVX_API uint32_t clsem_getLangContexts(clsemcx* context, const char* language, const char* territory,
                                       void** nls, void** language_handle, void** format);

/// What headers show for "Pre" and "Proc", in upper case; of a prefix 8 characters, and without one the
/// facility. Null clears a text; reading cuts it to the buffer. Set before other threads make messages.
QVX_API uint32_t clsem_getPrefix(clsemcx* context, char* buffer, size_t size);
QVX_API uint32_t clsem_setPrefix(clsemcx* context, const char* prefix);
QVX_API uint32_t clsem_getProcName(clsemcx* context, char* buffer, size_t size);
QVX_API uint32_t clsem_setProcName(clsemcx* context, const char* name);

/// The catalogue's own trace level; setting it answers the one before.
QVX_API uint32_t clsem_setTraceLevel(clsemcx* context, uint32_t level);
QVX_API uint32_t clsem_getTraceLevel(clsemcx* context);

/// Names of header styles (0 to 7), severities (0 to 3) and results of generators (0 to 4).
QVX_API const char* clsem_getStyleString(clsemcx* context, uint32_t style);
QVX_API const char* clsem_getSevString(uint32_t severity);
QVX_API const char* clsem_getErrString(uint32_t result);

#endif

#ifndef QVX_CLSK_H
#define QVX_CLSK_H

// The exception layer: errors that a function records and throws, and that an enclosing try statement takes.
//
//   clsk.h          starting the layer, its attributes
//   clsk_try.h      try statements
//   clsk_thr.h      throwing, and the calling thread's error stack
//   clsk_err.h      error stacks
//   clsk_records.h  their single records
//
// When memory runs out, the process ends.

#include "qvx/clsk_err.h"
#include "qvx/clsk_records.h"
#include "qvx/clsk_thr.h"
#include "qvx/clsk_try.h"

struct clscb;

/// Starts the layer, or adds a reference to it. The first call copies the callback record (null: the default
/// one); `user_pointer` goes to its trace writer. Later calls change neither. Every thread has an error stack
/// and try frames of its own, whatever the flags. From trace level 1 on, the writer is also called at the end
/// of each thread, when its `thread_local` objects have gone.
QVX_API void clskInit(uint32_t flags, const struct clscb* callbacks, void* user_pointer);

/// Drops a reference; the last one ends the layer. By then no other thread may be using it. One call too many
/// ends the process.
QVX_API void clskTerm(void);

/// Attributes. The name's case doesn't matter. An unknown name throws "RUVO:CLSU:ERR:BADATTR", a bad value
/// "RUVO:CLSU:ERR:BADVAL". They are set while the process is being set up, before other threads use the
/// layer.
///
///   name                     value to set                         what `out` points to
///   "tracelevel"             const uint32_t*, 0 to 10             uint32_t
///   "errspace"               const uint32_t*, 1024 to 131072      uint32_t
///   "debug-checks"           const uint32_t*                      uint32_t
///   "unhandled-callback"     a clskReport                         the function
///   "unhandled-argument"     its first argument                   the pointer
///   "panic-callback"         a clskReport                         the function
///   "panic-argument"         its first argument                   the pointer
///   "thread-usrp"            a pointer of the calling thread      the pointer
///   "lang", "langterr"       a text, copied                       const char*, the layer's copy
///   "signals"                "osd", "panic", "throw" or null      8 bytes, always 0
///
/// "errspace" is the size of error stacks that are made afterwards. Signals stay with the operating system.
QVX_API void clskSetAttr(const char* name, const void* value);
QVX_API void clskGetAttr(const char* name, void* out);

/// Is told before the process ends: why (the reason, or the panic's text), and where (module or function, and
/// location).
typedef void (*clskReport)(void* argument, const char* text, const char* where, const char* location);

/// The calling thread's record.
QVX_API clskThr* clskGetThr(void);

/// Releases texts and error stacks that the layer handed out.
QVX_API void clskFree(void* memory);

#endif

#ifndef QVX_EXPORT_H
#define QVX_EXPORT_H

// What holds in all headers: a pointer may be null only where a comment says so, but for values that are only
// handed back to the caller's own functions. Texts end with a zero byte, sizes are in bytes. Don't cancel a
// thread (pthread_cancel) that may be in a call: that can end the process.

/// Stands on the declaration of every exported function; everything else in the library is hidden.
#ifdef __cplusplus
#define QVX_API extern "C" __attribute__((visibility("default")))
#else
#define QVX_API extern __attribute__((visibility("default")))
#endif

/// Lets the compiler check a printf-like function: the places of its format text and of the first argument,
/// from 1. `first` is 0 when the arguments are a va_list.
#define QVX_PRINTF(text, first) __attribute__((__format__(__printf__, text, first)))

#endif

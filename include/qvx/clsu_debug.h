#ifndef QVX_CLSU_DEBUG_H
#define QVX_CLSU_DEBUG_H

#include <stdint.h>
#include <stdio.h>

#include "qvx/export.h"
#include "qvx/slos.h"

// Diagnostics that need no diagnostic service.

/// Ends the process when the condition is 0, after printing the message (may be null; 150 characters at
/// most).
QVX_API void clsuassertmsg(int condition, const char* format, ...) QVX_PRINTF(2, 3);

/// Takes a printf-like line, with its own argument first.
typedef int (*clsuwriter)(void* argument, const char* format, ...) QVX_PRINTF(2, 3);

/// Writes a title and 16 bytes a line. Without a writer the lines go to standard output.
QVX_API void clsuhexdump(clsuwriter writer, void* argument, const char* title, const void* address,
                         uint32_t length);

/// Prints a line with a time stamp when `*flag` (an int; may be null) is not 0.
QVX_API int clsuslztrace(void* flag, const char* format, ...) QVX_PRINTF(2, 3);

/// Prints a name, a text and an operating-system error; name and error may be null.
QVX_API int clsuslzfntrace(const char* name, const slosError* error, const char* format, ...)
    QVX_PRINTF(3, 4);

/// Writes a text with a time stamp, 149 characters at most and without a line end, to a file; null is none.
QVX_API int clsulfitrace(FILE* file, const char* format, ...) QVX_PRINTF(2, 3);

/// Does nothing: a trace function for those who want none.
QVX_API int clsunotrace(void* argument, const char* format, ...) QVX_PRINTF(2, 3);

/// Answers 0: the network needs no set-up of its own here.
QVX_API int clsunsinit(void* a, void* b, void* c, void* d);

#endif

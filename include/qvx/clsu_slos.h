#ifndef QVX_CLSU_SLOS_H
#define QVX_CLSU_SLOS_H

#include <stddef.h>

#include "qvx/export.h"
#include "qvx/slos.h"

// Texts of operating-system errors, line by line. The diagnostic form is for traces; the user form is made of
// numbered messages.
//
// The buffer forms take the size of the buffer in `*size` (80 at least) and leave the bytes written there,
// each line with a newline. The callback forms hand over each line without one. The arguments `nls`,
// `language` and `messages` are not used.
//
// Results: 0 written whole; 1 the record holds no error; 3 the text was cut: the buffer is too small, or
// there is no memory.

/// Takes one line.
typedef void (*clsuSlosLine)(void* argument, const char* line);

QVX_API int clsuSlosFormatDiag(const slosError* error, char* buffer, size_t* size);
QVX_API int clsuSlosFormatDiagCB(const slosError* error, clsuSlosLine line, void* argument);
QVX_API int clsuSlosFormatUser(const slosError* error, void* nls, void* language, void* messages,
                               char* buffer, size_t* size);
QVX_API int clsuSlosFormatUserCB(const slosError* error, void* nls, void* language, void* messages,
                                 clsuSlosLine line, void* argument);

#endif

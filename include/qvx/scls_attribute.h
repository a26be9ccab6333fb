#ifndef QVX_SCLS_ATTRIBUTE_H
#define QVX_SCLS_ATTRIBUTE_H

#include <stdint.h>

#include "qvx/export.h"

/// Process attributes are set before the process starts any component or thread that uses the library. There
/// is one: number 1. When it is not 0, each thread has process-wide state of its own. Misuse ends the
/// process: another number, a null pointer, or a new value after the attribute was locked.
QVX_API void sclsProcessGetAttr(int attribute, uint32_t* value);
QVX_API void sclsProcessSetAttr(int attribute, int value);

/// Keeps the attribute as it is from now on; the library does so when it first reads it.
QVX_API void sclsProcessLockAttr(int attribute);

/// A host program that serves many clients, each on a thread of its own, sets this to 1 before anything else.
/// Then too each thread has process-wide state of its own.
QVX_API uint32_t sscoreserverflag;

#endif

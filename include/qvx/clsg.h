#ifndef QVX_CLSG_H
#define QVX_CLSG_H

#include "qvx/export.h"

// The table in which each component of the library keeps its process-wide state: slots with the numbers 0 to
// 24, each a pointer and a lock. It exists while somebody holds a reference to it. With process attribute 1,
// or in a server host, each thread has a table of its own (qvx/scls_attribute.h).
//
// A component makes its state once: it looks with clsgGet, and when there is none locks the slot, looks
// again, makes and stores it and unlocks.

#define CLSG_SLOTS 25

/// Takes a reference to the table; the first one makes it.
QVX_API void clsgInit(void);

/// Gives a reference back; the last one ends the table. What the slots point to belongs to their owners.
QVX_API void clsgTerm(void);

/// What the slot holds; null when nothing was stored or there is no table. Slot 1 holds the table itself.
QVX_API void* clsgGet(int slot);

/// Stores a value. Returns the table, or null when there is none.
QVX_API void* clsgSet(int slot, void* value);

/// Takes the lock of the slot, waiting for whoever holds it. The lock has no owner and is not recursive.
/// Returns 1 when the caller holds it, 0 when there is no table.
QVX_API int clsgLock(int slot);

/// Releases the lock of the slot. Returns 1, or 0 when there is no table.
QVX_API int clsgUnlock(int slot);

/// Decide, before anything else does, whether there is one table or one for each thread.
QVX_API void sclsgInit(void);
QVX_API void sclsgTerm(void);

#endif

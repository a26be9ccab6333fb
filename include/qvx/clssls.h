#ifndef QVX_CLSSLS_H
#define QVX_CLSSLS_H

#include <stdint.h>

#include "qvx/clsss.h"
#include "qvx/export.h"

// Locks with names that all nodes of the cluster share. The thread that takes one gives it back. Through the
// same context it may take a shared one several times, also while others wait for it, and gives it back as
// often; whoever takes anything else twice waits for himself. Locks that are still held end with their
// context and with the process, not with their thread. A forked process has none of its parent's.
//
// They end with the daemon, too, and their holders are not told: somebody else may get them from the next
// one. clsslsunlock answers CLSSRET_COMM then. Who has to know it at once joins a group, whose members notice
// it (qvx/clssgs.h). To take locks again, the process ends all its contexts first.
//
// The first argument is not used. Results of all of them:
//   CLSSRET_NAMELEN   the name has more than 255 bytes
//   CLSSRET_11        the context is not connected to the daemon
//   CLSSRET_COMM      the connection is lost
//   CLSSRET_BUSY      the daemon has trouble with another node
//   CLSSRET_SHUTDOWN  the daemon is shutting down

#define CLSSLS_SHARED 1u
#define CLSSLS_EXCLUSIVE 2u

/// Take a lock, waiting for it as long as need be: shared or exclusively.
QVX_API uint32_t clsslsshrlock(void* unused, clsssctx* context, const char* name);
QVX_API uint32_t clsslsmutexlock(void* unused, clsssctx* context, const char* name);

/// Takes a lock if it is free for `mode`, one of the two above; else answers CLSSRET_FAILURE. Waits for a
/// daemon that isn't active yet; CLSSRET_NOMSG when it is silent for five seconds.
QVX_API uint32_t clsslstrylock(void* unused, clsssctx* context, const char* name, uint32_t mode);

/// Gives back the lock of that name that the calling thread took last; CLSSRET_9 when it has none.
QVX_API uint32_t clsslsunlock(void* unused, clsssctx* context, const char* name);

// Sync points: one process waits until others have come and gone. They trace to standard output.

/// Waits until members of the sync point `name` have come and all have left it again, and before that until
/// no other monitor does the same. 1 when that has happened within `timeout` seconds, else 0. Looks every
/// `interval` seconds; 0 is 20. Members that come and go in between aren't noticed.
QVX_API int clsusync_monitor(const char* name, uint32_t timeout, uint32_t interval);

/// Comes to a sync point and leaves it; waits while the monitor is looking. `count` is not used. Always 0.
QVX_API int clsusync_member(const char* name, uint32_t count);

#endif

#ifndef QVX_CLST_H
#define QVX_CLST_H

#include <pthread.h>
#include <stdint.h>

#include "qvx/export.h"

// A lock that knows its owner, and condition variables that remember who woke them.

typedef struct clstXLock clstXLock;

#define CLST_FAILED 1
#define CLST_BAD_ARGUMENT 2  ///< also a lock that was released by force
#define CLST_OWNER 3         ///< the caller has the lock already
#define CLST_NOT_OWNER 4

/// Makes a lock. `context` only has to be there.
QVX_API int clstXLockInit(void* context, clstXLock** lock);

/// Takes the lock. Who came last among those who wait gets it first.
QVX_API int clstXLockGet(clstXLock* lock);

/// Gives the lock back. With `force`, whoever owns it: the lock is dead from then on and its waiters leave
/// with 2.
QVX_API int clstXLockRelease(clstXLock* lock, int force);

/// Ends a lock; whoever waits for it leaves with 2.
QVX_API int clstXLockDestroy(clstXLock* lock);

typedef struct clsucv {
  pthread_cond_t condition;
  uint32_t waker;  ///< the thread that woke the others last; 0 when nobody did, or the wake-up was passed on
} clsucv;

/// Wakes all who wait. The contexts are not used; the caller holds the mutex in all three.
QVX_API int clsucvbroadcast(void* context, clsucv* condition);

/// Waits at most `limit` milliseconds: 0 woken, -1 timed out. A thread that is woken by its own broadcast
/// wakes another.
QVX_API int clsucvtimewait(void* context, clsucv* condition, pthread_mutex_t* mutex, uint32_t limit);

/// The same for 2 milliseconds; 0 also when they are over. For loops that look for themselves.
QVX_API int clsucvwait(void* context, clsucv* condition, pthread_mutex_t* mutex);

#endif

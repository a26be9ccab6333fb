#ifndef QVX_CLS_THR_H
#define QVX_CLS_THR_H

#include <pthread.h>
#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// Threads for the stack's programs. cls_thrInitctx comes first, after clsgInit (qvx/clsg.h). Null pointers
// and a missing start end the process. 0 is success, unless said otherwise.

typedef struct cls_thrid {
  uint32_t thread;  ///< the kernel's number, 0 for none
  uint32_t unused;
} cls_thrid;

/// Names a thread until it was joined or closed.
typedef struct cls_thrhandle {
  pthread_t thread;
  int is_open;
} cls_thrhandle;

typedef void* (*cls_thrfunction)(void* argument);

/// Returns the thread context, made now or before. It says nothing to the caller.
QVX_API void* cls_thrInitctx(void);
QVX_API void* cls_thrGetctx(void);

/// Starts a thread. `id` and `handle` may be null; without a handle nobody has to join it.
QVX_API int cls_thrSpawn(cls_thrfunction function, void* argument, cls_thrid* id, cls_thrhandle* handle);
QVX_API int ext_cls_thrSpawn(cls_thrfunction function, void* argument, cls_thrid* id, cls_thrhandle* handle,
                             uint32_t unused);

/// Waits for the end of a thread; or lets it go.
QVX_API int cls_thrJoin(cls_thrhandle* handle);
QVX_API int cls_thrHndclose(cls_thrhandle* handle);
QVX_API int cls_thrHnddestroy(cls_thrhandle* handle);

/// 1 when both name the same thread, else 0.
QVX_API int cls_thrSame(const cls_thrhandle* a, const cls_thrhandle* b);

QVX_API int32_t cls_thrInitid(cls_thrid* id);
QVX_API int32_t cls_thrDestroyid(cls_thrid* id);
QVX_API void cls_thrNullId(cls_thrid* id);

/// Fills in the calling thread and returns `id`.
QVX_API cls_thrid* cls_thrGetid(cls_thrid* id);

/// 1 when both are the same, else 0.
QVX_API int cls_thrIdcmp(const cls_thrid* a, const cls_thrid* b);

/// Returns the number copied.
QVX_API uint32_t cls_thrIdcpy(cls_thrid* to, const cls_thrid* from);
QVX_API int cls_thrThreadIsCurrent(const cls_thrid* id);

/// Writes a thread's number as text.
QVX_API int cls_thrFormatId(const cls_thrid* id, char* buffer, size_t size);
QVX_API int cls_thrFormatCurrent(char* buffer, size_t size);

QVX_API int cls_thrMxinit(pthread_mutex_t* mutex);
QVX_API int cls_thrMxd(pthread_mutex_t* mutex);
QVX_API int cls_thrMxlock(pthread_mutex_t* mutex);
QVX_API int cls_thrMxunlock(pthread_mutex_t* mutex);
QVX_API int cls_thrMxtrylock(pthread_mutex_t* mutex);

/// For a mutex made with PTHREAD_MUTEX_INITIALIZER. Only the mutex is used.
QVX_API int cls_thrIMxlock(pthread_mutex_t* mutex, void* a, void* b, void* c);
QVX_API int cls_thrIMxunlock(pthread_mutex_t* mutex, void* a, void* b, void* c);

/// Answers 0: threads need no start here.
QVX_API int cls_thrInitproc(void* a, void* b, void* c, void* d);

QVX_API int cls_thrCvtinit(pthread_cond_t* condition);
QVX_API int cls_thrCvtdestroy(pthread_cond_t* condition);
QVX_API int cls_thrCvtsignal(pthread_cond_t* condition);
QVX_API int cls_thrCvtbroadcast(pthread_cond_t* condition);
QVX_API int cls_thrCvtwait(pthread_cond_t* condition, pthread_mutex_t* mutex);

/// Waits at most `limit` milliseconds: 0 woken, 2 timed out, 1 failed.
QVX_API int cls_thrCvttimewait(pthread_cond_t* condition, pthread_mutex_t* mutex, uint32_t limit);

/// Gives the calling thread the next number: 1, 2, 3 and so on, a new one with each call.
QVX_API uint32_t cls_thrSetKey(void);

/// The thread's number, 0 when it has none.
QVX_API uint32_t cls_thrGetKey(void);

#endif

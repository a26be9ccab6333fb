#ifndef QVX_SCLS_LOCK_H
#define QVX_SCLS_LOCK_H

#include <pthread.h>

#include "qvx/export.h"

// Locks that do nothing, and answer 0, in a server host (qvx/scls_attribute.h). Results are those of the
// pthread functions: 0 is success. The contexts are not used. Strict C (-std=c11) needs _POSIX_C_SOURCE
// 200809L.

QVX_API int sclsumxi(void* context, pthread_mutex_t* mutex);
QVX_API void sclsumxa(void* context, pthread_mutex_t* mutex);
QVX_API void sclsumxr(void* context, pthread_mutex_t* mutex);
QVX_API int sclsumxd(void* context, pthread_mutex_t* mutex);

/// For a mutex made with PTHREAD_MUTEX_INITIALIZER.
QVX_API void sclsuima(pthread_mutex_t* mutex);
QVX_API void sclsuimr(pthread_mutex_t* mutex);

QVX_API int sclsucvinit(void* context, pthread_cond_t* condition);
QVX_API int sclsucvwait(void* context, pthread_cond_t* condition, pthread_mutex_t* mutex);
QVX_API int sclsucvbroadcast(void* context, pthread_cond_t* condition);
QVX_API int sclsucvdestroy(void* context, pthread_cond_t* condition);

QVX_API int sclsurwinit(void* context, pthread_rwlock_t* lock);
QVX_API void sclsurwwrite(void* context, pthread_rwlock_t* lock);
QVX_API void sclsurwunlock(void* context, pthread_rwlock_t* lock);
QVX_API int sclsurwdestroy(void* context, pthread_rwlock_t* lock);

#endif

/*
 * Thin C wrappers around pthread mutexes, condition variables and read-write locks. They all go
 * through one helper, which leaves the lock alone and reports success while `sscoreserverflag` is
 * set.
 */
#include "qvx/scls_attribute.h"
#include "qvx/scls_lock.h"

namespace {

// Two packs, since nullptr arrives with a type of its own and turns into the attribute pointer
// only at the call.
template <class... Types, class... Arguments>
int unless_server_host(int (*call)(Types...), Arguments... arguments) {
  // The flag must not change during a lock's life: if locking were skipped and unlocking not, a
  // mutex that nobody holds would be unlocked.
  return sscoreserverflag ? 0 : call(arguments...);
}

}  // namespace

int sclsumxi(void*, pthread_mutex_t* mutex) {
  return unless_server_host(::pthread_mutex_init, mutex, nullptr);
}
void sclsumxa(void*, pthread_mutex_t* mutex) { sclsuima(mutex); }
void sclsumxr(void*, pthread_mutex_t* mutex) { sclsuimr(mutex); }
int sclsumxd(void*, pthread_mutex_t* mutex) { return unless_server_host(::pthread_mutex_destroy, mutex); }

void sclsuima(pthread_mutex_t* mutex) { unless_server_host(::pthread_mutex_lock, mutex); }
void sclsuimr(pthread_mutex_t* mutex) { unless_server_host(::pthread_mutex_unlock, mutex); }

int sclsucvinit(void*, pthread_cond_t* condition) {
  return unless_server_host(::pthread_cond_init, condition, nullptr);
}
int sclsucvwait(void*, pthread_cond_t* condition, pthread_mutex_t* mutex) {
  // Can return 0 without a broadcast, at once under the flag or by a spurious wake-up, so callers
  // have to test their condition again.
  return unless_server_host(::pthread_cond_wait, condition, mutex);
}
int sclsucvbroadcast(void*, pthread_cond_t* condition) {
  return unless_server_host(::pthread_cond_broadcast, condition);
}
int sclsucvdestroy(void*, pthread_cond_t* condition) {
  return unless_server_host(::pthread_cond_destroy, condition);
}

int sclsurwinit(void*, pthread_rwlock_t* lock) {
  return unless_server_host(::pthread_rwlock_init, lock, nullptr);
}
void sclsurwwrite(void*, pthread_rwlock_t* lock) { unless_server_host(::pthread_rwlock_wrlock, lock); }
void sclsurwunlock(void*, pthread_rwlock_t* lock) { unless_server_host(::pthread_rwlock_unlock, lock); }
int sclsurwdestroy(void*, pthread_rwlock_t* lock) {
  return unless_server_host(::pthread_rwlock_destroy, lock);
}

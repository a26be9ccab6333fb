/*
 * Provides a lock that callers know by a number, and waits on condition variables that remember
 * who woke them. Each call looks the number up in the handle table and then works under the lock's
 * own mutex. A forced release kills the lock for good, which is how clstXLockDestroy frees its
 * waiters before it removes the number.
 */
#include <sched.h>

#include <cerrno>
#include <condition_variable>
#include <mutex>
#include <new>

#include "platform/clock.h"
#include "platform/handle_table.h"
#include "platform/thread_id.h"
#include "qvx/clst.h"

using namespace qvx;

namespace {

struct ExclusiveLock {
  std::mutex mutex;
  std::condition_variable changed;
  pid_t owner = 0;
  bool is_dead = false;
  int waiters = 0;
};

HandleTable<clstXLock, ExclusiveLock>& locks() { return HandleTable<clstXLock, ExclusiveLock>::only(); }

}  // namespace

int clstXLockInit(void* context, clstXLock** lock) try {
  if (!context || !lock) return CLST_BAD_ARGUMENT;
  *lock = nullptr;
  *lock = locks().add(std::make_shared<ExclusiveLock>());
  return 0;
} catch (const std::bad_alloc&) {
  return CLST_FAILED;
}

int clstXLockGet(clstXLock* number) {
  const auto lock = locks().find(number);
  if (!lock) return CLST_BAD_ARGUMENT;
  std::unique_lock guard(lock->mutex);
  // The lock may have been killed between the lookup and this point.
  if (lock->is_dead) return CLST_BAD_ARGUMENT;
  // The owner gets an error instead of waiting for itself.
  if (lock->owner == thread_id()) return CLST_OWNER;
  // With three waiting, the places are 1, 2 and 3. After a release only place 3 equals the count.
  // It leaves, the count drops to 2, and place 2 is next.
  const int own_place = ++lock->waiters;  // the last one is served first
  lock->changed.wait(guard,
                     [&] { return lock->is_dead || (lock->owner == 0 && own_place == lock->waiters); });
  --lock->waiters;
  if (lock->is_dead) return CLST_BAD_ARGUMENT;
  lock->owner = thread_id();
  return 0;
}

int clstXLockRelease(clstXLock* number, int force) {
  const auto lock = locks().find(number);
  if (!lock) return CLST_BAD_ARGUMENT;
  const std::lock_guard guard(lock->mutex);
  if (lock->is_dead) return CLST_BAD_ARGUMENT;
  if (!force && lock->owner != thread_id()) return CLST_NOT_OWNER;
  lock->is_dead = force != 0;
  lock->owner = 0;
  // Wakes all, because only the newest waiter may go on and notify_one could pick another, which
  // would sleep again.
  lock->changed.notify_all();
  return 0;
}

int clstXLockDestroy(clstXLock* number) {
  clstXLockRelease(number, 1);  // nobody must wait for it any more
  return locks().remove(number) ? 0 : CLST_BAD_ARGUMENT;
}

int clsucvbroadcast(void*, clsucv* condition) {
  condition->waker = uint32_t(thread_id());
  const int result = ::pthread_cond_broadcast(&condition->condition);
  if (result == 0) ::sched_yield();
  return result;
}

int clsucvtimewait(void* context, clsucv* condition, pthread_mutex_t* mutex, uint32_t limit) {
  const timespec end = monotonic_after(limit);
  if (const int result = ::pthread_cond_clockwait(&condition->condition, mutex, CLOCK_MONOTONIC, &end)) {
    return result == ETIMEDOUT ? -1 : result;
  }
  // A thread that finds itself recorded as the waker passes the wake-up on to the others.
  if (condition->waker == uint32_t(thread_id())) {
    clsucvbroadcast(context, condition);
  } else {
    condition->waker = 0;
  }
  return 0;
}

int clsucvwait(void* context, clsucv* condition, pthread_mutex_t* mutex) {
  const int result = clsucvtimewait(context, condition, mutex, 2);
  // Running out of time counts as being woken, so callers must test their condition again.
  return result == -1 ? 0 : result;
}

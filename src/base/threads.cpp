#include <atomic>
#include <cerrno>
#include <future>
#include <memory>
#include <new>
#include <string>

#include "base/assertion.h"
#include "osd/state_per_thread.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "platform/thread_id.h"
#include "qvx/cls_thr.h"
#include "qvx/clsg.h"

using namespace qvx;

namespace {

constexpr int kSlot = 7;

/// What the slot table holds. The storage is used again by the next context, which has another number.
struct ThreadContext {
  uint64_t number = 0;
  std::atomic<uint32_t> last_key{0};
};

constinit ThreadContext process_context;
constinit thread_local ThreadContext thread_context;

/// The calling thread's key, in the context with that number.
struct Key {
  uint64_t context = 0;
  uint32_t value = 0;
};
constinit thread_local Key own_key;

/// The report of a caller's mistake, which ends the process also in builds without assertions.
void insist(bool holds, const char* expression) {
  if (!holds) assertion_failed(expression, "clsthrx", __LINE__);
}

ThreadContext& context() {
  auto* const found = static_cast<ThreadContext*>(clsgGet(kSlot));
  insist(found, "((void *)0) != ctx");
  return *found;
}

int as_flag(int result) { return result != 0; }

struct Start {
  cls_thrfunction function;
  void* argument;
  std::promise<uint32_t> thread;
};

void* run(void* argument) {
  const std::unique_ptr<Start> start(static_cast<Start*>(argument));
  start->thread.set_value(uint32_t(thread_id()));
  return start->function(start->argument);
}

}  // namespace

void* cls_thrInitctx() {
  clsgLock(kSlot);
  void* found = clsgGet(kSlot);
  if (!found) {
    ThreadContext& made = state_is_per_thread() ? thread_context : process_context;
    static std::atomic<uint64_t> last_number = 0;
    made.number = ++last_number;
    made.last_key = 0;
    found = &made;
    insist(clsgSet(kSlot, found), "((void *)0) != sltsctx_xarp");
  }
  clsgUnlock(kSlot);
  return found;
}

void* cls_thrGetctx() { return &context(); }

int cls_thrSpawn(cls_thrfunction function, void* argument, cls_thrid* id, cls_thrhandle* handle) {
  return ext_cls_thrSpawn(function, argument, id, handle, 0);
}

int ext_cls_thrSpawn(cls_thrfunction function, void* argument, cls_thrid* id, cls_thrhandle* handle,
                     uint32_t) try {
  context();
  std::unique_ptr<Start> start(new Start{function, argument, {}});
  std::future<uint32_t> started = start->thread.get_future();
  pthread_t thread;
  if (const int result = ::pthread_create(&thread, nullptr, run, start.get())) return result;
  start.release();  // the thread's own now
  const uint32_t number = started.get();
  if (id) id->thread = number;
  if (handle) {
    *handle = {thread, 1};
  } else {
    ::pthread_detach(thread);
  }
  return 0;
} catch (const std::bad_alloc&) {
  return ENOMEM;
}

int cls_thrJoin(cls_thrhandle* handle) {
  insist(handle, "((void *)0) != tHnd");
  context();
  if (!handle->is_open) return 1;
  handle->is_open = 0;
  return as_flag(::pthread_join(handle->thread, nullptr));
}

int cls_thrHndclose(cls_thrhandle* handle) {
  insist(handle, "((void *)0) != tHnd");
  context();
  if (!handle->is_open) return 0;
  handle->is_open = 0;
  return as_flag(::pthread_detach(handle->thread));
}

int cls_thrHnddestroy(cls_thrhandle* handle) { return cls_thrHndclose(handle); }

int cls_thrSame(const cls_thrhandle* a, const cls_thrhandle* b) {
  return ::pthread_equal(a->thread, b->thread) != 0;
}

int32_t cls_thrInitid(cls_thrid* id) {
  context();
  *id = {};
  return 0;
}

int32_t cls_thrDestroyid(cls_thrid* id) { return cls_thrInitid(id); }

void cls_thrNullId(cls_thrid* id) { id->thread = 0; }

cls_thrid* cls_thrGetid(cls_thrid* id) {
  context();
  id->thread = uint32_t(thread_id());
  return id;
}

int cls_thrIdcmp(const cls_thrid* a, const cls_thrid* b) { return a->thread == b->thread; }

uint32_t cls_thrIdcpy(cls_thrid* to, const cls_thrid* from) {
  insist(to, "((void *)0) != dest_tid");
  insist(from, "((void *)0) != src_tid");
  return to->thread = from->thread;
}

int cls_thrThreadIsCurrent(const cls_thrid* id) { return id->thread == uint32_t(thread_id()); }

int cls_thrFormatId(const cls_thrid* id, char* buffer, size_t size) {
  context();
  return put(buffer, size, std::to_string(id->thread)) ? 0 : 1;
}

int cls_thrFormatCurrent(char* buffer, size_t size) {
  cls_thrid id;
  return cls_thrFormatId(cls_thrGetid(&id), buffer, size);
}

int cls_thrMxinit(pthread_mutex_t* mutex) {
  context();
  return as_flag(::pthread_mutex_init(mutex, nullptr));
}

int cls_thrMxd(pthread_mutex_t* mutex) {
  context();
  return as_flag(::pthread_mutex_destroy(mutex));
}

int cls_thrMxlock(pthread_mutex_t* mutex) {
  context();
  return ::pthread_mutex_lock(mutex);
}

int cls_thrMxunlock(pthread_mutex_t* mutex) {
  context();
  return ::pthread_mutex_unlock(mutex);
}

int cls_thrMxtrylock(pthread_mutex_t* mutex) {
  context();
  return as_flag(::pthread_mutex_trylock(mutex));
}

int cls_thrIMxlock(pthread_mutex_t* mutex, void*, void*, void*) { return ::pthread_mutex_lock(mutex); }
int cls_thrIMxunlock(pthread_mutex_t* mutex, void*, void*, void*) { return ::pthread_mutex_unlock(mutex); }
int cls_thrInitproc(void*, void*, void*, void*) { return 0; }

int cls_thrCvtinit(pthread_cond_t* condition) {
  insist(condition, "((void *)0) != condv");
  context();
  return as_flag(::pthread_cond_init(condition, nullptr));
}

int cls_thrCvtdestroy(pthread_cond_t* condition) {
  insist(condition, "((void *)0) != condv");
  context();
  return as_flag(::pthread_cond_destroy(condition));
}

int cls_thrCvtsignal(pthread_cond_t* condition) {
  insist(condition, "((void *)0) != condv");
  context();
  return as_flag(::pthread_cond_signal(condition));
}

int cls_thrCvtbroadcast(pthread_cond_t* condition) {
  insist(condition, "((void *)0) != condv");
  context();
  return as_flag(::pthread_cond_broadcast(condition));
}

int cls_thrCvtwait(pthread_cond_t* condition, pthread_mutex_t* mutex) {
  insist(condition, "((void *)0) != condv");
  insist(mutex, "((void *)0) != condmx");
  context();
  return as_flag(::pthread_cond_wait(condition, mutex));
}

int cls_thrCvttimewait(pthread_cond_t* condition, pthread_mutex_t* mutex, uint32_t limit) {
  insist(condition, "((void *)0) != condv");
  insist(mutex, "((void *)0) != condmx");
  context();
  const timespec end = monotonic_after(limit);
  const int result = ::pthread_cond_clockwait(condition, mutex, CLOCK_MONOTONIC, &end);
  return result == ETIMEDOUT ? 2 : as_flag(result);
}

uint32_t cls_thrSetKey() {
  ThreadContext& current = context();
  own_key = {current.number, ++current.last_key};
  return own_key.value;
}

uint32_t cls_thrGetKey() { return own_key.context == context().number ? own_key.value : 0; }

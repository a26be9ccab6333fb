#include "base/exception_context.h"

#include <pthread.h>
#include <unistd.h>

#include <list>
#include <mutex>
#include <utility>

#include "base/exception_layer.h"
#include "base/exception_report.h"
#include "platform/environment.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/text.h"
#include "platform/thread_id.h"
#include "qvx/clsg.h"
#include "qvx/clsu_debug.h"

namespace qvx {
namespace {

constexpr int kSlot = 20;

class SlotLock {
 public:
  SlotLock() { clsgLock(kSlot); }
  SlotLock(const SlotLock&) = delete;
  ~SlotLock() { clsgUnlock(kSlot); }
};

constinit std::mutex facilities;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return facilities; });

uint64_t next_number() {
  static std::atomic<uint64_t> last = 0;
  return ++last;
}

// Every try statement asks for the record, so it stands behind a plain pointer.
constinit thread_local clskThr* this_thread __attribute__((tls_model("initial-exec"))) = nullptr;

void trace_destroyed(const clskCtx& context) {
  clskTrace(context, 1, "Destroying clskThr %p\n", static_cast<void*>(this_thread));
}

void trace_end_of_thread() {
  const StartedLayer layer;
  if (!layer) return;
  const clskCtx& context = clskGetCtx();
  if (context.number == this_thread->context) trace_destroyed(context);
}

void drop_errors(clskThr& thread) {
  ::operator delete(std::exchange(thread.errors, nullptr));
  thread.context = 0;
}

void end_thread(void*) {
  if (thread_id() != ::getpid()) trace_end_of_thread();  // the process's end is not told
  drop_errors(*this_thread);
  delete std::exchange(this_thread, nullptr);
}

// Ends the record with its thread. A thread_local object would take the linker's lock, which is held while a
// plugin's static objects are made or destroyed: these may wait for a thread of ours.
pthread_key_t key;
const bool has_key = ::pthread_key_create(&key, end_thread) == 0;

/// Frames that are open stay: they stand on the thread's stack whatever becomes of the context.
clskThr& make_thread(const clskCtx& context) {
  if (!this_thread) {
    this_thread = new clskThr;
    // A process has 1,024 keys. When there was none for us, the record stays.
    if (has_key) ::pthread_setspecific(key, this_thread);
  }
  clskThr& thread = *this_thread;
  drop_errors(thread);
  const uint32_t capacity = context.error_space;
  thread.errors = clskErr::make(::operator new(clskErr::size_for(capacity)), capacity, &thread.innermost);
  thread.context = context.number;
  thread.user_pointer = nullptr;
  for (clskFrame* frame = thread.innermost; frame; frame = frame->prev) frame->mark = 0;
  clskTrace(context, 1, "created clskThr %p\n", static_cast<void*>(&thread));
  return thread;
}

__attribute__((noinline)) clskThr& renew_thread(const clskCtx& context) noexcept {
  return make_thread(context);
}

}  // namespace

bool StartedLayer::join() {
  if (!find_context()) return false;
  clsgInit();
  {
    const SlotLock lock;
    if (clskCtx* const context = find_context()) {
      ++context->references;
      return true;
    }
  }
  clsgTerm();
  return false;
}

clskCtx::clskCtx(const clscb& record, void* user)
    : number(next_number()),
      callbacks(record),
      user_pointer(user),
      trace_level(to_number<uint32_t>(env("CLSK_TRACELEVEL").value_or("0")).value_or(0)) {
  const clscb& standard = *clskgcbGetDefaultCallbacks();
  if (!callbacks.allocf || !callbacks.freef) {
    callbacks.memctx = standard.memctx;
    callbacks.allocf = standard.allocf;
    callbacks.freef = standard.freef;
  }
}

clskCtx* find_context() { return static_cast<clskCtx*>(clsgGet(kSlot)); }

clskCtx& clskGetCtx() {
  clskCtx* context = find_context();
  if (!context) clskGoPanic("No CLSK context - clskInit not called?", "clskGetCtx", "(:CLSK00016:)");
  return *context;
}

clskThr& thread_in(const clskCtx& context) {
  if (this_thread && this_thread->context == context.number) [[likely]]
    return *this_thread;
  return renew_thread(context);
}

void prepare_thread() {
  const clskCtx& context = clskGetCtx();
  if (!this_thread || this_thread->context != context.number) make_thread(context);
}

void* clskAlloc(size_t size) {
  const clscb& callbacks = clskGetCtx().callbacks;
  void* memory = callbacks.allocf(callbacks.memctx, size);
  clsuassertmsg(memory != nullptr, "%s: failed to allocate %u bytes.", "clskAlloc", unsigned(size));
  return memory;
}

char* clskStrdup(std::string_view text) {
  char* copy = static_cast<char*>(clskAlloc(text.size() + 1));
  put(copy, text.size() + 1, text);
  return copy;
}

const clskFac* clskFacGet(const char* product, const char* facility) noexcept {
  struct Entry {
    std::string product, facility;
    clskFac names;
  };
  const std::lock_guard lock(facilities);     // first: a forked process would find the list half made
  static Immortal<std::list<Entry>> entries;  // error stacks point to them
  for (const Entry& entry : *entries) {
    if (entry.product == product && entry.facility == facility) return &entry.names;
  }
  Entry& entry = entries->emplace_back(Entry{product, facility, {}});
  entry.names = {entry.product.c_str(), entry.facility.c_str()};
  return &entry.names;
}

}  // namespace qvx

using namespace qvx;

static clskCtx* make_context(const clscb& callbacks, void* user_pointer) noexcept {
  return new clskCtx(callbacks, user_pointer);
}

void clskInit(uint32_t, const clscb* callbacks, void* user_pointer) {
  clsgInit();
  {
    const SlotLock lock;
    if (clskCtx* context = find_context()) {
      ++context->references;
    } else {
      clsgSet(kSlot, make_context(callbacks ? *callbacks : *clskgcbGetDefaultCallbacks(), user_pointer));
    }
  }
  current_thread();
}

static bool is_last_reference(const clskCtx& context) {
  const SlotLock lock;
  return context.references == 1;
}

void clskTerm() {
  clskCtx& context = clskGetCtx();
  // The trace writer may use the layer, so it is called while the layer still stands.
  if (is_last_reference(context)) {
    clskTrace(context, 1, "Destroying threaded clsk context %p\n", static_cast<void*>(&context));
    if (this_thread) trace_destroyed(context);
  }
  bool last = false;
  {
    const SlotLock lock;
    last = --context.references == 0;
    if (last) clsgSet(kSlot, nullptr);
  }
  if (last) {
    if (this_thread) drop_errors(*this_thread);
    delete &context;
  }
  clsgTerm();
}

clskThr* clskGetThr() { return &current_thread(); }

void clskFree(void* memory) {
  const clscb& callbacks = clskGetCtx().callbacks;
  callbacks.freef(callbacks.memctx, memory);
}

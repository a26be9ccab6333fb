#include <pthread.h>

#include "platform/fork.h"
#include "platform/immortal.h"
#include "qvx/clsg.h"
#include "qvx/clsk.h"
#include "qvx/zelkha.h"
#include "zelk/calls/bootstrap.h"
#include "zelk/calls/call.h"
#include "zelk/calls/modules.h"
#include "zelk/core/own_thread.h"

// Start and end of the library.

using namespace qvx::zelk;

namespace {

/// Starts and ends take turns.
std::mutex& turn() {
  static qvx::Immortal<std::mutex> mutex;
  return *mutex;
}
uint32_t starts = 0;  // that no end has answered yet

const char* kind_of(uint32_t flags) { return flags & 3 ? "threaded" : "non-threaded"; }

/// What the library itself stands on: the slot table and the exception layer.
class Ground {
 public:
  Ground(const clscb* callbacks, uint32_t flags) {
    clsgInit();
    clscb own = *clskgcbGetDefaultCallbacks();
    if (callbacks && callbacks->tracef) {
      own.tracef = callbacks->tracef;
      own.tracectx = callbacks->tracectx;
    }
    clskInit(flags & ZELK_THREADED, &own, nullptr);
  }
  Ground(const Ground&) = delete;
  ~Ground() {
    clskTerm();
    clsgTerm();
  }
};
qvx::Immortal<std::optional<Ground>> ground;

// A start or an end may take long, so a fork doesn't wait for it: the child finds the library not started.

thread_local bool has_turn = false;  // in a thread that forks

void before_fork() try {
  has_turn = turn().try_lock();
  if (!has_turn) make_modules();
} catch (const std::bad_alloc&) {  // then the child makes them
}

void after_fork() {
  if (has_turn) turn().unlock();
}

void after_fork_in_child() {
  if (has_turn) return turn().unlock();
  qvx::leave_to_parent(turn());
  qvx::leave_to_parent(*ground);
  leave_library_to_parent();
  Context::leave_all_to_parent();
}

const bool learns_of_forks = ::pthread_atfork(before_fork, after_fork, after_fork_in_child) == 0;

void end(Call& call, Library& running) {
  const Site& caller = call.work.caller;
  ZELK_TRACE(call.work, kFieldLibrary, 4, "performing final shutdown from [ %s : %u ]", caller.file,
             caller.line);
  // The layer's threads may still need contexts, and no lock may be held while they end.
  if (const uint64_t layer = running.high_availability.exchange(0))
    zelkhaShutdownF(ZELK_HERE, layer, ZELK_DESTROY_FORCED);
  Context::allow_new(false);
  uint32_t seconds = 0;
  Context::end_all(call.work, *running.first, [&] {
    ZELK_TRACE(call.work, kFieldLibrary, 4, "waiting for all threads to terminate using ZELK, idx %u",
               ++seconds);
  });
  set_library(nullptr);
}

void start(Call& call, const clscb* callbacks, uint32_t flags) {
  const LayerChoice chosen;
  ground->emplace(callbacks, flags);
  try {
    const auto made = std::make_shared<Library>(callbacks, flags);
    call.aim_at(made->diagnostics.library_context());
    ObjectLock::set_reports(made->settings.debug_locks);
    made->bootstrap_component = zelkCheckBootstrapHA(call.work, flags);
    set_modules(all_modules());
    Context::allow_new(true);
    made->first = Context::make(call.work, call.work.caller, made->settings, nullptr,
                                (flags & ZELK_THREADED) | 0x10000000);
    set_library(made);
    if (flags & ZELK_THREADED) {  // without it there is no such layer
      uint64_t layer = 0;
      zelkhaInitializeF(ZELK_HERE, &layer, 0);
      made->high_availability = layer;
    }
    try {
      zelkSetupBootstrapHA(call.work, *made);
    } catch (...) {
      end(call, *made);
      throw;
    }
  } catch (...) {
    Context::allow_new(false);
    chosen.restore();
    ground->reset();
    throw;
  }
  starts = 1;
  ZELK_TRACE(call.work, kFieldLibrary, 4, "successful %s init from [ %s : %u ]", kind_of(flags),
             call.work.caller.file, call.work.caller.line);
}

/// One more user of a library that runs already.
uint32_t join(Call& call, const Library& running, uint32_t flags) {
  const Site& caller = call.work.caller;
  const Site& original = running.first->made_at;
  const bool is_threaded = running.first->context_flags & Context::kThreadSafe;
  if (flags & ZELK_THREADED && !is_threaded) {
    ZELK_TRACE(call.work, kFieldLibrary, 4,
               "incompatible threaded init from [%s : %u], original from [%s : %u]", caller.file, caller.line,
               original.file, original.line);
    return zelkretInitialization;
  }
  if (!(flags & ZELK_THREADED) && is_threaded) {
    ZELK_TRACE(call.work, kFieldLibrary, 2,
               "possible incompatible non-threaded init from [%s : %u], original from [%s : %u]", caller.file,
               caller.line, original.file, original.line);
  }
  ++starts;
  ZELK_TRACE(call.work, kFieldLibrary, 4,
             "skipping %s init for already initialized system from [%s : %u], original from [%s : %u]",
             kind_of(flags), caller.file, caller.line, original.file, original.line);
  return zelkretSuccess;
}

}  // namespace

uint32_t zelkInitializeF(const char* func, const char* file, uint32_t line, const clscb* callbacks,
                         uint32_t flags) {
  if (OwnThread::is_current()) return zelkretSuccess;
  Call call(__func__, func, file, line, flags);
  uint32_t joined = zelkretSuccess;  // what is refused there is answered, never thrown
  const uint32_t failed = call.run(
      [&] {
        const std::lock_guard guard(turn());
        call.aim_at_library();
        ZELK_STARTED(call, "cb %p, flags 0x%x", static_cast<const void*>(callbacks), flags);
        if (const auto running = library()) {
          joined = join(call, *running, flags);
        } else {
          start(call, callbacks, flags);
        }
        return uint32_t(zelkretSuccess);
      },
      [] {});
  return failed ? failed : joined;
}

uint32_t zelkShutdownF(const char* func, const char* file, uint32_t line, uint32_t flags) {
  if (OwnThread::is_current()) return zelkretSuccess;
  Call call(__func__, func, file, line, flags);
  return call.run(
      [&] {
        const std::lock_guard guard(turn());
        call.aim_at_library();
        auto running = zelkFetchGlobal(call.work);
        ZELK_STARTED(call, "flags 0x%x", flags);
        if (--starts > 0) {
          ZELK_TRACE_CODE(call.work, kFieldException, 5, zelkretSuccess,
                          "skipping shutdown, count %u, from [ %s : %u]", starts, file, line);
          return uint32_t(zelkretSuccess);
        }
        end(call, *running);
        running.reset();
        ground->reset();
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "exception during shutdown 0x%x", flags); });
}

#include <condition_variable>

#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/thread.h"
#include "qvx/clsg.h"
#include "qvx/clsk.h"
#include "qvx/zelkha.h"
#include "zelk/calls/bootstrap.h"
#include "zelk/calls/call.h"
#include "zelk/calls/modules.h"
#include "zelk/core/own_thread.h"
#include "zelk/ha/ha_context.h"

// Start and end of the library.

using namespace qvx::zelk;

namespace {

/// Starts and ends take turns. Who ends the library waits for the layer's threads, so their callbacks never
/// wait for him.
class Turns {
 public:
  /// False in a callback while the library ends.
  bool take() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !is_taken_ || (is_ending_ && Callback::current()); });
    return !std::exchange(is_taken_, true);
  }
  bool try_take() {
    const std::lock_guard lock(mutex_);
    return !std::exchange(is_taken_, true);
  }
  void begin_end() {
    const std::lock_guard lock(mutex_);
    is_ending_ = true;
    changed_.notify_all();
  }
  void give_back() {
    const std::lock_guard lock(mutex_);
    is_taken_ = is_ending_ = false;
    changed_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool is_taken_ = false, is_ending_ = false;
};

Turns& turns() {
  static qvx::Immortal<Turns> turns;
  return *turns;
}

/// The turn of a start or an end.
class Turn {
 public:
  Turn() : is_ours_(turns().take()) {}
  Turn(const Turn&) = delete;
  ~Turn() {
    if (is_ours_) turns().give_back();
  }
  explicit operator bool() const { return is_ours_; }

 private:
  const bool is_ours_;
};

uint32_t starts = 0;  // that no end has answered yet; may be 0 until the callback of the last end is over
uint64_t last_end_in_callback = 0;  // counted: only its thread may end the library

/// For texts, where a second flag means the same.
const char* kind_of(uint32_t flags) {
  constexpr uint32_t kAlsoThreaded = 0x2;
  return flags & (ZELK_THREADED | kAlsoThreaded) ? "threaded" : "non-threaded";
}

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
    if (callbacks && callbacks->logf) {
      own.logf = callbacks->logf;
      own.logctx = callbacks->logctx;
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
  has_turn = turns().try_take();
  if (!has_turn) make_modules();
} catch (const std::bad_alloc&) {  // then the child makes them
}

void after_fork() {
  if (has_turn) turns().give_back();
}

void after_fork_in_child() {
  Callback::leave_to_parent();
  qvx::leave_to_parent(turns());  // others may wait there
  if (has_turn) return leave_searches_to_parent();
  qvx::leave_to_parent(*ground);
  leave_library_to_parent();
  Context::leave_all_to_parent();
}

constinit qvx::ForkHandler at_fork{before_fork, after_fork, after_fork_in_child};
const bool learns_of_forks = qvx::add_fork_handler(at_fork, qvx::ForkOrder::objects);

void end(Call& call, Library& running) {
  turns().begin_end();
  const Site& caller = call.work.caller;
  ZELK_TRACE(call.work, kFieldLibrary, 4, "performing final shutdown from [ %s : %u ]", caller.file,
             caller.line);
  // The layer's threads may still need contexts, and no lock may be held while they end.
  if (const uint64_t layer = running.high_availability.exchange(0))
    zelkhaShutdownF(ZELK_HERE, layer, ZELK_DESTROY_FORCED);
  Context::allow_new(false);
  uint32_t seconds = 0;
  Context::end_all(call.work, *running.first, [&] {
    ZELK_WRITE(trace, call.work, kFieldLibrary, 4, call.site(__LINE__),
               "waiting for all threads to terminate using ZELK, idx %u", ++seconds);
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
                                (flags & ZELK_THREADED) | Context::kWithoutWaits);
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

/// A layer that has lost its daemon stays as it is for those who use it. Others get a new one.
void replace_failed_layer(Call& call, Library& running) {
  const Use use = ObjectTable::find(running.high_availability);
  auto* const layer = static_cast<ha::HaContext*>(use.get());
  if (!layer || !layer->has_failed()) return;
  const auto next =
      std::make_shared<ha::HaContext>(running.first, call.work.caller, layer->configuration_for_next(), 0);
  next->enter(call.work);
  running.high_availability = next->id;
}

/// One more user of a library that runs already.
uint32_t join(Call& call, Library& running, uint32_t flags) {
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
  replace_failed_layer(call, running);
  ++starts;
  ZELK_TRACE(call.work, kFieldLibrary, 4,
             "skipping %s init for already initialized system from [%s : %u], original from [%s : %u]",
             kind_of(flags), caller.file, caller.line, original.file, original.line);
  return zelkretSuccess;
}

void finish(Call& call, std::shared_ptr<Library> running) {
  end(call, *running);
  running.reset();
  ground->reset();
}

/// A callback can't wait until its own thread has ended, so another thread ends the library after it. Until
/// then the library goes on, and whoever starts it again keeps it.
void finish_after_callback(const Site& caller) {
  const uint64_t number = last_end_in_callback + 1;
  qvx::start_thread([caller, number, is_over = Callback::current()->end()] {
    is_over->wait(false);
    Call call("zelkShutdownF", caller.func, caller.file, caller.line, 0);
    call.run(
        [&] {
          const Turn turn;
          call.aim_at_library();
          const bool is_unused = starts == 0 && number == last_end_in_callback;
          if (auto running = library(); running && is_unused) finish(call, std::move(running));
          return uint32_t(zelkretSuccess);
        },
        [&] { ZELK_FAILED(call, "exception during shutdown"); });
  }).detach();
  last_end_in_callback = number;
  starts = 0;
}

}  // namespace

uint32_t zelkInitializeF(const char* func, const char* file, uint32_t line, const clscb* callbacks,
                         uint32_t flags) {
  if (OwnThread::is_at_work()) return zelkretSuccess;
  Call call(__func__, func, file, line, flags);
  uint32_t joined = zelkretSuccess;  // what is refused there is answered, never thrown
  const uint32_t failed = call.run(
      [&] {
        const Turn turn;
        if (!turn) return uint32_t(zelkretSuccess);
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
  if (OwnThread::is_at_work()) return zelkretSuccess;
  Call call(__func__, func, file, line, 0);  // without `flags`: who ends has no try statement any more
  return call.run(
      [&] {
        const Turn turn;
        if (!turn) return uint32_t(zelkretSuccess);
        call.aim_at_library();
        auto running = zelkFetchGlobal(call.work);
        ZELK_STARTED(call, "flags 0x%x", flags);
        if (starts == 0) refuse(call.work, zelkretInitialization, "nobody uses ZELK any more");
        if (starts > 1) {
          --starts;
          ZELK_WRITE(trace_code, call.work, kFieldException, 5, call.site(__LINE__), zelkretSuccess,
                     "skipping shutdown, count %u, from [ %s : %u ]", starts, file, line);
        } else if (Callback::current()) {
          finish_after_callback(call.work.caller);
        } else {
          finish(call, std::move(running));
        }
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "exception during shutdown 0x%x", flags); });
}

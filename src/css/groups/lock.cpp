/*
 * Gives threads named locks, shared or exclusive, that the daemon grants. Taking one joins a
 * registration of that name, with pauses and new attempts while the daemon isn't ready or its
 * queue is full, enters it in the context's list and waits for the event that grants it. A thread
 * that takes a shared lock again just counts up, and unlocking counts down before the last hold
 * goes back to the daemon. A try follows the same path but gives up where a plain request would
 * queue.
 */
#include <cstring>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/daemon/language.h"
#include "css/daemon/time_limit.h"
#include "qvx/clssls.h"

using namespace qvx;
using namespace qvx::css;

namespace {

constexpr size_t kNameSize = 256;  // with its zero byte

class Lock final : public Registration {
 public:
  Lock(std::shared_ptr<Context> context, const char* name, bool is_shared)
      : Registration(std::move(context), Kind::lock, name), is_shared(is_shared) {}

  /// Whether the connection is lost, and the lock with it.
  bool is_lost() const {
    // Looks without waiting. Just CLSSRET_COMM means lost; no event at all or another failure
    // leaves the lock standing.
    return code_of([&] { connection().receive(kLockEvent, deadline_after(0)); }) == CLSSRET_COMM;
  }

  const bool is_shared;
  // After three successful shared requests by one thread this is 2, and the third unlock gives the
  // lock back.
  uint32_t further_holds = 0;  ///< beside the first one; only its thread changes that

  void end() noexcept override {
    CSS_TRACE(2, "clsssterm: terminating lock (%p) %s", static_cast<void*>(this), name.c_str());
    leave();
  }
};

const char* check_name(const char* name) {
  if (!name) CSS_FAIL(CLSSRET_BADARG, "clsslsNativeLock: no lock name specified\n");
  const size_t length = std::strlen(name);
  // The constant counts the zero byte, so 255 characters pass and 256 are refused.
  if (length < kNameSize) return name;
  CSS_FAIL(CLSSRET_NAMELEN, "clsslsNativeLock: lock name too long, %d, max %d\n", int(length),
           int(kNameSize));
}

void check_connected(const Context& context) {
  if (!context.global->is_connected()) throw Failure(CLSSRET_11);
}

std::shared_ptr<Lock> make_lock(const std::shared_ptr<Context>& context, const char* name,
                                bool is_shared) try {
  return std::make_shared<Lock>(context, name, is_shared);
} catch (const Failure& failure) {
  CSS_FAIL(failure.code, "clsslsNativeLock: failed at CommonClientInit with %d\n", int(failure.code));
}

// Answers the daemon's status, where 0 means joined and anything else goes to pause_after().
int32_t join(Lock& lock, uint32_t mode) try {
  return lock.join(mode).status();
} catch (const Failure& failure) {
  CSS_FAIL(failure.code, "clsslsNativeLock: Failure in Join. Status=%d.\n", 0);
}

/// How long to wait before the next attempt. Throws Failure when there shall be none.
uint32_t pause_after(int32_t status, const char* name, bool is_try) {
  // Two states are worth another attempt: a daemon that isn't active yet, and a full queue when
  // the caller is willing to wait. The other cases leave by an exception, so none falls through
  // into the next.
  switch (status) {
    case kNotActiveYet:
      CSS_TRACE(0, "clsslsNativeLock: CSS daemon has not entered ACTIVE state.Retrying.\n");
      // A try waits here as well, because the daemon hasn't said anything about the lock yet.
      return 1000;
    case kShuttingDown:
      CSS_FAIL(CLSSRET_SHUTDOWN, "clsslsNativeLock: CSS shutting down. Lock refused.\n");
    case kFull:
      if (!is_try) {
        CSS_TRACE(3, "clsslsNativeLock: lock(%s) queue full. Retrying.\n", name);
        return 250;
      }
      CSS_TRACE(3, "clsslsNativeLock: lock(%s) queue full. Trylock fails.\n", name);
      throw Failure(CLSSRET_FAILURE);
    case kInternalError:
      CSS_FAIL(CLSSRET_BUSY, "clsslsNativeLock: Internal server comm error/delay.\n");
    case kInUse:
      CSS_TRACE(2, "clsslsNativeLock: trylock(%s) could not be granted\n", name);
      throw Failure(CLSSRET_FAILURE);
    default:
      CSS_FAIL(CLSSRET_FAILURE, "clsslsNativeLock: Unknown server response %d\n", status);
  }
}

/// The next event of the lock.
uint32_t next_event(const Lock& lock) {
  for (;;) {
    try {
      if (const auto event = lock.connection().receive(kLockEvent, TimeLimit::current()))
        return event->u32(56);
    } catch (const Failure& failure) {
      if (failure.code == CLSSRET_FAILURE) continue;  // something came that is no message
      // Whatever else went wrong while receiving is reported as a lost connection, with the true
      // code in the trace.
      CSS_FAIL(CLSSRET_COMM, "clsslsNativeLock: got rcvrc %d, returning ECOMM\n", int(failure.code));
    }
    // Reached when no event came within the limit or none was usable as one; if the check lets the
    // thread pass, it listens again.
    TimeLimit::check();
  }
}

void wait_for_grant(const Lock& lock, bool is_try) {
  enum : uint32_t { kGranted = 1, kNotYet = 2 };
  CSS_TRACE(3, "clsslsNativeLock: Am member, waiting for grant\n");
  for (;;) {
    const uint32_t event = next_event(lock);
    if (event == kGranted) break;
    if (event != kNotYet)
      CSS_FAIL(CLSSRET_COMM, "clsslsNativeLock: received bad lock event(%d)\n", int(event));
    // A try that could not be granted is turned down at the join already, so an event that says
    // "not yet" is a failure for it. A plain request goes on waiting.
    if (is_try) {
      CSS_FAIL(CLSSRET_FAILURE, "clsslsNativeLock: trylock error on %s. Granted but not\n",
               lock.name.c_str());
    }
  }
  CSS_TRACE(3, "clsslsNativeLock: granted lock %s.\n", lock.name.c_str());
}

std::shared_ptr<Lock> find_own_lock(Context& context, const char* name) {
  // The search asks for Kind::lock, the kind that Lock registers with, which is what the unchecked
  // cast relies on. A null result stays null.
  return std::static_pointer_cast<Lock>(context.find_own(Registration::Kind::lock, name));
}

/// Counts one more hold for a thread that shares the lock already: in the daemon's queue it would wait behind
/// those who wait for itself.
bool hold_again(Context& context, const char* name) {
  const auto lock = find_own_lock(context, name);
  // A lock held exclusively isn't counted up, and a lost one must not be, since the daemon no
  // longer grants it. In both cases the caller goes on to join anew.
  if (!lock || !lock->is_shared || lock->is_lost()) return false;
  ++lock->further_holds;
  CSS_TRACE(3, "clsslsNativeLock: granted lock %s.\n", name);
  return true;
}

/// A lock is a registration in a group of its name; the daemon grants it with an event. Whatever fails here,
/// the registration's end gives it back.
uint32_t clsslsNativeLock(clsssctx* handle, const char* given_name, uint32_t mode) {
  return code_of([&] {
    const auto context = look_up<Context>(handle);
    const char* const name = check_name(given_name);
    CSS_TRACE(3, "clsslsNativeLock: 0x%x %s, flags(0x%x)\n", unsigned(uintptr_t(handle)), name, mode);
    // With the try bit removed, exactly one of the two modes must remain; other bits or none are
    // refused.
    const uint32_t wanted = mode & ~Registration::kTry;
    if (wanted != Registration::kShared && wanted != Registration::kExclusive) throw Failure(CLSSRET_BADARG);
    check_connected(*context);
    const bool is_try = mode & Registration::kTry, is_shared = wanted == Registration::kShared;
    if (is_shared && hold_again(*context, name)) return;

    const auto lock = make_lock(context, name, is_shared);
    // Each new attempt follows a pause and a reconnect. The loop has no count of its own: it ends
    // with status 0 or with the Failure from pause_after() or join().
    while (const int32_t status = join(*lock, mode)) {
      surroundings.sleep(pause_after(status, name, is_try));
      lock->reconnect();
    }
    // Listed before the wait, so the context knows of the lock while this thread may block. From
    // here on a failure has to take it out of the list again.
    context->add<Registration>(context->registrations, lock);
    try {
      wait_for_grant(*lock, is_try);
      // The context may have ended while the grant was under way, so a granted lock alone is not
      // enough.
      if (context->has_ended()) throw Failure(CLSSRET_COMM);  // the lock goes back with it
    } catch (...) {
      context->remove<Registration>(context->registrations, *lock);
      throw;
    }
  });
}

}  // namespace

uint32_t clsslsshrlock(void*, clsssctx* context, const char* name) {
  return clsslsNativeLock(context, name, Registration::kShared);
}

uint32_t clsslsmutexlock(void*, clsssctx* context, const char* name) {
  return clsslsNativeLock(context, name, Registration::kExclusive);
}

uint32_t clsslstrylock(void*, clsssctx* context, const char* name, uint32_t mode) {
  const Patience patience(true);
  return clsslsNativeLock(context, name, mode | Registration::kTry);
}

uint32_t clsslsunlock(void*, clsssctx* context, const char* name) {
  return on<Context>(context, [&](Context& found) -> uint32_t {
    if (!name) throw Failure(CLSSRET_BADARG);
    CSS_TRACE(3, "clsslsunlock: lockname(%s)\n", name);
    check_connected(found);
    const auto lock = find_own_lock(found, name);
    if (!lock) return CLSSRET_9;
    if (lock->further_holds > 0) {
      // The count goes down even if the connection is lost; the caller learns of the loss by
      // CLSSRET_COMM, and the lock stays listed for the remaining holds.
      --lock->further_holds;
      return lock->is_lost() ? CLSSRET_COMM : CLSSRET_SUCCESS;
    }
    // The lock leaves the daemon only if this call took it out of the list. If something else
    // removed it first, the answer is CLSSRET_9, and it isn't left twice from here.
    return found.remove<Registration>(found.registrations, *lock) ? lock->leave() : uint32_t(CLSSRET_9);
  });
}

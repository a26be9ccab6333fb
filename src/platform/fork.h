#pragma once

#include <pthread.h>
#include <time.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>

// A forked process has only the thread that forked, but all locks as its parent's threads held them. Handlers
// of forks are registered when the library is loaded: later that waits for forks of other threads, and their
// children would find it half done.

namespace qvx {

/// What is done at each fork. One of static life.
struct ForkHandler {
  void (*before)();
  void (*in_parent)();
  void (*in_child)();
  ForkHandler* next = nullptr;
};

/// Locks are taken in this order.
enum class ForkOrder {
  calls,    ///< nobody may hold another one and wait for these
  objects,  ///< those that are held while work is done on something
  rooms,    ///< with one of these held, threads take others
  locks,
};

/// Called when the library is loaded. Says no when there was no memory for it.
bool add_fork_handler(ForkHandler& handler, ForkOrder order = ForkOrder::locks);

/// Has every fork hold a lock of static life, so that the child finds it free and what it guards whole. Only
/// for one that is held for moments: with it held, nobody waits for anything or takes another lock that isn't
/// later in the order.
///
///   const bool is_held_over_forks = hold_over_forks([]() -> auto& { return mutex; });
template <class Lock>
bool hold_over_forks(Lock, ForkOrder order = ForkOrder::locks) {
  constexpr auto unlock = [] { Lock()().unlock(); };
  static constinit ForkHandler handler{[] { Lock()().lock(); }, unlock, unlock};
  return add_fork_handler(handler, order);
}

/// Code with locks of its own that we can't reach: functions of the caller, libdbus and libcrypto. Forks wait
/// for it in this order: what may take long first, as nobody can enter code that a fork waits for.
enum class ForeignCode { caller, dbus, crypto };

/// Has forks wait until this thread has left such code, but not for long: 0.2 seconds for functions of the
/// caller, a second for each library. Made during a fork, it waits for that, and before a function of the
/// caller for 0.2 seconds at most.
class NoFork {
 public:
  explicit NoFork(ForeignCode code);
  NoFork(const NoFork&) = delete;
  ~NoFork();

 private:
  const ForeignCode code_;
};

/// When a fork that waits for other threads gives up, by the clock that POSIX takes.
timespec end_of_patience(std::chrono::milliseconds patience = std::chrono::seconds(1));

/// For a forked process: begins anew with a variable whose value is its parent's to destroy. The old bytes
/// are kept, or what they lead to would count as leaked.
template <class T>
void leave_to_parent(T& variable) {
  static std::byte parents[sizeof(T)];
  std::memcpy(parents, static_cast<const void*>(&variable), sizeof parents);
  new (&variable) T();
}

/// How many forks lie between this process and the one that loaded the library. What was noted with another
/// number belongs to a parent, and so do the threads of that time.
uint32_t fork_depth();

/// Notices forks: a child has copies of all files that were open at that moment.
class ForkWatch {
 public:
  ForkWatch();

  /// Whether another thread has forked since, or is about to.
  bool saw_fork() const;

 private:
  const uint32_t ended_;
};

}  // namespace qvx

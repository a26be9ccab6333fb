#pragma once

#include <pthread.h>
#include <time.h>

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

/// std::atexit(), but forks wait for it: a process that is forked in the middle of it would find the C
/// library's list of exit functions locked, and wait in exit() for ever.
void call_at_exit(void (*function)());

/// Libraries with locks of their own that we can't reach, in the order in which forks wait for them: those
/// that may take long first, as nobody can begin work in a library that a fork waits for.
enum class ForeignLibrary { dbus, crypto };

/// Has forks wait until this work inside of a library is over, but no longer than a second for each library.
class NoFork {
 public:
  explicit NoFork(ForeignLibrary library);
  NoFork(const NoFork&) = delete;
  ~NoFork();

 private:
  const ForeignLibrary library_;
};

/// When a fork that waits for other threads gives up: a second from now, of the clock that POSIX takes.
timespec end_of_patience();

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

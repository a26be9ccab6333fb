#pragma once

#include <signal.h>

#include <cerrno>
#include <new>
#include <thread>
#include <utility>

#include "platform/fork.h"

namespace qvx {

/// A thread that is started meanwhile gets none of the process's signals, which the program may want to take
/// elsewhere. What tells of a fault of the thread itself still comes: blocked, it would pass by the program's
/// crash handler.
class NoSignals {
 public:
  NoSignals() {
    sigset_t most;
    ::sigfillset(&most);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL}) ::sigdelset(&most, fault);
    ::pthread_sigmask(SIG_SETMASK, &most, &before_);
  }
  NoSignals(const NoSignals&) = delete;
  ~NoSignals() { ::pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

/// Lets a write of this thread only fail: with some failures the kernel also sends a signal, which ends a
/// program that doesn't expect it.
class NoSignalOfFailure {
 public:
  explicit NoSignalOfFailure(int signal) {
    ::sigemptyset(&signal_);
    ::sigaddset(&signal_, signal);
    ::pthread_sigmask(SIG_BLOCK, &signal_, &before_);
    sigset_t pending;
    ::sigpending(&pending);
    is_anothers_ = ::sigismember(&pending, signal);
  }
  NoSignalOfFailure(const NoSignalOfFailure&) = delete;
  ~NoSignalOfFailure() {
    const int error = errno;  // no signal waits as a rule, which is an error as well
    const timespec no_time{};
    int cancel_state;
    ::pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancel_state);  // no destructor may be cut short
    if (!is_anothers_) ::sigtimedwait(&signal_, nullptr, &no_time);
    ::pthread_setcancelstate(cancel_state, nullptr);
    ::pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    errno = error;
  }

 private:
  sigset_t signal_, before_;
  bool is_anothers_;
};

/// How the library starts each of its own threads.
template <class Body>
std::thread start_thread(Body&& body) {
  const NoSignals no_signals;
  return std::thread(std::forward<Body>(body));
}

/// A thread of the library's own, for as long as its owner needs it. A forked process doesn't have its
/// parent's: there it counts as one that has ended, and another may take its place.
class OwnedThread {
 public:
  OwnedThread() = default;
  OwnedThread(const OwnedThread&) = delete;

  /// Throws std::system_error.
  template <class Body>
  void start(Body&& body) {
    leave_parents();
    thread_ = start_thread(std::forward<Body>(body));
  }

  bool is_running() const { return thread_.joinable() && process_ == fork_depth(); }
  bool is_parents() const { return process_ != fork_depth() && thread_.joinable(); }
  bool is_current() const { return thread_.get_id() == std::this_thread::get_id(); }

  void join() {
    leave_parents();
    if (thread_.joinable()) thread_.join();
  }
  void detach() {
    leave_parents();
    if (thread_.joinable()) thread_.detach();
  }
  ~OwnedThread() { join(); }

 private:
  void leave_parents() {
    if (process_ == fork_depth()) return;
    process_ = fork_depth();
    new (&thread_) std::thread;
  }

  std::thread thread_;
  uint32_t process_ = fork_depth();
};

}  // namespace qvx

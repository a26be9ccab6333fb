#pragma once

#include <signal.h>

#include <thread>
#include <utility>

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

/// How the library starts each of its own threads.
template <class Body>
std::thread start_thread(Body&& body) {
  const NoSignals no_signals;
  return std::thread(std::forward<Body>(body));
}

}  // namespace qvx

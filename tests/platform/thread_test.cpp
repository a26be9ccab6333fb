/*
 * Compares the signal mask of a started thread with its caller's.
 */
#include "platform/thread.h"

#include <gtest/gtest.h>

namespace qvx {
namespace {

TEST(Threads, OfTheLibraryGetNoSignalsButThoseOfTheirOwnFaults) {
  sigset_t blocked, callers;
  // Blocking a null set changes nothing and only reads the mask. The join makes `blocked` ready to
  // be looked at.
  start_thread([&] { ::pthread_sigmask(SIG_BLOCK, nullptr, &blocked); }).join();
  ::pthread_sigmask(SIG_BLOCK, nullptr, &callers);

  for (const int signal : {SIGTERM, SIGINT, SIGCHLD, SIGPIPE, SIGUSR1}) {
    EXPECT_TRUE(::sigismember(&blocked, signal)) << signal;
    EXPECT_FALSE(::sigismember(&callers, signal)) << signal;
  }
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL})
    EXPECT_FALSE(::sigismember(&blocked, fault)) << fault;
}

}  // namespace
}  // namespace qvx

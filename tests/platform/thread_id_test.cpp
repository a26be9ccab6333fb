/*
 * Compares the thread and process numbers with those of the kernel, in two threads and a forked
 * child.
 */
#include "platform/thread_id.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

namespace qvx {
namespace {

bool are_right() { return thread_id() == ::gettid() && process_id() == ::getpid(); }

TEST(ThreadId, IsRightInEachThreadAndAfterAFork) {
  EXPECT_TRUE(are_right());
  std::jthread([] {
    EXPECT_TRUE(are_right());
    // Both numbers were asked for just before, so any remembered ones would be wrong in the child.
    const pid_t child = ::fork();
    if (child == 0) ::_exit(are_right() ? 0 : 1);
    int status = -1;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
  }).join();
}

}  // namespace
}  // namespace qvx

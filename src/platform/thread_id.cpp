#include "platform/thread_id.h"

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>

namespace qvx {
namespace {

thread_local pid_t thread = 0;
std::atomic<pid_t> process = 0;

/// The library's other handlers don't ask for these numbers: they may run before.
const bool learns_of_forks = ::pthread_atfork(nullptr, nullptr, [] { thread = process = 0; }) == 0;

}  // namespace

pid_t thread_id() {
  if (thread == 0 || !learns_of_forks) thread = ::gettid();
  return thread;
}

pid_t process_id() {
  if (process == 0 || !learns_of_forks) process = ::getpid();
  return process;
}

size_t count_threads() {
  struct stat folder;  // has a link for each, and two more
  return ::stat("/proc/self/task", &folder) == 0 ? folder.st_nlink - 2 : 1000;
}

uint64_t lasting_thread_id() {
  static std::atomic<uint64_t> threads = 0;
  thread_local const uint64_t own = ++threads;
  return own;
}

}  // namespace qvx

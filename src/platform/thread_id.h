#pragma once

#include <sys/types.h>
#include <unistd.h>

namespace qvx {

/// The kernel's number of the calling thread. Asked anew after a fork, else kept.
inline pid_t thread_id() {
  static thread_local struct { pid_t process = 0, thread = 0; } known;
  if (const pid_t process = ::getpid(); known.process != process) known = {process, ::gettid()};
  return known.thread;
}

}  // namespace qvx

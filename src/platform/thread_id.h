#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>

namespace qvx {

// The kernel's numbers of the calling thread and of its process. They are kept until the process forks, since
// asking the kernel costs more than most of what they are needed for.

pid_t thread_id();
pid_t process_id();

/// Tells the calling thread from all others that the process ever had. The kernel uses its numbers again.
uint64_t lasting_thread_id();

/// How many threads the process has; 1000 where /proc isn't there to tell it.
size_t count_threads();

}  // namespace qvx

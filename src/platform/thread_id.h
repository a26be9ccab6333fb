#pragma once

#include <sys/types.h>

namespace qvx {

// The kernel's numbers of the calling thread and of its process. They are kept until the process forks, since
// asking the kernel costs more than most of what they are needed for.

pid_t thread_id();
pid_t process_id();

}  // namespace qvx

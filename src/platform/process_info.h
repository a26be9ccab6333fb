#pragma once

#include <sys/types.h>

#include <cstdint>

namespace qvx {

/// When a thread of this process was made, in 100 nanoseconds since 1601. Throws std::system_error when there
/// is no such thread.
uint64_t thread_creation_time(pid_t thread);

}  // namespace qvx

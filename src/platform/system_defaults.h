#pragma once

namespace qvx {

/// Gives the calling process the umask, the limits, the priority and the processors that the system gives to
/// what it starts itself, as far as the process's rights allow. Makes system calls and nothing else, so a
/// forked process may call it.
void take_system_defaults();

}  // namespace qvx

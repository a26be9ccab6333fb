#pragma once

#include <functional>
#include <vector>

#include "platform/process.h"

namespace qvx {

// Sessions of processes. What a process starts belongs to its session, unless it begins one of its own, as
// daemons and helpers do that are to stay. No later session has the number while there is anybody in it.

/// The number of a process's session; 0 when the process has gone.
pid_t session_of(pid_t process);

/// Chooses processes by their ids.
using Fits = std::function<bool(pid_t)>;
inline bool everybody(pid_t) { return true; }

/// All that fit but the caller, who may be in it.
std::vector<Process> processes_in(pid_t session, const Fits& fits = everybody);

/// Sends a signal to all in a session (none for 0) that fit but the caller, also to those that come
/// meanwhile, until nobody of them is left. Who stays until the limit is killed. Says whether all have gone.
/// Throws std::system_error when the kernel refuses it.
bool end_session(pid_t session, int signal, Deadline limit, const Fits& fits = everybody);

/// The same for a process, and when that has ended for those that it leaves in a session.
bool end_with_session(const Process& first, pid_t session, int signal, Deadline limit,
                      const Fits& fits = everybody);

}  // namespace qvx

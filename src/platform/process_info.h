#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>

namespace qvx {

// Where a thread or process is asked for, std::system_error tells that there is none (ENOENT or ESRCH) or
// that it can't be read.

/// When a thread was made, in 100 nanoseconds since 1601. Seen from another process it may differ by whole
/// seconds, since the clock can have been set in between.
uint64_t thread_creation_time(pid_t process, pid_t thread);

/// When a process was started, in clock ticks since the start of the machine.
uint64_t start_ticks(pid_t process);

/// The process that a process was started by, or that took it over; 0 when it has ended.
pid_t parent_of(pid_t process);

/// The command line of a process, each word with a zero byte behind it; empty when it has ended or this
/// account may not see it.
std::string words_of(pid_t process);

/// The variables that a process was started with, in the same form.
std::string variables_of(pid_t process);

/// The number of the family in which a program was started, which all that it starts keep; 0 for none. It is
/// their limit on file locks, which Linux doesn't use: titles, which programs write over their command line
/// and their variables, leave it alone. Everybody can see it, and give it to his own processes.
uint64_t family_of(pid_t process);

/// The account that started a process, whatever rights that has taken since; nothing when it has ended.
std::optional<uid_t> starter_of(pid_t process);

/// Whether a process runs the program in a file, whatever it has made of its command line.
bool runs_program(pid_t process, const std::string& file);

/// A text that is another one after each start of the machine.
std::string boot_id();

}  // namespace qvx

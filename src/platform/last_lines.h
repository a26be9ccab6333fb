#pragma once

namespace qvx {

/// Sets what write_last_lines() does. It is called by any thread, with any lock held, and must end soon.
void set_last_lines_writer(void (*write)());

/// Has the log written before the process ends without exit(): its last lines say why. Takes two seconds at
/// most.
void write_last_lines();

/// As abort(), after that.
[[noreturn]] void abort_process();

}  // namespace qvx

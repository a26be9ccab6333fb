#pragma once

#include "platform/keys/secret.h"

namespace qvx {

/// Asks on the process's terminal for a line that is not shown while it's typed. Throws std::system_error
/// when there is no terminal, when input ends before the line, and when the user gives up with Ctrl-C.
Secret ask_secret(const char* prompt);

}  // namespace qvx

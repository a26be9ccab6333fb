#pragma once

#include <cstdint>

namespace qvx {

// A program that is started to carry out one action of an agent goes on when its command server got the first
// check. All servers of the process share that.

/// Whether this process is one, for a daemon's server.
bool is_agent_action(uint32_t daemon);

void forget_first_check();
void tell_first_check();
void wait_for_first_check();

}  // namespace qvx

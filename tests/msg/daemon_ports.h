#pragma once

#include <string>

#include "platform/environment.h"
#include "support/own_ports.h"

namespace qvx {

/// Gives this process's daemons ports of their own.
inline void choose_daemon_ports() { set_env("QVX_VOREL_BASEPORT", std::to_string(own_ports()).c_str()); }

}  // namespace qvx

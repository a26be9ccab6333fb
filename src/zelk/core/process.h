#pragma once

#include <string>

namespace qvx::zelk {

/// The running program's name, or "ZELK".
std::string zelklibGetProcessName();

/// The process id as text.
std::string zelklibGetProcessPid();

/// The name by which this host is known to others: ZELK_HOST_NAME, or the system's.
std::string zelklibGetHostName();

/// Whether the high-availability layer is passed by: unless ZELKD_PASSTHROUGH says "false".
bool zelklibGetPassthrough();

}  // namespace qvx::zelk

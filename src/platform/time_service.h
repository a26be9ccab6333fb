#pragma once

namespace qvx {

/// Whether a service runs that sets this machine's clock. Ordinary users' processes don't count, whatever
/// their names. Throws std::system_error when the processes cannot be listed.
bool time_service_runs();

}  // namespace qvx

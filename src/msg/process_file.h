#pragma once

#include <string>

namespace qvx {

/// Writes the id of this process to HOME/name/init/HOST.pid, where other programs look for the daemon. Says
/// whether that worked.
bool write_process_file(const std::string& name);

}  // namespace qvx

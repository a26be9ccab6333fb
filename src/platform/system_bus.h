#pragma once

namespace qvx {

/// Whether the host's message bus lets itself be called and then says nothing, for as long as libdbus would
/// wait. Libdbus holds locks of its own meanwhile, and a process forked then could never use it.
bool system_bus_hangs();

}  // namespace qvx

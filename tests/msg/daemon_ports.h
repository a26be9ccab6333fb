#pragma once

#include <unistd.h>

#include <string>

#include "platform/environment.h"

namespace qvx {

/// Gives this process's daemons ports of their own. They lie below those that the kernel chooses for clients,
/// which stay taken for a minute after a connection's end.
inline void choose_daemon_ports() {
  constexpr int kFirst = 12'000, kPerProcess = 30, kProcesses = 600;
  set_env("QVX_VOREL_BASEPORT", std::to_string(kFirst + ::getpid() % kProcesses * kPerProcess).c_str());
}

}  // namespace qvx

#pragma once

namespace qvx {

/// Where the host's own services are found. Only tests change that.
struct HostPaths {
  const char* system_log = "/dev/log";
  const char* management_device = "/dev/ipmi0";
  const char* management_program = "/usr/bin/ipmiutil";
};
inline constinit HostPaths host_paths;

}  // namespace qvx

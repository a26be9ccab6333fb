#pragma once

namespace qvx::zelk {

/// As long as it exists, the name server doesn't answer who asks for the host "silent". Then it knows nothing
/// of it.
class SilentNameServer {
 public:
  SilentNameServer();
  SilentNameServer(const SilentNameServer&) = delete;
  ~SilentNameServer();
};

}  // namespace qvx::zelk

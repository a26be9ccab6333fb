#pragma once

#include <netinet/in.h>

#include <functional>
#include <string>

namespace qvx {

/// The IPv4 address of a host that is named, not numbered. Throws std::system_error (ENXIO) when nobody knows
/// it. The name server may be silent for a minute: who can't wait that long has a thread ask it.
in_addr look_up_host(const std::string& host);

/// As long as it exists, its thread asks no name server: a host that isn't known yet seems to be at 0.0.0.0.
class WithoutNameServer {
 public:
  WithoutNameServer();
  WithoutNameServer(const WithoutNameServer&) = delete;
  ~WithoutNameServer();

  /// The last such host; empty when all were known.
  const std::string& unknown_host() const { return unknown_host_; }

 private:
  friend in_addr look_up_host(const std::string& host);

  WithoutNameServer* const outer_;
  std::string unknown_host_;
};

/// Has a thread look the host up. Then threads without a name server know it for a moment, and `told` is
/// called from there: it may take locks, but not throw. A forked process hears nothing of what its parent
/// asked. Throws std::system_error when there is no thread for that.
void ask_for_host(const std::string& host, std::function<void()> told);

}  // namespace qvx

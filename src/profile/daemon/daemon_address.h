#pragma once

#include <optional>
#include <string>

#include "profile/document/profile.h"
#include "qvx/clskiveo_network.h"

namespace qvx::profile {

/// A daemon's address, taken apart: "ipc://NAME" or "tcp://HOST:PORT".
struct DaemonAddress {
  /// Throws Failure, with `wrong` saying what is not right.
  DaemonAddress(const Context& context, const char* url, const char*& wrong);

  std::string url;
  std::string scheme;
  std::string host, port;  ///< only of "tcp"
  bool is_tcp = false;
  bool has_local_name = false;  ///< the host's name has no domain, or that of the local network
};

/// Reads a network of the profile, which names no mask: that of an interface there, or else the shortest that
/// the address allows. Nothing for other texts.
std::optional<clsinet_addr> read_network(const char* text);

/// The addresses at which a daemon may be found that cannot be reached under its host's name: first those in
/// private networks of the profile, then those in public ones; all of them without a profile.
class AlternateAddresses {
 public:
  /// `tried` is the address that the system's resolver gave and that was tried, or no address when it gave
  /// none. It isn't asked again: that may take long.
  AlternateAddresses(const Context& context, const DaemonAddress& address, const std::string& tried,
                     const std::shared_ptr<Profile>& profile);
  AlternateAddresses(const AlternateAddresses&) = delete;
  ~AlternateAddresses();

  /// The next one as a URL; nothing behind the last one.
  std::optional<std::string> next();

 private:
  enum Mark : uint32_t { kPublic = 1, kPrivate = 2, kPrimary = 4, kTried = 8 };

  bool resolve();
  bool mark_primary(const std::string& tried);
  bool mark_by_profile(const std::shared_ptr<Profile>& profile);
  bool mark_network(const clskiveox_netintf& network);
  clsinet_nodeaddr* choose(uint32_t mark) const;

  const Context& context_;
  const DaemonAddress& address_;
  clsinet_nodedata node_{};
  bool uses_profile_ = false;
};

}  // namespace qvx::profile

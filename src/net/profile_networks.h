#pragma once

#include "net/net_data.h"
#include "qvx/clskiveo_profile.h"

namespace qvx::net {

/// The networks that the cluster's profile defines for this host. Nothing is started before they are asked
/// for.
class ProfileNetworks {
 public:
  explicit ProfileNetworks(const Context& context) : context_(context) {}
  ProfileNetworks(const ProfileNetworks&) = delete;
  ~ProfileNetworks();

  /// Reads them as definitions. `flags` are those of clsinet_GetNetData. Throws Failure.
  InterfaceEntries read(uint32_t flags);

 private:
  void start();
  void fetch(uint32_t flags);
  void forget_profile();

  const Context& context_;
  clskiveocx* service_ = nullptr;
  clskiveop* profile_ = nullptr;
  uint32_t fetched_ = 0;  ///< tick
};

}  // namespace qvx::net

#pragma once

#include <memory>
#include <optional>
#include <string>

#include "qvx/clskiveo_profile.h"
#include "zelk/core/work.h"

namespace qvx::zelk {

/// ZELK_CLUSTERNAME, or empty. In a development environment CSS_CLUSTERNAME may take its place.
std::string zelklibGetClusterName();

/// Where the daemon of this host listens: "ipc://zelkd_HOST_CLUSTER".
std::string zelklibGetDaemonAddress();

/// The cluster's profile: that which this node keeps, or else the profile daemon's. The profile client starts
/// this library once more: hold no lock.
class ClusterProfile {
 public:
  explicit ClusterProfile(const Work& work);  ///< throws Failure when there is none

  clskiveop* get() const { return profile_.get(); }

  /// Releases what a call on the profile has handed out.
  void release(void* memory) const { clskiveoFree(memory, client_.get()); }

 private:
  std::unique_ptr<clskiveocx, decltype(&clskiveo_Term)> client_;
  std::unique_ptr<clskiveop, decltype(&clskiveo_profileDestroy)> profile_;
};

/// The cluster's unique id as its profile has it; empty when that has none that fits. Nothing when there is
/// no profile. Hold no lock.
std::optional<std::string> zelklibGetClusterGuid(const Work& work);

}  // namespace qvx::zelk

#pragma once

#include <mutex>

#include "qvx/clskiveo_network.h"

namespace qvx::css {

/// The cluster's profile, for those who ask for networks. It's fetched anew when the last one is two seconds
/// old.
class ClusterNetworks {
 public:
  explicit ClusterNetworks(bool is_threaded) : is_threaded_(is_threaded) {}
  ClusterNetworks(const ClusterNetworks&) = delete;
  ~ClusterNetworks();

  /// Does something with the profile and the context that it's from. Both answer a code of the profile
  /// service.
  template <class Use>
  uint32_t with_profile(const Use& use) {
    const std::lock_guard lock(mutex_);
    if (const uint32_t status = fetch()) return status;
    return use(profile_);
  }
  template <class Use>
  uint32_t with_context(const Use& use) {
    const std::lock_guard lock(mutex_);
    if (const uint32_t status = start()) return status;
    return use(context_);
  }

 private:
  uint32_t start();
  uint32_t fetch();

  const bool is_threaded_;
  std::mutex mutex_;
  clskiveocx* context_ = nullptr;
  clskiveop* profile_ = nullptr;
  uint32_t fetched_ = 0;  ///< when, in ticks
};

}  // namespace qvx::css

#pragma once

#include <mutex>

#include "profile/cache/profile_cache.h"

namespace qvx::profile {

/// Where a context looks for cached profiles. Threads may share it.
class Caches {
 public:
  explicit Caches(const Context& context)
      : context_(context),
        cluster_(context, Registry::cluster),
        local_(context, Registry::local),
        files_(context) {}

  /// The text of the cached profile of that type (CLSKIVEO_CURRENT, CLSKIVEO_PENDING): from the cluster's
  /// registry, or else from the node's own, or else from a file. Nobody has checked its signature. Throws
  /// Failure.
  std::string read(uint32_t type);

 private:
  const Context& context_;
  std::mutex mutex_;  // held while a cache is used
  RegistryCache cluster_, local_;
  FileCache files_;
};

}  // namespace qvx::profile

#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "platform/registry/key_store.h"

namespace qvx::css {

/// The cluster's registry, opened when it is first needed.
class ClusterRegistry {
 public:
  explicit ClusterRegistry(bool is_threaded) : is_threaded_(is_threaded) {}

  /// From now on the registry is opened for reading only.
  void only_read() { only_reads_ = true; }

  /// The open registry, with `mutex` held. Throws Failure: CLSSRET_NOACCESS or CLSSRET_REGISTRY.
  KeyStore& open();

  /// The registry opened anew for reading only, after the open one has failed. That is done once. Throws
  /// Failure: CLSSRET_REGISTRY.
  KeyStore& fail_over();  // clsssPEGRAFailover

  std::mutex mutex;  ///< held during every use

 private:
  const bool is_threaded_;
  std::atomic<bool> only_reads_ = false;
  std::optional<KeyStore> store_;
};

}  // namespace qvx::css

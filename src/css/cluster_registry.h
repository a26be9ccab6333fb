#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "platform/key_store.h"

namespace qvx::css {

/// The cluster's registry, opened when it is first needed.
class ClusterRegistry {
 public:
  explicit ClusterRegistry(bool is_threaded) : is_threaded_(is_threaded) {}

  /// From now on the registry is opened for reading only.
  void only_read() { only_reads_ = true; }

  /// The open registry, with `mutex` held. Throws Failure: CLSSRET_NOACCESS or CLSSRET_REGISTRY.
  KeyStore& open();  // clsssPEGRAInit

  std::mutex mutex;  ///< held during every use

 private:
  const bool is_threaded_;
  std::atomic<bool> only_reads_ = false;
  std::optional<KeyStore> store_;
};

}  // namespace qvx::css

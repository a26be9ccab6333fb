#pragma once

#include <mutex>

namespace qvx::zelk::ha {

/// Held while somebody reads or changes what the layer's threads and its callers both know of its objects:
/// names, owners, who belongs to whom. It is one lock for all, so that a fork can hold it and the child finds
/// everything whole. Nothing is called with it held, and no other lock is taken.
class LayerLock {
 public:
  LayerLock() : guard_(mutex()) {}

 private:
  static std::mutex& mutex();

  const std::lock_guard<std::mutex> guard_;
};

}  // namespace qvx::zelk::ha

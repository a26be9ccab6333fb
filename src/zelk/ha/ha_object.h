#pragma once

#include <memory>
#include <set>

#include "zelk/engine/object.h"
#include "zelk/ha/layer_lock.h"

namespace qvx::zelk::ha {

class HaContext;

/// The handles of what is there. Only adding one needs memory.
class Members {
 public:
  void add(uint64_t id) {
    const LayerLock lock;
    ids_.insert(id);
  }
  void remove(uint64_t id) {
    const LayerLock lock;
    ids_.erase(id);
  }
  uint64_t after(uint64_t id) const {  ///< 0 when there is none
    const LayerLock lock;
    const auto next = ids_.upper_bound(id);
    return next == ids_.end() ? 0 : *next;
  }

 private:
  std::set<uint64_t> ids_;
};

/// What callers make in the layer. It ends with that.
class HaObject : public Object {
 public:
  HaObject(std::shared_ptr<HaContext> layer, const Site& site);
  ~HaObject() override;

  HaContext& layer() const { return *layer_; }

 private:
  const std::shared_ptr<HaContext> layer_;
};

}  // namespace qvx::zelk::ha

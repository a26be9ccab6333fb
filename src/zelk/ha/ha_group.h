#pragma once

#include "zelk/ha/ha_object.h"

namespace qvx::zelk::ha {

/// The endpoints of one owner. He destroys it when he goes; then its endpoints take no more connections and
/// nobody is told when they close, and the group ends with the last of them.
class HaGroup final : public HaObject {
 public:
  static constexpr const char* kName = "zelkhaGroup";

  using HaObject::HaObject;

  const ObjectKind& kind() const override;
  std::string text() const override;

  // For its endpoints. The first three are called with the layer's lock held.
  bool is_destroyed() const { return is_destroyed_; }
  bool add();  ///< false when the group takes none
  void let_go();
  void remove(bool was_let_go);  ///< the endpoint has gone

 private:
  bool end(Work& work, uint32_t destroy_flags) override;
  void trace_end() const;

  // Guarded by the layer's lock.
  uint32_t members_ = 0;   ///< whose owners know them
  uint32_t leaving_ = 0;   ///< let go, but not gone
  bool was_used_ = false;  ///< ever had an endpoint
  bool is_destroyed_ = false;
};

}  // namespace qvx::zelk::ha

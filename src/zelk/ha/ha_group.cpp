/*
 * Counts the endpoints of one owner and ends the group once it has been destroyed and both counts
 * are at zero. An endpoint moves from members_ to leaving_ when it is let go, and out of either
 * when it is gone. Because end() and remove() change and test this state under the layer's lock,
 * just one of them finds the group finished.
 */
#include "zelk/ha/ha_group.h"

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/context.h"

namespace qvx::zelk::ha {

const ObjectKind& HaGroup::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkHGrp", zelktypeObject};
  return kKind;
}

/// With the group's end its members count as let go, and those that were as gone.
std::string HaGroup::text() const {
  const LayerLock lock;
  // With 2 members and 1 leaving this shows numDead 1 and numEndp 2; after the destruction it
  // shows numDead 2 and numZombie 1.
  return format("%p [%s] { %s : numDead %u, numEndp %u, numZombie %u, flags 0x%x, objFlags 0x%x }",
                static_cast<const void*>(this), oid_text(id).c_str(), kName,
                is_destroyed_ ? members_ : leaving_, is_destroyed_ ? 0 : members_,
                is_destroyed_ ? leaving_ : 0, (was_used_ ? 1u : 0u) | (is_destroyed_ ? 2u : 0u),
                flags.load());
}

bool HaGroup::add() {
  if (is_destroyed_) return false;
  was_used_ = true;
  ++members_;
  return true;
}

void HaGroup::let_go() {
  --members_;
  ++leaving_;
}

void HaGroup::remove(bool was_let_go) {
  {
    const LayerLock lock;
    --(was_let_go ? leaving_ : members_);
    if (!is_destroyed_ || members_ > 0 || leaving_ > 0) return;
  }
  // The layer's lock has been released by now, because text() takes it again and it isn't
  // recursive.
  trace_end();
  const Lock guard = context().guard();
  flags |= kEnded;
  Errands::visit(shared_from_this());
}

bool HaGroup::end(Work& work, uint32_t) {
  ZELK_TRACE(work, kFieldHa, 4, "Destroyed hagroup %s", text().c_str());
  bool is_used;
  {
    const LayerLock lock;
    is_destroyed_ = true;
    is_used = members_ > 0 || leaving_ > 0;
  }
  if (!is_used) {
    trace_end();
    return true;
  }
  ZELK_TRACE(work, kFieldHa, 4, "discarding hgroup delete, few hendps still referring hgroup %s",
             text().c_str());
  return false;
}

void HaGroup::trace_end() const {
  ZELK_TRACE(Work(*context().library), kFieldHa, 4, "destroying ha group %s", text().c_str());
}

}  // namespace qvx::zelk::ha

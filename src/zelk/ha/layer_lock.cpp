/*
 * Keeps the one mutex behind every LayerLock and registers it to be held over forks.
 */
#include "zelk/ha/layer_lock.h"

#include "platform/fork.h"

namespace qvx::zelk::ha {
namespace {

constinit std::mutex only;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return only; });

}  // namespace

std::mutex& LayerLock::mutex() { return only; }

}  // namespace qvx::zelk::ha

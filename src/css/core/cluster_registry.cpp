/*
 * Opens the cluster's registry on demand and falls back to reading only when more can't be had.
 * open() keeps the store for later calls; fail_over() replaces it after a failure, so references
 * from an earlier open() are invalid from then on. Callers hold the class's mutex throughout, as
 * neither method locks it.
 */
#include "css/core/cluster_registry.h"

#include "css/daemon/failure.h"
#include "qvx/clsu.h"

namespace qvx::css {
namespace {

enum Level : uint32_t { kOnlyReading = 2, kPlain = 3, kThreaded = 7 };

[[noreturn]] void refuse(const KeyStoreError& error) {
  const char* const text = error.what();
  switch (error.trouble()) {
    case KeyTrouble::no_right:
      CSS_FAIL(CLSSRET_NOACCESS, "clsssinit: Insufficient privileges for PEGRA access.%s\n", text);
    case KeyTrouble::no_home:
      CSS_FAIL(CLSSRET_REGISTRY, "clsssinit: Unable to locate Quarvex Home in PEGRA init.%s\n", text);
    case KeyTrouble::io:
      CSS_FAIL(CLSSRET_REGISTRY, "clsssinit: Unable to access PEGRA device in PEGRA init.%s\n", text);
    default:
      CSS_FAIL(CLSSRET_REGISTRY, "clsssinit: error(%d %s) in PEGRA initialization\n", int(error.code()),
               text);
  }
}

}  // namespace

KeyStore& ClusterRegistry::open() {
  if (store_) return *store_;
  const uint32_t level = only_reads_ ? kOnlyReading : is_threaded_ ? kThreaded : kPlain;
  try {
    return store_.emplace(level);
  } catch (const KeyStoreError& error) {
    // A second try is made in development mode alone, and not if the first was for reading only
    // already. The failed emplace has left `store_` empty.
    if (level == kOnlyReading || !clsuInDevelopmentMode()) refuse(error);
    CSS_TRACE(2, "clsssinit: level %d PEGRA init failed %d %s. Trying reboot\n", int(level),
              int(error.code()), error.what());
  }
  try {
    return store_.emplace(kOnlyReading);
  } catch (const KeyStoreError& error) {
    refuse(error);
  }
}

KeyStore& ClusterRegistry::fail_over() {
  // Must be read before the reset. The level also marks that the change has been made: a store
  // that only reads has nothing left to fall back to.
  const bool is_first = store_ && store_->level() != kOnlyReading;
  store_.reset();  // whoever comes next opens it anew
  if (!is_first) throw Failure(CLSSRET_REGISTRY);
  try {
    store_.emplace(kOnlyReading);
  } catch (const KeyStoreError& error) {
    CSS_FAIL(CLSSRET_REGISTRY, "clsssPEGRAFailover: error %d initializing PEGRA readonly.%s\n",
             int(error.code()), error.what());
  }
  only_reads_ = true;
  CSS_TRACE(0, "clsssPEGRAFailover: successful failover to readonly PEGRA. %s\n", "");
  return *store_;
}

}  // namespace qvx::css

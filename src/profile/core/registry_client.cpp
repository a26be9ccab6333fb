#include "profile/core/registry_client.h"

#include "profile/core/trace.h"

namespace qvx::profile {

uint32_t status_of_registry(const KeyStoreError& error) {
  switch (error.trouble()) {
    case KeyTrouble::io:
      return CLSKIVEO_IO;
    case KeyTrouble::unreachable:
    case KeyTrouble::importing:
      return CLSKIVEO_PEGRA_NOSRV;
    default:
      return CLSKIVEO_PEGRA_ERR;
  }
}

uint32_t RegistryClient::open() {
  last_attempt_ = time_source.tick();
  store_.reset();
  if (registry_ == Registry::cluster && !context_.has_registry()) {
    KIVEO_TRACE(context_, 3, "%s is not ready yet - not trying to open at DEFAULT level", name());
    return CLSKIVEO_PEGRA_NOSRV;
  }
  constexpr uint32_t kLevels[2][2] = {{3, 7}, {0x30000, 0x70000}};
  const uint32_t level = kLevels[registry_ == Registry::local][context_.is_threaded()];
  try {
    store_.emplace(level);
  } catch (const KeyStoreError& error) {
    const uint32_t known = status_of_registry(error);
    const uint32_t status = known == CLSKIVEO_PEGRA_ERR ? uint32_t(CLSKIVEO_PEGRA_INIT) : known;
    KIVEO_TRACE_RESULT(context_, 3, status, "Failed to init %s context at level %x. %s Error: %s", name(),
                       level, name(), error.what());
    return status;
  }
  KIVEO_TRACE(context_, 3, "%s Initialized at level %d", name(), int(level));
  return CLSKIVEO_OK;
}

const KeyStore& RegistryClient::store() {
  constexpr uint32_t kPause = 3000;
  if (store_) return *store_;
  if (last_attempt_ && time_source.tick() - *last_attempt_ <= kPause) throw Failure(CLSKIVEO_PEGRA_NOSRV);
  const uint32_t status = open();
  if (status != CLSKIVEO_OK && status != CLSKIVEO_PEGRA_NOSRV) {
    KIVEO_TRACE_RESULT(context_, 0, status, "%s",
                       registry_ == Registry::local
                           ? "Error initializing Kiveo local profile cache provider 2 of 2 (LCP-NIVET)."
                           : "Error initializing Kiveo shared profile cache provider (SCP-PEGRA).Shared "
                             "cluster profiles will not be used.");
    throw Failure(CLSKIVEO_PEGRA_REINIT);
  }
  must(status);
  return *store_;
}

}  // namespace qvx::profile

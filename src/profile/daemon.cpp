// What only the profile daemon's own context has: a thread that waits for the cluster's registry, whose
// service may start later than the daemon.

#include <algorithm>

#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "platform/thread.h"
#include "profile/core/calls.h"

namespace qvx::profile {

void Context::look_for_registry() {
  if (has_test_options && is_in_env("_QVX_KIVEO_NOPEGRA")) {
    KIVEO_TRACE(*this, 0, "Warning: Kiveo PEGRA use DISABLED by test environment");
    return;
  }
  if (!(flags & CLSKIVEO_THREADS)) {
    has_registry_ = true;
    KIVEO_TRACE(*this, 3, "Warning: Skipping pegra check thread launch.");
    return;
  }
  if (registry_watcher_.is_running()) return;  // since an attempt that failed later
  KIVEO_TRACE(*this, 3, "Launching pegra check thread.");
  registry_watcher_.start([this] { result_of([this] { wait_for_registry(); }); });
}

/// Tries the registry after 7, 14, 21 and more seconds, in the end every 90, until it's there.
void Context::wait_for_registry() {
  constexpr uint32_t kStep = 7, kLongest = 90, kSecond = 1000, kLevel = 7;
  uint32_t seconds = 0;
  do {
    seconds = std::min(seconds + kStep, kLongest);
    if (!wait(seconds * kSecond)) return;
    KIVEO_TRACE(*this, 4, "PEGRA init check after %u secs sleep", seconds);
    try {
      const KeyStore probe(kLevel);
      has_registry_ = true;
    } catch (const KeyStoreError& error) {
      KIVEO_TRACE(*this, 3, "PEGRA init returned error rc=%u (at %u secs sleep)", error.code(), seconds);
    } catch (const std::bad_alloc&) {  // there may be memory next time
    }
  } while (!has_registry_);
  KIVEO_TRACE(*this, 1, "PEGRA client init SUCCEEDED. PEGRA shared cache is now available");
}

}  // namespace qvx::profile

using namespace qvx::profile;

uint32_t clskiveo_InitDaemon(clskiveocx* handle) {
  constexpr uint32_t kLacking = CLSKIVEO_NO_ZELK | CLSKIVEO_TOLERANT | CLSKIVEO_NO_DISCOVERY;
  const auto context = look_up<Context>(handle);
  clsuassertmsg(!(context->flags & kLacking), "Invalid API usage: kiveod *must* be a client.");
  return traced(*context, __func__, [&]() -> uint32_t {
    if (context->is_daemon.exchange(true)) return CLSKIVEO_ERR;
    const uint32_t status = result_of([&] { context->look_for_registry(); });
    if (status != CLSKIVEO_OK) {
      KIVEO_TRACE_RESULT(*context, 0, status, "Error initializing pegra check thread.");
      context->is_daemon = false;  // so that it can be tried again
    }
    return status;
  });
}

/*
 * Answers callers' questions about the cluster's networks with the help of the profile service.
 * The class opens the service's context at the first need and keeps a profile for a short time;
 * its mutex stays locked while a caller's function uses either, so no other thread can replace the
 * profile meanwhile. The functions below check their arguments, go through with_profile or
 * with_context where they need the service, and turn its codes into CLSSRET ones. Translating an
 * address needs neither.
 */
#include "css/core/cluster_networks.h"

#include <algorithm>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clssnsif.h"
#include "qvx/sclsi.h"

namespace qvx::css {

ClusterNetworks::~ClusterNetworks() {
  // The profile goes first, as it was obtained from the context.
  if (profile_) clskiveo_profileDestroy(profile_);
  if (context_) clskiveo_Term(context_);
}

uint32_t ClusterNetworks::start() {
  if (context_) return CLSKIVEO_OK;
  const uint32_t flags = is_threaded_ ? CLSKIVEO_THREADED | CLSKIVEO_THREADS : 0;
  const uint32_t status = clskiveo_Init(&context_, flags, CLSKIVEO_PEER, 0, nullptr);
  if (status != CLSKIVEO_OK) {
    CSS_TRACE(0, "clssnsif_kiveoqueryinit: clskiveo_Init failed: %s (%d) if:%x\n", clskiveo_getErrStr(status),
              int(status), flags);
  }
  return status;
}

uint32_t ClusterNetworks::fetch() {
  constexpr uint32_t kLife = 2000;
  if (const uint32_t status = start()) return status;
  const uint32_t now = tick_ms();
  // The unsigned difference stays right when the tick counter wraps: fetched at 4294966796 and
  // asked at 500, the age is 1000, so the profile is used again. At 2000 it still is, at 2001 no
  // longer.
  if (profile_ && now - fetched_ <= kLife) return CLSKIVEO_OK;
  // The pointer is cleared along with the profile, so that neither a later call nor the destructor
  // destroys it a second time.
  if (profile_) clskiveo_profileDestroy(std::exchange(profile_, nullptr));
  fetched_ = now;
  const uint32_t status = clskiveo_getProfile(context_, &profile_);
  if (status != CLSKIVEO_OK) {
    CSS_TRACE(0, "clssnsif_kiveoqueryinit: clskiveo_getProfile failed: %s (%d)\n", clskiveo_getErrStr(status),
              int(status));
  } else {
    CSS_TRACE(0, "clssnsif_kiveoqueryinit: clskiveo_getProfile got: %p\n", static_cast<void*>(profile_));
  }
  return status;
}

}  // namespace qvx::css

using namespace qvx;
using namespace qvx::css;

uint32_t clssnsifquery(clsssctx* handle, uint64_t uses, const char* node_name, uint64_t* count,
                       clskiveox_netintf* networks) {
  return on<Context>(handle, [&](const Context& context) -> uint32_t {
    if (!count) return CLSSRET_BADARG;
    // On entry `*count` is the room in the array. Clearing comes before the profile is fetched, so
    // after a failure there the caller finds zeros.
    if (networks) std::fill_n(networks, *count, clskiveox_netintf{});
    const char* step = "query";
    const uint32_t status = context.global->networks.with_profile([&](clskiveop* profile) {
      // Reached when there is a profile; if the trace below still says "query", getting one was
      // what failed.
      step = "get";
      return clskiveox_prfGetNetIntfs(profile, node_name, uses, count, networks);
    });
    if (status == CLSKIVEO_OK) return CLSSRET_SUCCESS;
    CSS_TRACE(0, "clssnsifquery: kiveo %s init/getprf failed: %s (%d)\n", step, clskiveo_getErrStr(status),
              int(status));
    return CLSSRET_FAILURE;
  });
}

uint32_t clssnsiftonet(clsssctx* handle, const clskiveox_netintf* network, uint64_t* length, char* address) {
  return on<Context>(handle, [&](const Context&) -> uint32_t {
    if (!network || !length) return CLSSRET_BADARG;
    sclsiifinfo wanted{};
    wanted.kind = network->family == CLSINET_IPV4 ? SCLSI_IPV4_TEXT : 0;
    put(wanted.name, sizeof wanted.name, network->adapter);
    put(wanted.subnet, sizeof wanted.subnet, network->address);
    // Kept for the trace, since the call below gets `length` itself and may overwrite the caller's
    // size.
    const uint64_t size = *length;
    slosError error{};
    const int result = sclsitranslate(&error, &wanted, address, length);
    switch (result) {
      case 0:
        CSS_TRACE(3, "clssnsiftonet: translated interface %s\n", wanted.name);
        return CLSSRET_SUCCESS;
      case 2:
        CSS_TRACE(3, "clssnsiftonet: buffer too small (%d<%d)\n", int(size), int(*length));
        return CLSSRET_TOOSMALL;
      // The family came from the caller's network, so this counts as a bad argument and not as a
      // failure.
      case 4:
        CSS_TRACE(2, "clssnsiftonet: unknown type %d\n", int(network->family));
        return CLSSRET_BADARG;
      default:
        CSS_TRACE(2, "clssnsiftonet: failure in sclsi. (%d,%s,%s,%s,%s)\n", int(error.category),
                  error.operation, error.location, error.other, std::to_string(error.oserr).c_str());
        return CLSSRET_FAILURE;
    }
  });
}

uint32_t clssnsifconvcomptype(clsssctx* handle, const char* names, uint64_t* uses) {
  return on<Context>(handle, [&](const Context& context) -> uint32_t {
    if (!names || !uses) return CLSSRET_BADARG;
    // Names are converted with the context alone, so no profile is fetched for it.
    const uint32_t status = context.global->networks.with_context(
        [&](clskiveocx* profiles) { return clskiveox_netUseNames2Types(profiles, names, uses); });
    return status == CLSKIVEO_OK ? CLSSRET_SUCCESS : CLSSRET_FAILURE;
  });
}

uint32_t clssnsifcompnames(clsssctx* handle, uint64_t uses, uint64_t* length, char* names) {
  return on<Context>(handle, [&](const Context& context) -> uint32_t {
    constexpr uint64_t kKnown = CLSKIVEO_NET_INTERCONNECT | CLSKIVEO_NET_PUBLIC;
    if (!length) return CLSSRET_BADARG;
    // One unknown bit refuses the whole request. The trace shows the upper and the lower half: bit
    // 40 alone appears as 0x100/0x0.
    if (uses & ~kKnown) {
      CSS_TRACE(3, "clssnsifcompnames: excess bits in component (0x%0x/0x%0x)\n", unsigned(uses >> 32),
                unsigned(uses));
      return CLSSRET_NOSTATUS;
    }
    const uint32_t status = context.global->networks.with_context(
        [&](clskiveocx* profiles) { return clskiveox_netUseTypes2Names(profiles, uses, length, names); });
    // A short buffer has a code of its own, so that the caller can tell it from a failure and come
    // again with more room.
    return status == CLSKIVEO_OK       ? CLSSRET_SUCCESS
           : status == CLSKIVEO_BUFSIZ ? CLSSRET_TOOSMALL
                                       : CLSSRET_FAILURE;
  });
}

// Gives the same answer to everyone and looks at neither pointer, so even null ones do no harm.
uint32_t clssnsiflookup(clsssctx*, void*, uint32_t node) {
  CSS_TRACE(0, "clssnsiflookup: OBSOLETE (called for %d nodenum)\n", int(node));
  return CLSSRET_NOTSUPPORTED;
}

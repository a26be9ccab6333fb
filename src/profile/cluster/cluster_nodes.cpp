#include "profile/cluster/cluster_nodes.h"

#include <algorithm>

#include "base/exception_layer.h"
#include "profile/core/calls.h"
#include "qvx/clsk_thr.h"
#include "qvx/clskiveo_cluster.h"
#include "qvx/clssls.h"
#include "qvx/clssns.h"
#include "qvx/clsss_maintenance.h"

namespace qvx::profile {
namespace {

constexpr char kClusterLock[] = "kiveo-cluster-lock";

uint32_t attribute_of(const Context& context, clsssctx* services, uint32_t attribute, const char* name) {
  slosError error{};
  uint32_t value = 0;
  const uint32_t code = clsssattrib(&error, services, attribute, &value);
  if (code == CLSSRET_SUCCESS) return value;
  clskiveo_Tslos(context.handle, "clskiveo_vorel_getcsshosts", 0, &error, 0, name);
  throw Failure(CLSKIVEO_ERR);
}

void prepare(slosError* error) {
  if (error) *error = {};
  if (const StartedLayer layer; layer) clskThrClear();
}

}  // namespace

std::vector<std::string> cluster_nodes(const Context& context, clsssctx* services, uint32_t flags) {
  constexpr char kFunction[] = "clskiveo_vorel_getcsshosts";
  const uint32_t slots =
      attribute_of(context, services, CLSSATTR_NODES, "clskiveo_vorel_getcsshosts : clssattrNSCFG ");
  std::vector<uint8_t> nodes((uint64_t{slots} + 7) / 8);
  uint32_t count = 0;
  if (const uint32_t code = clssnsNodeList(services, nodes.data(), slots, &count, flags)) {
    KIVEO_TRACE(context, 0, "%s : clssnsNodeList crv=%u\n", kFunction, code);
    throw Failure(CLSKIVEO_ERR);
  }
  const uint32_t longest =
      attribute_of(context, services, CLSSATTR_NODE_NAME, "clskiveo_vorel_getcsshosts : lssattrNSNAMEL ");
  std::vector<std::string> names;
  for (uint32_t node = 0; node < slots; ++node) {
    if (!(nodes[node / 8] >> node % 8 & 1)) continue;
    std::string name(longest + 1, '\0');
    uint32_t length = 0;
    if (const uint32_t code = clssnsqname(nullptr, services, node, name.data(), longest, &length)) {
      KIVEO_TRACE(context, 0, "%s : clssnsqname crv=%u", kFunction, code);
      throw Failure(CLSKIVEO_ERR);
    }
    names.emplace_back(name.c_str());
  }
  return names;
}

}  // namespace qvx::profile

using namespace qvx;
using namespace qvx::profile;

uint32_t clskiveo_vorel_getcsshosts(clskiveocx* handle, clsssctx* services, uint32_t flags, uint32_t most,
                                    char** names, uint32_t* count) {
  const auto context = look_up<Context>(handle);
  std::fill_n(names, most, nullptr);
  *count = 0;
  return traced(*context, __func__, [&] {
    const std::vector<std::string> nodes = cluster_nodes(*context, services, flags);
    for (size_t i = 0; i < std::min<size_t>(nodes.size(), most); ++i) names[i] = context->copy(nodes[i]);
    *count = static_cast<uint32_t>(nodes.size());
    return nodes.size() > most ? CLSKIVEO_BUFSIZ : CLSKIVEO_OK;
  });
}

uint32_t clskiveo_vorel_cssLockUpdates(clsssctx* services, uint32_t try_only, slosError* error) {
  prepare(error);
  return try_only ? clsslstrylock(nullptr, services, kClusterLock, CLSSLS_EXCLUSIVE)
                  : clsslsmutexlock(nullptr, services, kClusterLock);
}

uint32_t clskiveo_vorel_cssUnlockUpdates(clsssctx* services, slosError* error) {
  prepare(error);
  return clsslsunlock(nullptr, services, kClusterLock);
}

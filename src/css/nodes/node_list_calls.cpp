#include <algorithm>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/nodes/node_list.h"
#include "platform/text.h"
#include "qvx/clssns.h"

using namespace qvx;
using namespace qvx::css;

namespace {

/// Lists nodes in the caller's map. `function` stands in traces.
uint32_t clssnsGetNodeList(clsssctx* handle, const char* function, NodeQuery query, uint8_t* map,
                           uint32_t size, uint32_t* count) {
  return on<Context>(handle, [&](const Context& context) -> uint32_t {
    if (!count) CSS_FAIL(CLSSRET_BADARG, "%s: output argument num_nodes not supplied\n", function);
    *count = 0;
    if (!map && size > 0) return CLSSRET_BADARG;
    if (map) std::fill_n(map, (uint64_t{size} + 7) / 8, 0);
    if (!context.global->is_connected()) {
      CSS_FAIL(CLSSRET_BADARG, "%s: Uninitialized native context(%p), 0x%0x\n", function,
               static_cast<void*>(handle), unsigned(query));
    }
    const std::vector<bool> nodes = list_nodes(context.global->daemon(), query);
    const auto known = static_cast<uint32_t>(nodes.size());
    for (uint32_t node = 0; node < std::min(size, known); ++node) {
      if (!nodes[node]) continue;
      map[node / 8] |= uint8_t(1 << node % 8);
      ++*count;
    }
    if (known <= size) return CLSSRET_SUCCESS;
    CSS_TRACE(size == 0 ? 2 : 0, "clssnsGetNodeList: vector supplied too small %d<%d\n", int(size),
              int(known));
    return CLSSRET_TOOSMALL;
  });
}

}  // namespace

uint32_t clssnsNodeList(clsssctx* context, uint8_t* nodes, uint32_t size, uint32_t* count, uint32_t flags) {
  constexpr uint32_t kBoth = CLSSNSQUERY_ACTIVE | CLSSNSQUERY_PINNED;
  NodeQuery query = NodeQuery::none;
  if (flags & CLSSNSQUERY_WIDE) {
    query = NodeQuery::wide;
  } else if ((flags & kBoth) == kBoth) {
    CSS_TRACE(
        0,
        "clssnsNodeList: flag CLSSNSQUERY_ACTIVE and CLSSNSQUERY_PINNED cannot be provided together.flags "
        "0x%0x\n not supported",
        flags);
    return CLSSRET_BADARG;
  } else if (flags & kBoth) {
    query = flags & CLSSNSQUERY_ACTIVE ? NodeQuery::active : NodeQuery::pinned;
  }
  return clssnsGetNodeList(context, __func__, query, nodes, size, count);
}

uint32_t clssnsqvnodes(slosError*, clsssctx* context, uint8_t* nodes, uint32_t size, uint32_t* count) {
  return clssnsGetNodeList(context, "clssnsNodeList", NodeQuery::wide, nodes, size, count);
}

uint32_t clssnsHealthyNodeList(clsssctx* context, uint8_t* nodes, uint32_t size, uint32_t* count) {
  const uint32_t code = clssnsGetNodeList(context, __func__, NodeQuery::healthy, nodes, size, count);
  if (code == CLSSRET_REFUSED) {
    CSS_TRACE(
        4,
        "clssnsHealthyNodeList: The local node is not in appropriate state to return list of healthy nodes.");
  }
  return code;
}

uint32_t clssnsLimboList(clsssctx* handle, char* const* hosts, char* const* interconnects, uint32_t capacity,
                         uint32_t* count) {
  constexpr uint32_t kCount = 2;
  constexpr size_t kSize = 14;
  return on<Context>(handle, [&](const Context& context) -> uint32_t {
    if (!context.global->is_connected()) {
      CSS_FAIL(CLSSRET_BADARG, "clssnsLimboList: Uninitialized native context(%p), 0x%0x\n",
               static_cast<void*>(handle), capacity);
    }
    if (!count) return CLSSRET_BADARG;
    *count = kCount;
    if (capacity < kCount) return CLSSRET_TOOSMALL;
    for (uint32_t i = 0; i < kCount; ++i) {
      if (hosts) put(hosts[i], kSize, format("CSSDUMMYHOST%u", i));
      if (interconnects) put(interconnects[i], kSize, format("CSSDUMMYPRIV%u", i));
    }
    return CLSSRET_SUCCESS;
  });
}

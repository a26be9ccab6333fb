#include "css/nodes/node_list.h"

#include "css/daemon/ask.h"
#include "platform/text.h"

namespace qvx::css {

std::vector<bool> list_nodes(Connection& daemon, NodeQuery query) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kRejected, CLSSRET_REFUSED},
      {kOtherStatus, CLSSRET_FAILURE, 1, "clssnsGetNodeList: error %d fetching nodes of type 0x%s\n",
       Tell::status_first}};
  static constexpr Question kList{kListNodes, "clssnsGetNodeList: RPC failure, rc %d\n", kOutcomes};

  const std::string type = format("%x", uint32_t(query));
  Request request(kList.type);
  request.u32(68).u32(uint32_t(query)).u16(0).u16(80).at(80);
  const Reply reply = ask(daemon, kList, std::move(request), {type.c_str()});
  std::vector<bool> nodes(reply.u16(64));
  const std::string_view map = reply.bytes(reply.u16(66), (nodes.size() + 7) / 8);
  for (size_t node = 0; node < nodes.size(); ++node) nodes[node] = map[node / 8] >> (node % 8) & 1;
  return nodes;
}

}  // namespace qvx::css

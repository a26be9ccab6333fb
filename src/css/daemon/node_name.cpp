#include "css/daemon/node_name.h"

#include "css/daemon/ask.h"
#include "platform/text.h"

namespace qvx::css {

std::string clssnsNameRequest(Connection& connection, NameKind kind, uint32_t node, uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kNotFound, CLSSRET_NOTFOUND, 3, "clssnsNameRequest: nodenum (%d) type(%d) flag(0x%s) not found\n"},
      {kNoSuchNumber, CLSSRET_RANGE, 0, "clssnsNameRequest: nodenum out of bounds (%d)\n"},
      {kNegativeStatus, CLSSRET_COMM, 0, "clssnsNameRequest: bad response message status (%d)\n",
       Tell::status_first},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kName{kFindName, "clssnsNameRequest: RPC failure, rc %d\n", kOutcomes};

  const std::string shown_flags = format("%x", flags);
  Request request(kName.type);
  request.at(60).u32(node).u16(uint16_t(kind)).at(68).u32(flags).u16(80).u16(80).at(80);
  const Reply reply = ask(connection, kName, std::move(request), {node, uint16_t(kind), shown_flags.c_str()});
  return std::string(reply.bytes(reply.u16(74), reply.u16(76)));
}

}  // namespace qvx::css

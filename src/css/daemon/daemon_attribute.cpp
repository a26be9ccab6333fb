#include "css/daemon/daemon_attribute.h"

#include "css/daemon/ask.h"

namespace qvx::css {
namespace {

/// Where the reply is to lie, for those attributes that say it.
Request request_for(uint16_t type, Attribute attribute) {
  Request request(type);
  request.u32(uint32_t(attribute));
  switch (attribute) {
    case Attribute::node:
    case Attribute::fencing_done:
      break;
    case Attribute::cluster_id:
      request.u16(2);
      break;
    default:
      request.u16(2).u16(64);
  }
  request.at(64);
  return request;
}

}  // namespace

Reply ask_for(Connection& daemon, Attribute attribute, const char* function) {
  static constexpr Outcome kOutcomes[] = {{kNegativeStatus, CLSSRET_COMM}, {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Outcome kInfoOutcomes[] = {
      {kNotSupported, CLSSRET_NOTSUPPORTED, 0, "%s: Functionality not supported\n"},
      {kNegativeStatus, CLSSRET_COMM},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kAttribute{kReadAttribute, "%s: RPC failed rc %d\n", kOutcomes};
  static constexpr Question kInfo{kReadAttribute, "%s: RPC failed rc %d\n", kInfoOutcomes};

  const Question& question = attribute == Attribute::interconnect_info ? kInfo : kAttribute;
  return ask(daemon, question, request_for(question.type, attribute), {function});
}

}  // namespace qvx::css

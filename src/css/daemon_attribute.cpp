/*
 * Asks the daemon for one attribute with a request of type 24; the outcome table turns a negative
 * status into CLSSRET_COMM and any other into success.
 */
#include "css/daemon_attribute.h"

#include "css/ask.h"

namespace qvx::css {

Reply ask_for(Connection& daemon, Attribute attribute, const char* function) {
  static constexpr Outcome kOutcomes[] = {{kNegativeStatus, CLSSRET_COMM}, {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kAttribute{24, "%s: RPC failed rc %d\n", kOutcomes};

  Request request(kAttribute.type);
  request.u32(uint32_t(attribute)).u16(2).u16(attribute == Attribute::cluster_id ? 0 : 64);
  return ask(daemon, kAttribute, std::move(request), {function});
}

}  // namespace qvx::css

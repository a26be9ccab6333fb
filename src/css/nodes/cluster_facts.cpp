#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/daemon/daemon_attribute.h"
#include "platform/text.h"
#include "qvx/clsss_votedisk.h"

// What the daemon knows of the cluster as a whole.

using namespace qvx;
using namespace qvx::css;

namespace {

/// Asks for a number.
uint32_t get(clsssctx* context, Attribute attribute, const char* function, uint32_t* value, uint32_t flags) {
  return on<Context>(context, [&](Context& found) {
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "%s: no flags supported, flags 0x%x", function, flags);
    if (!value) throw Failure(CLSSRET_BADARG);
    *value = ask_for(found.global->daemon(), attribute, function).u32(kAttributeAt);
  });
}

}  // namespace

uint32_t clsssGetClusterGUID(clsssctx* context, char* buffer, uint32_t* length, uint32_t flags) {
  return on<Context>(context, [&](Context& found) -> uint32_t {
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clsssGetClusterGUID: no flags supported, flags 0x%x", flags);
    if (!length || (!buffer && *length > 0)) return CLSSRET_BADARG;
    const Reply reply = ask_for(found.global->daemon(), Attribute::cluster_id, __func__);
    const std::string_view id = reply.text(kAttributeAt);
    const uint32_t room = std::exchange(*length, uint32_t(id.size() + 1));
    if (room > id.size()) {
      put(buffer, room, id);
      return CLSSRET_SUCCESS;
    }
    CSS_TRACE(2, "clsssGetClusterGUID: Buffer too short, length required is %d\n", int(*length));
    return CLSSRET_TOOSMALL;
  });
}

uint32_t clsssrecoverytime(clsssctx* context, uint32_t* seconds, uint32_t flags) {
  const uint32_t code = get(context, Attribute::recovery_time, __func__, seconds, flags);
  if (code == CLSSRET_SUCCESS) *seconds /= 1000;
  return code;
}

uint32_t clsssvendorclustermanager(clsssctx* context, uint32_t* is_used, uint32_t flags) {
  const uint32_t code = get(context, Attribute::vendor_manager, __func__, is_used, flags);
  if (code == CLSSRET_SUCCESS) {
    CSS_TRACE(2, "clsssvendorclustermanager: Vendor cluster manager is %s",
              *is_used ? "present and in use" : "not present");
  }
  return code;
}

/*
 * Registers the caller in an agent group: `clsssattrib` supplies the size, then `clssgsreg` joins
 * with it as any member.
 */
#include "css/groups/agent_group.h"

#include "css/daemon/trace.h"
#include "qvx/clsss_maintenance.h"

namespace qvx::css {

uint32_t join(const AgentGroup& group, clsssctx* context, clssgsgrp** handle) {
  constexpr uint32_t kMemberLimit = 9;
  uint32_t size = 0, member = CLSSGS_ANY_MEMBER;
  // Without the size no registration is tried, and the code goes straight to the caller.
  if (const uint32_t code = clsssattrib(nullptr, context, kMemberLimit, &size)) {
    CSS_TRACE(0, "%s: failed to call clsssattrib %d\n", group.function, int(code));
    return code;
  }
  const uint32_t code =
      clssgsreg(nullptr, context, handle, group.name, &member, nullptr, 0, nullptr, 0, &size, group.flags);
  if (code != CLSSRET_SUCCESS)
    CSS_TRACE(0, "%s: registration of %s failed - %d\n", group.function, group.word, int(code));
  return code;
}

}  // namespace qvx::css

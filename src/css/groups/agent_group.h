#pragma once

#include "qvx/clssgs.h"

namespace qvx::css {

/// A group in which the daemon speaks to agents.
struct AgentGroup {
  const char* name;
  uint32_t flags;
  const char* function;  ///< the exported one that joins it, for traces
  const char* word;      ///< what traces call the group
};

/// Joins it as any member. Answers a code.
uint32_t join(const AgentGroup& group, clsssctx* context, clssgsgrp** handle);

}  // namespace qvx::css

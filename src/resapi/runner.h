#pragma once

#include "resapi/display.h"
#include "resapi/entity.h"
#include "resapi/message.h"
#include "resapi/reply.h"

namespace qvx::resapi {

/// What a reply is made of.
enum class ReplyKind {
  outcomes,     // a code for each entity
  entities,     // entities with their attributes
  permissions,  // both
  nodes,        // what each node answered
};

/// Sends a request with the caller's identity and puts the reply into `results`; `names` are those that
/// were asked for, and `entity_kind` is that of the entities it describes. Answers the result of the request.
uint32_t clsvorelcmd_doAPI2(clsvorel_ctx* context, Message request, const Display& display, ReplyKind kind,
                            const Names& names, clsvorel_reslist* results,
                            uint32_t entity_kind = CLSVOREL_RESOURCE);

/// The runner of requests whose scripts produce output: everything is shown, nothing kept.
uint32_t clsvorelcmd_doAPI(clsvorel_ctx* context, Message request, const Display& display,
                           const Names& names);

}  // namespace qvx::resapi

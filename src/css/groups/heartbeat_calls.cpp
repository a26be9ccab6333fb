/*
 * Requests heartbeats from the daemon and takes those that arrive into the caller's record.
 * Registration joins an agent group and sends the request over its connection; a check then finds
 * the group through the handle in the record and reads from the same connection.
 */
#include <algorithm>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/daemon/language.h"
#include "css/groups/agent_group.h"
#include "css/groups/group.h"
#include "css/groups/heartbeat.h"

using namespace qvx;
using namespace qvx::css;

namespace {

/// Deals with one message. CLSSRET_24 when the local time was set back. Throws Failure when the daemon sends
/// no more heartbeats.
uint32_t take(clssgsheartbeat& last, const Reply& message, uint32_t* reason) {
  CSS_TRACE(2, "clssgsCheckHeartbeat: got msg type %d", message.type());
  if (message.type() == kHeartbeatsEnd) {
    if (reason) *reason = message.u32(56);
    throw Failure(CLSSRET_NOMSG);
  }
  // Other messages change nothing in the record, but they still count as a message taken.
  if (message.type() != kHeartbeat) return CLSSRET_SUCCESS;
  // The caller's flag chooses between filling and updating the record. It is read here and not
  // cleared.
  if (!(last.flags & CLSSGS_HB_FIRST)) return clssgsHBProcess(last, Heartbeat(message), Clocks::now());
  begin_heartbeats(last, Heartbeat(message), Clocks::now());
  return CLSSRET_SUCCESS;
}

}  // namespace

uint32_t clssgsRegHeartbeat(clsssctx* context, clssgsgrp** group) {
  constexpr AgentGroup kHeartbeats{"#CSS_CLSSHB", 0x0c0001b0, "clssgsRegHeartbeat", "HB"};
  if (const uint32_t code = join(kHeartbeats, context, group)) return code;
  const uint32_t sent = on<Group>(*group, [](Group& found) { found.connection().send(Request(kHeartbeat)); });
  if (sent == CLSSRET_SUCCESS) return sent;
  CSS_TRACE(0, "clssgsRegHeartbeat: request of HB failed - %d\n", int(sent));
  return CLSSRET_FAILURE;
}

/// Whatever ends the call, all that is there has been taken before: with an old heartbeat the daemon would
/// seem stuck.
uint32_t clssgsCheckHeartbeat(clsssctx* handle, clssgsheartbeat* last, uint8_t once, uint32_t* reason) {
  return on<Context>(handle, [&](Context&) {
    if (!last) throw Failure(CLSSRET_BADARG);
    const auto group = look_up<Group>(last->group);
    const bool is_first = last->flags & CLSSGS_HB_FIRST, is_once = is_first || once & 1;
    std::optional<uint32_t> result;
    for (;;) {
      Connection& connection = group->connection();
      // A waiting call blocks until a result is there, then goes on without waiting to empty the
      // connection.
      const Deadline deadline = is_once || result ? deadline_after(0) : Deadline::never();
      std::optional<Reply> message;
      const uint32_t code = code_of([&] {
        message = is_first ? connection.receive(kHeartbeat, deadline) : connection.receive_any(deadline);
        if (!message) throw Failure(CLSSRET_NOMSG);
      });
      CSS_TRACE(2, "clssgsCheckHeartbeat: got event rc=%d", int(code));
      // An empty connection is a good end once something was taken; a single check that finds
      // nothing fails with CLSSRET_NOMSG.
      if (code == CLSSRET_NOMSG && result) return *result;
      must(code);
      const uint32_t taken = take(*last, *message, reason);
      // Ordinary heartbeats set no result in a waiting call, so it keeps waiting. The maximum
      // keeps CLSSRET_24 when a later message is harmless.
      if (is_once || taken) result = std::max(result.value_or(CLSSRET_SUCCESS), taken);
    }
  });
}

#include "css/groups/group_requests.h"

#include "css/daemon/ask.h"
#include "css/daemon/calls.h"

namespace qvx::css {
namespace {

[[noreturn]] void refuse_join(const Registration& group, int32_t status) {
  const char* const name = group.name.c_str();
  const int member = int(group.member);
  switch (status) {
    case kShuttingDown:
      CSS_FAIL(CLSSRET_SHUTDOWN, "clssgsGroupJoin: CSS shutting down. Join refused.\n");
    case kFull:
      if (group.member == Registration::kAnyMember)
        CSS_FAIL(CLSSRET_RANGE, "clssgsGroupJoin: full group(%s)\n", name);
      CSS_FAIL(CLSSRET_RANGE, "clssgsGroupJoin: member number out of range(%d)\n", member);
    case kInternalError:
      CSS_FAIL(CLSSRET_BUSY, "clssgsGroupJoin: server busy(%s/%d)\n", name, member);
    case kInUse:
      CSS_FAIL(CLSSRET_INUSE, "clssgsGroupJoin: member in use group(%d/%s)\n", member, name);
    default:
      CSS_FAIL(CLSSRET_FAILURE, "clssgsGroupJoin: bad server response(%d)\n", status);
  }
}

}  // namespace

std::optional<Reply> clssgsGroupGetStatus(Registration& group, Deadline deadline) {
  std::optional<Reply> event;
  uint32_t code = CLSSRET_SUCCESS;
  try {
    event = group.connection().receive(kGroupEvent, deadline);
  } catch (const Failure& failure) {
    code = failure.code;
  }
  if (code == CLSSRET_SHUTDOWN || (event && event->status() == kShuttingDown))
    CSS_FAIL(CLSSRET_SHUTDOWN, "clssgsGroupGetStatus: CSS shutting down.\n");
  if (code != CLSSRET_SUCCESS) {
    CSS_FAIL(CLSSRET_8, "clssgsGroupGetStatus:  communications failed (%d/%d/%d)\n", int(CLSSRET_8),
             int(code), -1);
  }
  if (event) {
    CSS_TRACE(2, "clssgsGroupGetStatus: event %d, mc %d, mm %d, inc %d\n", int(event->u32(kEventType)),
              int(event->u32(kEventMembers)), int(event->u32(kEventMaster)),
              int(event->u32(kEventIncarnation)));
  }
  return event;
}

Reply clssgsGroupJoin(Registration& group, uint32_t flags, std::string_view private_data,
                      std::string_view public_data) {
  const char* const name = group.name.c_str();
  CSS_TRACE(3, "clssgsGroupJoin: group(%s) prisz(%d) pubsz(%d) mbrno(%d)\n", name, int(private_data.size()),
            int(public_data.size()), int(group.member));
  for (;;) {
    Reply reply = group.join(flags, private_data, public_data);
    if (reply.status() == kDone) {
      CSS_TRACE(3, "clsssGroupJoin: Successful join, grk %s master %d, incarn %d, count %d\n", name,
                int(group.at_join.master), int(group.at_join.incarnation), int(group.at_join.members));
      return reply;
    }
    if (reply.status() != kNotActiveYet) refuse_join(group, reply.status());
    CSS_TRACE(0, "clssgsGroupJoin: CSS has not reached ACTIVE stateRegistration is not yet safe. Retrying\n");
    surroundings.sleep(1000);
    group.reconnect();
  }
}

void clssgsUpdateGroupProperty(Registration& group, GroupProperty property, std::string_view value,
                               uint32_t extra, bool waits) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kRejected, CLSSRET_NOTSUPPORTED},
      {kNotFound, CLSSRET_NOTFOUND},
      {kShuttingDown, CLSSRET_SHUTDOWN},
      {kOtherStatus, CLSSRET_COMM, 0, "clssgsUpdateGroupProperty: %s group %s type %d error, status %d\n",
       Tell::status_last}};
  constexpr uint16_t kFixedSize = 76;

  const char* const scope = group.is_local ? "local" : "global";
  CSS_TRACE(3, "clssgsUpdateGroupProperty: group(%s), member(%u), property(%d), propertysize(%u)",
            group.name.c_str(), group.member, int(property), unsigned(value.size()));
  Request request(kSetGroupProperty);
  request.size(kFixedSize + value.size()).u16(1).u32(uint32_t(property)).u32(waits ? 2 : 3);
  request.u16(kFixedSize).size(value.size()).u32(extra).bytes(value);
  if (!waits) {
    const uint32_t code = code_of([&] { group.connection().send(std::move(request)); });
    if (code == CLSSRET_SUCCESS) return;
    CSS_FAIL(CLSSRET_COMM, "clssgsUpdateGroupProperty: %s group(%s) send failure, rc(%d)", scope,
             group.name.c_str(), int(code));
  }
  int32_t status;
  try {
    status = group.connection().call(std::move(request)).status();
  } catch (const Failure& failure) {
    CSS_FAIL(failure.code, "clssgsUpdateGroupProperty: %s group %s RPC failure, rc(%d)", scope,
             group.name.c_str(), int(failure.code));
  }
  must(code_for(status, kOutcomes, {scope, group.name, uint32_t(property)}));
}

std::string data_value(std::string_view data) {
  if (data.size() > UINT16_MAX) throw Failure(CLSSRET_BADARG);
  return WireWriter().number<uint16_t>(uint16_t(data.size())).bytes(data).zeros(6).take();
}

std::string member_value(uint32_t member, uint32_t word) {
  return WireWriter().number<uint32_t>(member).number<uint32_t>(word).take();
}

Reply ask_for_private_data(Registration& group) {
  static constexpr Outcome kOutcomes[] = {
      {kNegativeStatus, CLSSRET_COMM, 0, "clssgsgrppridata: bad response message status (%d)\n",
       Tell::status_first},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kRead{kReadGroupData, "clssgsgrppridata: RPC failure, rc %d\n", kOutcomes};

  CSS_TRACE(2, "clssgsgrppridata: group(%s)\n", group.name.c_str());
  Request request(kRead.type);
  request.u32(uint32_t(DataKind::group_private)).at(62).u16(72).at(72);
  return ask(group.connection(), kRead, std::move(request));
}

std::string_view data_in(const Reply& reply) { return reply.bytes(reply.u16(56), reply.u32(64)); }

}  // namespace qvx::css

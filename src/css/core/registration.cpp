/*
 * Carries a registration from its connection through the join to the leave. The constructor or
 * reconnect() provides the connection, join() sends the request and fills the fields from the
 * reply, and leave() sends the exit request and closes the connection. `is_joined_` alone decides
 * whether there is anything to leave. A join that runs out of time hands its connection to the
 * context's late joins, which leaves this object without one.
 */
#include "css/core/registration.h"

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/daemon/time_limit.h"
#include "platform/thread_id.h"

namespace qvx::css {
namespace {

constexpr size_t kNameField = 256;

}  // namespace

Request exit_request(Registration::Kind kind, uint32_t member, uint32_t flags) {
  // Only the two lowest flags get through: 7 is sent as 0x10003.
  Request request(kLeave);
  request.u32(uint32_t(kind)).u32(member).u32(0x10000 | (flags & 3)).u16(80).u16(2).at(80);
  return request;
}

Registration::Registration(std::shared_ptr<Context> of, Kind kind, std::string name)
    : context(std::move(of)), kind(kind), name(std::move(name)), owner(lasting_thread_id()) {
  // Without a connected process `connection_` stays null, and the trouble shows only when
  // connection() throws CLSSRET_COMM.
  if (!context->global->is_connected()) return;
  try {
    connection_ = context->global->connect_further();
  } catch (const Failure& failure) {
    CSS_FAIL(CLSSRET_COMM, "clsssCommonClientInit: Failure at connect, ret (%d)\n", int(failure.code));
  }
}

Registration::~Registration() { leave(); }

void Registration::reconnect() {
  // Both checks come before the reset, so a throw from them leaves the old connection in place.
  if (context->has_ended()) throw Failure(CLSSRET_BADARG);
  Patience::begin_anew();
  TimeLimit::check();
  connection_.reset();
  try {
    connection_ = context->global->connect_further();
  } catch (const Failure& failure) {
    // The failure is only traced. `connection_` is null then, so the next join ends with
    // CLSSRET_COMM.
    CSS_TRACE(0, "clsssCommonClientRetry: Failure at connect - %d\n", int(failure.code));
  }
}

Connection& Registration::connection() const {
  if (!connection_) throw Failure(CLSSRET_COMM);
  return *connection_;
}

Reply Registration::join(uint32_t flags, std::string_view private_data, std::string_view public_data) {
  is_local = flags & kLocal;
  Request request(kJoin);
  request.u32(uint32_t(kind)).u32(flags).u32(member);
  // A name longer than 256 bytes is cut for the daemon, while `name` keeps all of it.
  request.bytes(std::string_view(name).substr(0, kNameField)).at(324);
  request.size(private_data.size()).size(public_data.size()).u32(context->global->node).at(348);
  request.bytes(private_data).bytes(public_data);
  Reply reply = [&] {
    LateJoins& late_joins = context->global->late_joins;
    // Waiting for the answers to earlier joins uses up the same limit as this join.
    if (const Deadline limit = TimeLimit::current(); !limit.is_never()) late_joins.await_answers(limit);
    try {
      return connection().call(std::move(request));
    } catch (const Failure& failure) {
      CSS_TRACE(0, "clsssCommonClientJoin: RPC failure, rc %d\n", int(failure.code));
      if (failure.code == CLSSRET_NOMSG) late_joins.add(std::move(connection_), kind);
      throw;
    }
  }();
  if (reply.status() != kDone) return reply;
  // A reply too short to hold the number leaves `member` as it was asked for.
  if (reply.all().size() >= kJoinedMember + sizeof member) member = reply.u32(kJoinedMember);
  is_joined_ = true;  // from here on another thread may end this, and names the member
  at_join = {.incarnation = reply.u32(kJoinedIncarnation),
             .members = reply.u32(kJoinedMembers),
             .master = reply.u32(kJoinedMaster)};
  const uint32_t heartbeat = reply.u32(kJoinedHeartbeat);
  unique = {reply.u32(kJoinedUnique), reply.u32(kJoinedUnique + 4)};
  CSS_TRACE(3, "clsssCommonClientJoin: Successful join, grk %s master %d, incarn %d, count %d, hbt %d\n",
            name.c_str(), int(at_join.master), int(at_join.incarnation), int(at_join.members),
            int(heartbeat));
  // The daemon has let the member in by now. As `is_joined_` is already set, the destructor still
  // leaves when this throws.
  if (reply.u32(kJoinedKind) != uint32_t(kind)) {
    CSS_FAIL(CLSSRET_FAILURE, "clsssCommonClientJoin: Invalid msg grkh type %d\n",
             int(reply.u32(kJoinedKind)));
  }
  return reply;
}

uint32_t Registration::leave(uint32_t flags) noexcept {
  // The exchange lets one caller through, however many threads come here. The others get success
  // at once, though the first may still be waiting for the daemon.
  if (!is_joined_.exchange(false)) return CLSSRET_SUCCESS;
  const uint32_t code = code_of_vital([&] { ask_to_leave(flags); });
  connection_->close();  // other threads may still wait there
  return code;
}

void Registration::ask_to_leave(uint32_t flags) {
  // The first row that fits is taken, so kOtherStatus has to stay last.
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kInvalidMember, CLSSRET_NOACCESS},
      {kOtherStatus, CLSSRET_COMM, 0, "clsssCommonClientExit: bad status, status %d\n", Tell::status_first}};
  static constexpr Question kQuestion{kLeave, "clsssCommonClientExit: RPC failure, rc %d\n", kOutcomes};

  try {
    ask(*connection_, kQuestion, exit_request(kind, member, flags), {}, context->leave_by());
  } catch (const NotSent&) {  // another thread's request waits for the daemon, too
    // Nobody waits for a reply to this one. The exception goes on, so that leave() answers its
    // code and closes the connection.
    connection_->send(exit_request(kind, member, flags).unanswered());
    throw;
  }
}

}  // namespace qvx::css

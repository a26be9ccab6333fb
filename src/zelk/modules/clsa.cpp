/*
 * Holds back a finished connect or accepted link until a handshake over that same connection has
 * shown who the peer is, then completes it with the outcome. zelkmodClsaCompleteRequest catches
 * the connection, zelkmodClsaAuthInit parks it in `held`, and the handshake begins at once or when
 * an account lookup has ended. Incoming messages go through take_message, which moves the state
 * from start over ready to done. Failures, the time limit and a disconnect meet in
 * zelkmodClsaRetireRequest, which completes the held request once. The caller's own messages pass
 * when the state is done.
 */
#include "zelk/modules/clsa.h"

#include <cerrno>
#include <cstring>
#include <new>

#include "msg/frame.h"
#include "platform/text.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/modules/rows.h"
#include "zelk/transport/peer.h"

namespace qvx::zelk {
namespace {

constexpr uint32_t kLongestMessage = 1024;  ///< of the handshake

// The values begin at 1, so index 0 has an empty name. State 3 gives "zelkmodClsaAuthStateReady
// (3)".
std::string state_text(zelkmodClsaAuthState state) {
  constexpr const char* kNames[] = {"", "Init", "Start", "Ready", "Done"};
  return format("zelkmodClsaAuthState%s (%u)", kNames[uint32_t(state)], uint32_t(state));
}

// The result is the index into the table and must lie between 0 and 10.
std::string result_text(uint32_t result) {
  constexpr const char* kNames[] = {"clsaretSUCC",    "clsaretAUTHORIZE", "clsaretAUTH",   "clsaretBADPARM",
                                    "clsaretPROTERR", "clsaretNETFAIL",   "clsaretREJECT", "clsaretTIMEOUT",
                                    "clsaretOSD",     "clsaretBUF2SHORT", "clsaretFAIL"};
  return format("%s (%u)", kNames[result], result);
}

/// Refuses when a step of the handshake has failed.
void check(const WorkAt& at, const Module& module, const char* failure, uint32_t result,
           const slosError& error) {
  // Three results aren't failures: the handshake goes on, asks for a decision about the peer, or
  // has finished. take_message tells them apart afterwards.
  if (result == clsaretSUCC || result == clsaretAUTHORIZE || result == clsaretAUTH) return;
  if (error.category) {
    ZELK_WRITE(trace_os_error, at.work, kFieldClsa, 2, at.site, int(error.oserr), error.operation,
               error.other);
  }
  // Callers count on refuse not returning, and go on as if the step had succeeded.
  refuse(at, result == clsaretREJECT ? zelkretAuthReject : zelkretAuthFail, "%s ret %s, endp %s", failure,
         result_text(result).c_str(), module.owner.text().c_str());
}

/// Ends the handshake, and lets the connection's request go on with its outcome.
void zelkmodClsaRetireRequest(Work& work, Module& module, uint32_t code, int error = 0) {
  auto& end = module.get<zelkmodClsaEndpData>();
  // Taking the pointer out makes the first outcome the one that counts. When the timer fires after
  // a success, or a disconnect follows a failure, `held` is null and the call does nothing.
  Request* const held = std::exchange(end.held, nullptr);
  if (!held) return;
  if (end.handshake) {
    ZELK_TRACE(work, kFieldClsa, 5, "[clsa] clsaterm, clsactx %p, endp %s",
               static_cast<void*>(end.handshake.get()), module.owner.text().c_str());
    end.handshake.reset();
  }
  held->code = code;
  held->error = error;
  ZELK_TRACE(work, kFieldClsa, 4, "[clsa]  Completed %s for endp %s",
             held->type == RequestType::connect ? "connect" : "accept link", module.owner.text().c_str());
  zelkobj_completeRequest(work, module, *held);
}

/// Sends a message of the handshake, which the module's own request keeps.
bool zelkmodClsaSendFn(Module& module, std::string& message) {
  // The handshake calls this back without a Work, so one is made here. A failure to send is
  // returned as false and doesn't leave as an exception.
  Endpoint& endpoint = endpoint_of(module);
  Work work(*endpoint.context().library);
  std::memcpy(message.data() + offsetof(clscmsghdr, flags), &kHandshake, sizeof kHandshake);
  Request* request = nullptr;
  const Outcome outcome = attempt([&] {
    request = &endpoint.add_request(RequestType::send, &module);
    // The bytes move into the request so that they live as long as it does. The pointer is taken
    // after the move, because a short string may keep its characters inside the object, and moving
    // it changes their address.
    request->owned = std::move(message);
    request->data = request->owned.data();
    request->length = uint32_t(request->owned.size());
    pass_down<&Operations::send>(work, module, *request);
  });
  if (!outcome.code) return true;
  ZELK_TRACE_CODE(work, kFieldClsa, 2, outcome.code, "failed to send on endp %s", endpoint.text().c_str());
  // Null when add_request itself has failed; then there is nothing to retire.
  if (request) endpoint.retire_request(work, *request);
  return false;
}

/// No caller sees a connection that waits here, so none could end one whose peer says nothing.
void limit_time(Module& module) {
  Endpoint& endpoint = endpoint_of(module);
  const auto timeout = std::chrono::milliseconds(module.get<zelkmodClsaEndpData>().timeout);
  // Nothing here withdraws the reminder when the handshake ends sooner; it then finds no held
  // request. With the default of 30000 it comes after 30 seconds.
  endpoint.context().remind(endpoint, Deadline::after(timeout), [&module](Work& work, Endpoint&) {
    zelkmodClsaRetireRequest(work, module, zelkretTimeout);
  });
}

/// The peer is known: it's accepted when it has answered for itself. Without a challenge there is nothing to
/// compare.
void accept_peer(Work& work, Module& module) {
  auto& end = module.get<zelkmodClsaEndpData>();
  const std::string& user = end.handshake->peer_user();
  const bool is_itself = end.handshake->peer_is_itself();
  // The handshake is told the decision before a refusal leaves this method, so it hears of a
  // negative one too.
  const uint32_t result = end.handshake->decide(is_itself);
  if (!is_itself) {
    refuse(work, zelkretAuthFail, "user %s has answered for the peer of endp %s", user.c_str(),
           module.owner.text().c_str());
  }
  check(work, module, "failuring during clsaauthset", result, {});
  // Stored after both checks, so "userName" stays empty for a peer that was turned down. A copy is
  // needed, as `user` may refer into the handshake, which zelkmodClsaRetireRequest destroys.
  end.user = user;
  end.state = zelkmodClsaAuthState::ready;
}

// Feeds one message to the handshake and acts on its answer. clsaretAUTHORIZE leads to accept_peer
// and leaves the request held, clsaretAUTH ends the handshake, and clsaretSUCC just waits for the
// next message.
void take_message(Work& work, Module& module, std::string_view message) {
  auto& end = module.get<zelkmodClsaEndpData>();
  slosError error{};
  const uint32_t result = end.handshake->take(&error, message);
  check(work, module, "failuring during clsaauthmsg", result, error);
  if (result == clsaretAUTHORIZE) accept_peer(work, module);
  if (result != clsaretAUTH) return;
  // State and limit change before the request is completed, because the caller may send as soon as
  // it hears of the connection, and zelkmodClsaSend refuses in other states.
  end.state = zelkmodClsaAuthState::done;
  endpoint_of(module).longest_message = 0;
  zelkmodClsaRetireRequest(work, module, zelkretSuccess);
}

bool believes_only_trusted(Module& module) { return endpoint_of(module).creation_flags & kOnlyTrusted; }

/// Any user can take the name or the port of a daemon that isn't running.
void check_server(Work& work, Module& module, const Account& server) {
  if (!believes_only_trusted(module) || server.is_trusted) return;
  if (server.error == ENOMEM) throw std::bad_alloc();  // which says nothing of the server
  // The number is kUnknownPeer when peer_user could not name an account. That passes if
  // is_peer_elsewhere confirms it; otherwise the peer is refused like an untrusted account.
  if (server.number == Handshake::kUnknownPeer && is_peer_elsewhere(work, endpoint_of(module))) return;
  refuse(work, zelkretAuthFail, "a stranger listens in the place of a daemon, endp %s",
         module.owner.text().c_str());
}

void begin_handshake(Work& work, Module& module, const Account& peer) {
  auto& end = module.get<zelkmodClsaEndpData>();
  // The lookup's callback, the reminder and a direct call can all lead here. The first that finds
  // a held request and no handshake does the work; later ones return.
  if (!end.held || end.handshake) return;
  const Outcome outcome = attempt([&] {
    check_server(work, module, peer);
    end.handshake = std::make_unique<Handshake>(
        [&module](std::string& message) { return zelkmodClsaSendFn(module, message); });
    end.handshake->expect(peer, connection_ends(work, endpoint_of(module)));
    ZELK_TRACE(work, kFieldClsa, 5, "regular clsa mode, modEndp clsa auth state %s, endp %s",
               state_text(end.state).c_str(), module.owner.text().c_str());
    slosError error{};
    const char* const repository = end.repository ? end.repository->c_str() : nullptr;
    // No deadline is given here: on the accepting side limit_time has been counting since the
    // request was held.
    const uint32_t result = end.handshake->start(&error, repository, Deadline::never());
    check(work, module, "failed on clsaauthstart", result, error);
    // A message that came during the lookup is taken now, as if it had just arrived. Emptying
    // `early` first keeps it from being taken twice.
    if (const auto message = std::exchange(end.early, std::nullopt)) take_message(work, module, *message);
  });
  if (outcome.code) zelkmodClsaRetireRequest(work, module, outcome.code, outcome.error);
}

void begin_when_known(Work& work, Module& module) {
  const auto& peer = module.get<zelkmodClsaEndpData>().peer;
  // `peer` must hold a lookup, which look_up_peer sees to. While that is unfinished nothing
  // happens, and a later call tries again.
  if (peer->has_ended()) begin_handshake(work, module, peer->account());
}

/// A server that goes into the background hears nothing of what it was looking up, and nothing tells the
/// endpoint of that. So it looks each second, as long as it waits.
void look_after_lookup(Module& module) {
  Endpoint& endpoint = endpoint_of(module);
  const auto look = [&module](Work& work, Endpoint&) {
    begin_when_known(work, module);
    auto& end = module.get<zelkmodClsaEndpData>();
    // The chain of reminders ends here once the handshake has begun or the held request has been
    // completed.
    if (!end.held || end.handshake) return;
    // Without a next reminder the connection might wait for good, so a failure to set one up ends
    // it.
    const Outcome outcome = attempt([&] {
      end.peer->begin_anew();
      look_after_lookup(module);
    });
    if (outcome.code) zelkmodClsaRetireRequest(work, module, outcome.code, outcome.error);
  };
  endpoint.context().remind(endpoint, Deadline::after(std::chrono::seconds(1)), look);
}

/// Asks who a peer is that will be challenged or has to be trusted. The handshake begins when that is known:
/// nobody waits for it with the endpoint's lock.
void look_up_peer(Work& work, Module& module, uid_t user) {
  const auto begin = [&module](Work& work, Endpoint&) { begin_when_known(work, module); };
  // The lookup may outlast the endpoint, so its callback keeps the id and not a reference, and
  // does nothing when the id is no longer found. The action is prepared here and entrusted to the
  // endpoint later.
  const auto tell = [endpoint = module.owner.id, action = std::list<Action>{begin}]() mutable {
    if (const Use use = ObjectTable::find(endpoint)) static_cast<Endpoint&>(*use.get()).entrust(action);
  };
  const auto wanted =
      believes_only_trusted(module) ? AccountLookup::Wanted::trust : AccountLookup::Wanted::name;
  module.get<zelkmodClsaEndpData>().peer.emplace(user, wanted, tell);
  // The lookup may have ended already; then the handshake begins within this call and no reminder
  // is set.
  begin(work, endpoint_of(module));
  if (!module.get<zelkmodClsaEndpData>().peer->has_ended()) look_after_lookup(module);
}

void zelkmodClsaAuthInit(Work& work, Module& module, Request& connection) {
  auto& end = module.get<zelkmodClsaEndpData>();
  // The request is pending and held before the steps that can fail, since zelkmodClsaRetireRequest
  // reports their failure by completing it.
  zelkRequestMarkPendingF(work, module, connection);
  end.held = &connection;
  end.state = zelkmodClsaAuthState::start;
  const Outcome outcome = attempt([&] {
    if (connection.type == RequestType::accept_link) limit_time(module);
    const std::optional<uid_t> user = peer_user(work, endpoint_of(module));
    // A lookup needs a user and a reason, either a challenge or the demand for trust. Otherwise
    // the handshake begins at once with the bare number, or with kUnknownPeer when there is none.
    if (user && (end.repository || believes_only_trusted(module))) return look_up_peer(work, module, *user);
    begin_handshake(work, module, Account{user.value_or(Handshake::kUnknownPeer)});
  });
  if (outcome.code) zelkmodClsaRetireRequest(work, module, outcome.code, outcome.error);
}

/// Until the handshake has ended, all that comes belongs to it. What follows a failure is dropped.
void zelkmodClsaCompleteRecv(Work& work, Module& module, Request& request) {
  auto& end = module.get<zelkmodClsaEndpData>();
  if (end.state == zelkmodClsaAuthState::done) return zelkobj_completeRequest(work, module, request);
  const Outcome outcome = attempt([&] {
    // The view points into the request's memory. What has to outlast the request is copied into
    // `early` before the request is retired below.
    const std::string_view message(request.bytes(), request.moved);
    if (!end.held) return;
    if (end.handshake) return take_message(work, module, message);
    // One message may come before the handshake begins; a second one fails the connection.
    if (end.early) refuse(work, zelkretAuthFail, "endp %s speaks out of turn", module.owner.text().c_str());
    end.early = message;
  });
  endpoint_of(module).retire_request(work, request);
  if (outcome.code) zelkmodClsaRetireRequest(work, module, outcome.code, outcome.error);
}

/// A peer that leaves in the middle of it has not proved itself.
void judge_loss(const Work& work, const Module& module, Request& request) {
  const auto state = module.get<zelkmodClsaEndpData>().state;
  // In state start, zelkretConnectionLost becomes zelkretAuthFail. In init no handshake had begun,
  // and in done the peer had proved itself, so there the code stays.
  const bool is_lost = request.code == zelkretConnectionLost || request.code == zelkretConnectionInvalid ||
                       request.code == zelkretConnectionFailed;
  if (!is_lost || (state != zelkmodClsaAuthState::start && state != zelkmodClsaAuthState::ready)) return;
  request.code = zelkretAuthFail;
  ZELK_TRACE(work, kFieldClsa, 5, "Connection lost during clsaauth state %s, endp %s",
             state_text(state).c_str(), module.owner.text().c_str());
}

// Losses are judged first, so that the changed code is what goes up. A successful connect,
// accepted link or receive is taken over by this module; failures, sends and accepts go straight
// up.
void zelkmodClsaCompleteRequest(Work& work, Module& module, Request& request) {
  ZELK_TRACE(work, kFieldClsa, 4, "[clsa]  stared for req %s", request_text(request).c_str());
  judge_loss(work, module, request);
  if (request.code == zelkretSuccess) {
    const bool is_new = request.type == RequestType::connect || request.type == RequestType::accept_link;
    if (is_new) return zelkmodClsaAuthInit(work, module, request);
    if (request.type == RequestType::receive) return zelkmodClsaCompleteRecv(work, module, request);
    if (request.type == RequestType::accept)
      ZELK_TRACE(work, kFieldClsa, 4, "[clsa]  Completed accept for endp %s", module.owner.text().c_str());
  }
  zelkobj_completeRequest(work, module, request);
}

// -----------------------------------------------------------------------------------------------------------

void zelkmodClsaCreate(Work& work, Module& module, const char* name) {
  endpoint_of(module).longest_message = kLongestMessage;
  pass_down<&Operations::create>(work, module, name);
}

// An endpoint made from another takes over its settings. State, user and handshake belong to a
// single connection and aren't copied.
void zelkmodClsaInit(Work&, Module& module, Module* source) {
  endpoint_of(module).longest_message = kLongestMessage;
  if (source) {
    auto& end = module.get<zelkmodClsaEndpData>();
    end.repository = source->get<zelkmodClsaEndpData>().repository;
    end.timeout = source->get<zelkmodClsaEndpData>().timeout;
  }
}

/// The caller's messages would mix with the handshake, and reach a peer that has proved nothing.
void zelkmodClsaSend(Work& work, Module& module, Request& request) {
  // The handshake's own messages don't come through here: zelkmodClsaSendFn passes them straight
  // down, or they would be refused as well.
  const auto state = module.get<zelkmodClsaEndpData>().state;
  if (state != zelkmodClsaAuthState::done) {
    refuse(work, zelkretConnectionInvalid, "cannot perform send on unconnected endp %s",
           module.owner.text().c_str());
  }
  pass_down<&Operations::send>(work, module, request);
}

void zelkmodClsaDisconnect(Work& work, Module& module) {
  // Comes first, so that a waiting connection ends with zelkretAuthFail and not with a code from
  // the layers below.
  zelkmodClsaRetireRequest(work, module, zelkretAuthFail);
  pass_down<&Operations::disconnect>(work, module);
}

void zelkmodClsaDumpEndpoint(Work& work, Module& module, uint32_t flags) {
  const auto& end = module.get<zelkmodClsaEndpData>();
  const bool is_done = end.state == zelkmodClsaAuthState::done;
  dump_line(work, "authRep  :  '%s'", end.repository.value_or("").c_str());
  dump_line(work, "userName :  '%s'", end.user.c_str());
  dump_line(work, "clsaCtx  :  %p", static_cast<const void*>(end.handshake.get()));
  dump_line(work, "state    :  %s", state_text(end.state).c_str());
  dump_line(work, "timeout  :  %u", end.timeout);
  dump_line(work, "req      :  %s", end.held ? request_text(*end.held).c_str() : "null");
  // A finished handshake adds 1 and a repository adds 2, so both together show 0x00000003.
  dump_line(work, "flags    :  0x%08x", (is_done ? 1u : 0u) | (end.repository ? 2u : 0u));
  dump_line(work, "-- %s EMPTY", "list");  // messages of the handshake are dealt with at once
  zelkobj_dump(work, module.below, flags);
}

constexpr Operations kOperations = {
    .create = {zelkmodClsaCreate},
    .init = {zelkmodClsaInit},
    .disconnect = {zelkmodClsaDisconnect},
    .send = {zelkmodClsaSend},
    .complete_request = {zelkmodClsaCompleteRequest},
    .dump = {zelkmodClsaDumpEndpoint},
};

// Attributes ------------------------------------------------------------------------------------------------

uint32_t zelkmodClsaAttrEndpointSecurity(Work& work, Module&, const Attribute&, const AttributeCall& call) {
  return call.is_set ? uint32_t(zelkretPermissions) : answer_text(work, call, "clsa");
}

uint32_t zelkmodClsaAttrEndpointAuthRepository(Work& work, Module& module, const Attribute& attribute,
                                               const AttributeCall& call) {
  auto& repository = module.get<zelkmodClsaEndpData>().repository;
  if (!call.is_set) return answer_text(work, call, repository.value_or(""));
  std::string text;
  if (const uint32_t code = take_text(work, call, text)) return code;
  // One place is left for the terminating zero: with a size of 256, 255 characters fit and 256 are
  // refused. The old repository then stays.
  if (text.size() >= attribute.size) return zelkretMoreData;
  repository = std::move(text);
  return zelkretSuccess;
}

uint32_t zelkmodClsaAttrEndpointUserName(Work& work, Module& module, const Attribute&,
                                         const AttributeCall& call) {
  // The name comes from the handshake alone. Until accept_peer has stored one, a read gives an
  // empty text.
  if (call.is_set) return zelkretPermissions;
  const std::string& user = module.get<zelkmodClsaEndpData>().user;
  const uint32_t code = answer_text(work, call, user);
  ZELK_TRACE(work, kFieldClsa, 5, "USERNAME %s", user.c_str());
  return code;
}

constexpr Attribute kAttributes[] = {
    {"security", zelktypeString, 256, zelkmodClsaAttrEndpointSecurity},
    {"authRepository", zelktypeString, 256, zelkmodClsaAttrEndpointAuthRepository},
    {"userName", zelktypeString, 256, zelkmodClsaAttrEndpointUserName},
};

constexpr ModuleRow kRows[] = {{"clsa", "clsa", ModuleType::endpoint, kOperations, kAttributes,
                                make_data<zelkmodClsaEndpData>, keep_name}};

}  // namespace

std::span<const ModuleRow> clsa_rows() { return kRows; }

}  // namespace qvx::zelk

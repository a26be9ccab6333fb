/*
 * Lets endpoints, addresses and contexts of the library use the HA layer. Bind makes the layer's
 * endpoint and opens a mailbox, whose number the layer hands back with its reports. The callback
 * ends the request that a cookie names, reports a loss, or passes on data or a new connection as
 * an action that runs with the endpoint's lock. Completing the link then makes a connect or an
 * accept usable. An address must be resolved before it is bound or connected to, since both read
 * what resolve stored.
 */
#include "zelk/ha/module.h"

#include <cstring>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/process.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/endpoint.h"
#include "zelk/engine/library.h"
#include "zelk/ha/ha_context.h"
#include "zelk/ha/mailbox.h"
#include "zelk/modules/backlog.h"

// Endpoints whose connections survive their network. Each has an endpoint of the layer; what the layer's
// thread reports is entrusted to whoever has the lock of the endpoint that it is for, so that thread never
// waits.

namespace qvx::zelk {
namespace {

using ha::HaContext, ha::HaEndpoint, ha::HaGroup;

// own_module() finds this module in an endpoint's stack by this name, so the rows at the end must
// carry it.
constexpr const char* kModule = "zelk";

/// An endpoint of the layer that is ours to close.
class Held {
 public:
  Held() = default;
  explicit Held(uint64_t id) : id_(id) {}
  // The source is left with 0, so that one Held at a time closes the endpoint.
  Held(Held&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
  // What this one held before is closed by force, as nothing else refers to it for closing.
  Held& operator=(Held&& other) noexcept {
    close(HaEndpoint::kForced);
    id_ = std::exchange(other.id_, 0);
    return *this;
  }
  ~Held() { close(HaEndpoint::kForced); }

  /// False when it had to be done by force, so that nobody is told the ends of its requests.
  bool close(uint32_t flags) noexcept {
    // The id is given up first, so a second close finds nothing and counts as orderly.
    const Use use = ObjectTable::find(std::exchange(id_, 0));
    if (!use) return true;
    Work work(*use.get()->context().library);
    auto& end = static_cast<HaEndpoint&>(*use.get());
    if (!attempt([&] { end.close(work, flags); }).code) return true;
    // Force is the last try. Its outcome is ignored, because this function must not throw and the
    // destructor relies on it.
    attempt([&] { end.close(work, HaEndpoint::kForced); });
    return false;
  }
  uint64_t id() const { return id_; }

 private:
  uint64_t id_ = 0;
};

struct zelkmodZelkEndpData final : ModuleData {
  // Runs before the members go, so by the time `end` is closed the mailbox's number leads nowhere
  // and the callback drops late reports.
  ~zelkmodZelkEndpData() override {
    if (mailbox) mailbox->close();
  }

  Held end;
  std::shared_ptr<Mailbox> mailbox;  ///< once the endpoint is bound
  std::shared_ptr<Backlog> backlog;  ///< the same
  // Set once complete_link() has succeeded. A send without an address needs it, and take() judges
  // a failed message by it.
  bool is_connected = false;
};

struct zelkmodZelkAddrData final : ModuleData {
  std::string ha_name;  ///< of the process that has the port; empty when nobody is known to have it
  // Set by resolve; bind refuses an address that lacks it.
  bool is_local = false;
};

/// Empty before the layer has started, and when the library was started without threads.
Use own_layer() {
  const auto running = library();
  return ObjectTable::find(running ? running->high_availability.load() : 0);
}

/// The layer's part of a context, as long as this lives.
class Access {
 public:
  // A context made before the layer was there has no group, so a bind in it is refused here.
  Access(const Work& work, const Context& context) : use_(ObjectTable::find(context.ha_group)) {
    if (!use_) refuse(work, zelkretInvalidObject, "no HA layer for ctx %s", context.text().c_str());
  }

  HaContext& layer() const { return group()->layer(); }
  std::shared_ptr<HaGroup> group() const { return std::static_pointer_cast<HaGroup>(use_.object()); }

 private:
  const Use use_;
};

/// The endpoint's other half, as long as this lives.
class OtherHalf {
 public:
  // The id is 0 before the bind and after a close, so connecting, sending or completing a link is
  // then refused with the endpoint's lost_code().
  OtherHalf(const Work& work, const Module& module)
      : use_(ObjectTable::find(module.get<zelkmodZelkEndpData>().end.id())) {
    if (use_) return;
    refuse(work, endpoint_of(module).lost_code(), "cannot send on failed endp %s",
           module.owner.text().c_str());
  }
  HaEndpoint* operator->() const { return static_cast<HaEndpoint*>(use_.get()); }

 private:
  const Use use_;
};

// Reports ---------------------------------------------------------------------------------------------------

/// Data that has come, or a new connection.
struct Delivery {
  // Stays -1 for the receive that tells of a disconnect, which has no packet behind it.
  int32_t sequence = -1;
  uint64_t checksum = 0;
  std::string sender{};
  Buffer data{};
  // If nobody takes this over, the connection is closed by force along with the delivery.
  Held accepted{};
  std::optional<Backlog::Part> part{};
};

// Searches the stack from the top down. The endpoint must have this module, as the loop ends only
// on finding it.
Module& own_module(const Endpoint& endpoint) {
  Module* module = endpoint.top();
  while (std::strcmp(module->row.module, kModule) != 0) module = module->below;
  return *module;
}

// Makes a finished receive that nobody has posted: adds the request, fills it from the delivery,
// marks it pending and at once ready with the code. It serves for data and, with an empty delivery
// and a failure code, for a disconnect. The caller holds the endpoint's lock.
Request& zelkmodZelkCallbackRecv(Work& work, Endpoint& endpoint, uint32_t code, Delivery& delivery) {
  Request& request = endpoint.add_request(RequestType::receive, nullptr);
  request.buffer = std::move(delivery.data);
  // Taken from the request, because the move has just taken the bytes out of the delivery.
  request.moved = request.buffer.size();
  request.packet.start(work, request.moved);
  request.packet.sequence = delivery.sequence;
  request.packet.os_checksum = delivery.checksum;
  put(request.name, sizeof request.name, delivery.sender);
  zelkRequestMarkPendingF(work, own_module(endpoint), request);
  zelkRequestMarkReadyF(work, request, code);
  ZELK_TRACE(work, kFieldZelkha, 4, "[zelk]  Recv ready for req %s", request_text(request).c_str());
  return request;
}

/// The connection ends with a receive that fails.
void zelkmodZelkCallbackDisconnect(Work& work, Endpoint& endpoint, uint32_t code) {
  // A loss that comes late, for an endpoint already disconnected, adds no further failing receive.
  if (endpoint.is(Endpoint::kDisconnected)) return;
  if (code == zelkretConnectionFailed) endpoint.disconnect_code = code;
  Delivery nothing;
  const Outcome outcome = attempt([&] { zelkmodZelkCallbackRecv(work, endpoint, code, nothing); });
  // When even that receive can't be made, the endpoint is disconnected directly, so that the loss
  // still has its effect.
  if (outcome.code) zelkInternalDisconnectF(work, endpoint);
  ZELK_TRACE(work, kFieldZelkha, 4, "[zelk]  Disconnect forced for endp %s", endpoint.text().c_str());
}

/// Anybody may connect to a port, also to that of a connection.
void zelkmodZelkCallbackAccept(Work& work, Endpoint& listener, Held end) {
  if (listener.is_dying() || listener.is(Endpoint::kDisconnected) || !listener.is(Endpoint::kListening))
    return;
  // Stands outside the attempt so that a failure after add_request() can still retire the request.
  Request* request = nullptr;
  const Outcome outcome = attempt([&] {
    Module& module = own_module(listener);
    const auto accepted = Endpoint::duplicate(work, listener, Site::here());
    // From here on the new endpoint's data owns the connection and closes it when it goes.
    accepted->matching(work, module).get<zelkmodZelkEndpData>().end = std::move(end);
    request = &listener.add_request(RequestType::accept, nullptr);
    accepted->enter(work);
    zelkAcceptLinkStart(work, module, *request, accepted);
    ZELK_TRACE(work, kFieldZelkha, 4, "[zelk]  Accept ready for req %s", request_text(*request).c_str());
  });
  if (!outcome.code) return;
  ZELK_TRACE_CODE(work, kFieldZelkha, 2, outcome.code, "[zelk]  Accept failed during creation for endp %s",
                  listener.text().c_str());
  if (request) listener.retire_request(work, *request);
}

/// With the endpoint's lock.
void take(Work& work, Endpoint& endpoint, const std::shared_ptr<Delivery>& delivery) {
  // Only data is charged to the backlog; a new connection isn't.
  if (delivery->accepted.id())
    return zelkmodZelkCallbackAccept(work, endpoint, std::move(delivery->accepted));
  if (endpoint.is(Endpoint::kDisconnected)) return;
  const auto& end = own_module(endpoint).get<zelkmodZelkEndpData>();
  const Outcome outcome = attempt([&] {
    // Each message is charged kMessageCost beside its size, so an empty one counts, too.
    delivery->part.emplace(end.backlog->add(work, delivery->data.size() + Backlog::kMessageCost));
    // As the request's origin the delivery stays alive with it, and so does the part of the
    // backlog that it holds.
    zelkmodZelkCallbackRecv(work, endpoint, zelkretSuccess, *delivery).origin = delivery;
  });
  if (!outcome.code) return;
  ZELK_TRACE_CODE(work, kFieldZelkha, 2, outcome.code, "failed during request completion for req %p, endp %p",
                  nullptr, static_cast<void*>(&endpoint));
  // On a connection a message that can't be taken in ends the endpoint, whatever the reason. An
  // unconnected port just loses the message, unless memory ran out, which ends it as well.
  const bool is_full_port = !end.is_connected && outcome.code != zelkretOutOfMemory;
  if (!is_full_port)
    zelkmodZelkCallbackDisconnect(work, endpoint, outcome.code);  // strangers can't end a port
}

/// Without memory this throws, and the layer reports the same again after a while. That can't go on for ever:
/// everybody else's reports wait behind it.
void take_in(Mailbox& mailbox, const zelkhaCbInfo& info) try {
  const auto delivery =
      std::make_shared<Delivery>(Delivery{int32_t(info.seq), info.checksum, info.addr, Buffer(info.len)});
  if (info.len > 0) std::memcpy(delivery->data.data(), info.data, info.len);
  std::list<Action> action;
  // The action shares the delivery, so it will see `accepted` although that is set only
  // afterwards.
  action.emplace_back([delivery](Work& work, Endpoint& endpoint) { take(work, endpoint, delivery); });
  // The connection is taken over last, when nothing can throw any more. If it were taken earlier,
  // a bad_alloc would close it by force, and the layer would then report a connection that is
  // gone.
  delivery->accepted = Held(info.endpId);
  mailbox.deliver(action);
} catch (const std::bad_alloc&) {
  // The first 19 failures in a row are thrown on; the twentieth brings the count to kMostTries and
  // gives up.
  if (mailbox.may_try_again()) throw;
  // An id other than 0 means a new connection, which is closed by force at the end of this scope.
  // With 0 it was data, and the mailbox's own connection is lost instead.
  const Held refused(info.endpId);
  if (!refused.id()) mailbox.lose(zelkretOutOfMemory);  // without one message the connection must not go on
}

void zelkmodZelkCallbackEndpClosed(const Mailbox& mailbox) {
  if (const auto endpoint = mailbox.endpoint()) {
    ZELK_TRACE(Work(*endpoint->context().library), kFieldZelkha, 4, "[zelk]  Endpoint close for endp %s",
               endpoint->text().c_str());
  }
}

/// On the layer's thread. `context`: of a mailbox, which may be closed meanwhile.
void zelkmodZelkCallback(uint64_t context, uint64_t cookie, const zelkhaCbInfo* info) {
  const auto mailbox = Mailbox::find(context);
  if (!mailbox) {
    // Nobody is left to own a connection that arrives now, so it is closed by force; an id of 0
    // does nothing.
    const Held nobodys(info->endpId);
    return;
  }
  // Connect and send give the layer the request's number as their cookie, so one other than 0
  // marks the end of such a request.
  if (cookie) return mailbox->end(cookie, info->ret);
  switch (info->reqType) {
    case zelkhaRequestTypeRecv:
    case zelkhaRequestTypeAccept:
      return take_in(*mailbox, *info);
    case zelkhaRequestTypeEndpClose:
      zelkmodZelkCallbackEndpClosed(*mailbox);
      [[fallthrough]];
    case zelkhaRequestTypeDisconnect:
      // The code ends up in the failing receive, so a ret of 0 is replaced: with success the
      // receive would look like an empty message.
      return mailbox->lose(info->ret ? info->ret : uint32_t(zelkretFail));
  }
  // A message is lost whose sender has been answered long ago.
  if (const auto endpoint = mailbox->endpoint()) {
    ZELK_TRACE(Work(*endpoint->context().library), kFieldZelkha, 4,
               "[zelk]  Send callback triggered with ret %s, endp %s", code_text(info->ret).c_str(),
               endpoint->text().c_str());
  }
}

/// Lets the layer report to the endpoint from now on.
ha::HaOwner open_mailbox(const Module& module) {
  // Bind comes here, and complete_link() for an accepted connection. The backlog is renewed with
  // the mailbox, so what came in under an earlier bind isn't charged to the new one.
  auto& data = module.get<zelkmodZelkEndpData>();
  if (data.mailbox) data.mailbox->close();  // of a bind that failed
  data.backlog = std::make_shared<Backlog>(endpoint_of(module).shared());
  data.mailbox = Mailbox::make(endpoint_of(module), zelkmodZelkCallbackDisconnect);
  return {data.mailbox->number(), zelkmodZelkCallback};
}

// Endpoints -------------------------------------------------------------------------------------------------

void prepare(Module& module) {
  // Both create and init need these flags. Receives and accepts are requests that the reports
  // above add by themselves.
  endpoint_of(module).set(Endpoint::kMayAccept | Endpoint::kNoReceives | Endpoint::kNoAccepts);
}

void zelkmodZelkCreate(Work& work, Module& module, const char* name) {
  prepare(module);
  pass_down<&Operations::create>(work, module, name);
}

void zelkmodZelkInit(Work&, Module& module, Module*) { prepare(module); }

void zelkmodZelkBind(Work& work, Module& module, Address& address, uint32_t) {
  if (!address.matching(work, module).get<zelkmodZelkAddrData>().is_local)
    refuse(work, zelkretAddressMismatch, "cannot bind to remote address %s", address.text().c_str());
  Endpoint& endpoint = endpoint_of(module);
  const Access access(work, endpoint.context());
  const auto half = access.layer().make_endpoint(work, Site::here(), open_mailbox(module), 0);
  // Owns the layer's endpoint until every step has succeeded. If join() or publish() throws, it is
  // closed by force and the module's data stays without one.
  Held end(half->id);
  // Comes before publish(), since connections may arrive once the port is known, and they belong
  // to the endpoint's group.
  half->join(work, access.group());
  half->publish(work, address.name().port);
  module.get<zelkmodZelkEndpData>().end = std::move(end);
  endpoint.set(Endpoint::kMayPost | Endpoint::kFailureDisconnects);
}

/// Connections come by themselves.
void zelkmodZelkListen(Work&, Module& module, uint32_t) {
  // Nothing is asked of the layer, which has the port since the bind; zelkmodZelkCallbackAccept()
  // drops connections that come while the endpoint isn't listening.
  endpoint_of(module).disconnect_code = zelkretSuccess;
  endpoint_of(module).set(Endpoint::kConnected);
}

/// Has the layer work on a request; it reports the end.
template <class Start>
void start_request(Work& work, Module& module, Request& request, const char* what, const Start& start) {
  zelkRequestMarkPendingF(work, module, request);
  Mailbox& mailbox = *module.get<zelkmodZelkEndpData>().mailbox;
  const Outcome outcome = attempt([&] {
    // Comes before start(), because the layer's thread may report the end before start() returns,
    // and the mailbox would then find no entry to answer.
    mailbox.expect(request);
    start();
  });
  if (outcome.code) {
    // The failure is answered right here, so the entry must go, or a later end_all() would answer
    // the request a second time.
    mailbox.take_back(request);
    ZELK_TRACE_CODE(work, kFieldZelkha, 2, outcome.code, "[zelk] failed to enqueue %s request req %s",
                    lower(what).c_str(), request_text(request).c_str());
    zelkRequestMarkReadyF(work, request, outcome.code, outcome.error);
  }
  ZELK_TRACE(work, kFieldZelkha, 5, "[zelk]  %s request started for endp %s, req %s", what,
             module.owner.text().c_str(), request_text(request).c_str());
}

ha::Destination destination(Work& work, const Module& module, Address& address) {
  // zelkmodZelkUpdateName() changes names under the same lock, so host and port are copied as a
  // matching pair.
  const Locked hold(work, address);
  const Address::Name name = address.name();
  return {name.host, address.matching(work, module).get<zelkmodZelkAddrData>().ha_name, name.port};
}

void zelkmodZelkConnect(Work& work, Module& module, Request& request) {
  const ha::Destination to = destination(work, module, *request.address);
  if (to.name.empty()) {
    refuse(work, zelkretAddressNotFound, "cannot connect to address that failed internal resolve %s",
           request.address->text().c_str());
  }
  // Keeps the layer's endpoint in use until the request has been started.
  const OtherHalf half(work, module);
  start_request(work, module, request, "Connect", [&] { half->connect(work, to, request.number); });
}

// With an address the message goes to the process that resolve found. Without one `to` stays empty
// and the message goes over the connection, and if there is none either, the send is refused
// before anything has started.
void zelkmodZelkSend(Work& work, Module& module, Request& request) {
  const OtherHalf half(work, module);
  ha::Destination to;
  if (request.address) {
    to = destination(work, module, *request.address);
    if (to.name.empty()) {
      refuse(work, zelkretFail, "cannot resolve for host '%s', haName '%s', endp %s", to.host.c_str(),
             to.name.c_str(), module.owner.text().c_str());
    }
  } else if (!module.get<zelkmodZelkEndpData>().is_connected) {
    refuse(work, zelkretConnectionInvalid, "cannot send without addr on unconnected endp %s",
           module.owner.text().c_str());
  }
  start_request(work, module, request, "Send", [&] {
    const std::string_view data(request.data, request.length);
    if (request.header_size == 0) return half->send(work, to, data, request.number);
    // The layer gets headers and data as one message: 16 bytes of headers before 100 of data make
    // 116. The joined string lives only until send() returns.
    half->send(work, to, std::string(request.headers()).append(data), request.number);
  });
}

/// The names are those that the layer gave the two ends.
void zelkmodZelkUpdateName(Work& work, Module& module, const HaEndpoint& half) {
  const ha::EndpointNames names = half.names();
  // Locks one address at a time, so the two locks are not held together. The type of the name is
  // kept.
  const auto update = [&](Address& address, const std::string& host, const std::string& port) {
    const Locked hold(work, address);
    address.set_name({address.name().type, host, port});
  };
  update(*endpoint_of(module).local_address, half.layer().host, names.port);
  update(*endpoint_of(module).remote_address, names.peer_host, names.peer_port);
}

// Finishes a connect or an accept that has succeeded. An accepted connection gets its own mailbox
// here, while a connecting endpoint has had one since its bind. The connected state is set last,
// so a throw on the way leaves the endpoint unconnected.
void complete_link(Work& work, Module& module, const Request& request) {
  const OtherHalf half(work, module);
  if (request.type == RequestType::accept_link) half->accept(work, open_mailbox(module));
  zelkmodZelkUpdateName(work, module, *half.operator->());
  module.get<zelkmodZelkEndpData>().is_connected = true;
  endpoint_of(module).set(Endpoint::kMayReceive);
}

void zelkmodZelkCompleteRequest(Work& work, Module& module, Request& request) {
  if (request.type == RequestType::send || request.type == RequestType::connect) {
    ZELK_TRACE(work, kFieldZelkha, 4, "[zelk]  %s ready for req %s",
               request.type == RequestType::send ? "Send" : "Connect", request_text(request).c_str());
  }
  const bool is_accepted = request.type == RequestType::accept_link;
  if (request.code == zelkretSuccess && (is_accepted || request.type == RequestType::connect)) {
    // The layer's success isn't enough: when the link can't be completed, that failure becomes the
    // request's code.
    request.code = attempt([&] { complete_link(work, module, request); }).code;
    if (is_accepted && request.code) {
      ZELK_TRACE_CODE(work, kFieldZelkha, 2, request.code, "[zelk]  Accept link failed for req %s",
                      request_text(request).c_str());
      // An accept fails with this code whatever the cause, while a connect keeps the code of the
      // cause.
      request.code = zelkretFail;
    }
  }
  if (request.type == RequestType::send && request.code == zelkretSuccess) {
    // The layer reports one end for the whole message, so success counts the full length as moved.
    request.moved = request.length;
    endpoint_of(module).add_packet(work, request.packet);
  }
  zelkmodZelkTraceCompleted(work, request);
  zelkobj_completeRequest(work, module, request);
}

// Disconnect and destroy both come here; whichever is second finds no id and closes nothing.
void close(const Work& work, Module& module) {
  auto& data = module.get<zelkmodZelkEndpData>();
  if (data.end.id()) {
    ZELK_TRACE(work, kFieldZelkha, 4, "[zelk]  Issuing endpoint close for endp %s",
               module.owner.text().c_str());
  }
  const bool is_forced = module.owner.flags & Object::kForced;
  const bool is_orderly = data.end.close(is_forced ? HaEndpoint::kForced : 0);
  // When an orderly close failed and force was needed, the layer reports no more ends, so the
  // requests still expected are answered here. Before the first bind there is no mailbox.
  if (!is_orderly && data.mailbox) data.mailbox->end_all(endpoint_of(module).lost_code());
}

void zelkmodZelkDisconnect(Work& work, Module& module) {
  close(work, module);
  pass_down<&Operations::disconnect>(work, module);
}

void zelkmodZelkDestroyEndpoint(Work& work, Module& module) {
  close(work, module);
  pass_down<&Operations::destroy>(work, module);
}

// Addresses -------------------------------------------------------------------------------------------------

/// An address that nobody is known to have fails when it is connected to.
void zelkmodZelkResolve(Work& work, Module& module, const char* name, uint32_t) {
  // Fills in what the name leaves out: this host for a missing host, a unique name for a missing
  // port. A name with neither is therefore local, and the layer isn't asked about it.
  auto& address = static_cast<Address&>(module.owner);
  auto& data = module.get<zelkmodZelkAddrData>();
  const TypeName given = split_type_name(work, name);
  NameParts parts;
  pass_down<&Operations::split_name>(work, module, std::string(given.rest).c_str(), given.type.c_str(),
                                     parts);
  const Use group = ObjectTable::find(address.context().ha_group);
  HaContext* const layer = group ? &static_cast<HaGroup&>(*group.get()).layer() : nullptr;
  const std::string own_host = layer ? layer->host : zelklibGetHostName();
  const bool has_port = !parts.port.empty();
  if (parts.host.empty()) parts.host = own_host;
  if (!has_port) parts.port = zelkmodZelkUniqueName();
  address.set_name({address.name().type, parts.host, parts.port});
  // The comparison with this host's name ignores case; the loopback names must match exactly.
  data.is_local = iequals(parts.host, own_host) || parts.host == "localhost" || parts.host == "127.0.0.1" ||
                  parts.host == "::1";
  if (!has_port || !layer) return;  // nobody can have it
  // Failure is only traced. ha_name is assigned after both calls have succeeded, so the address is
  // resolved without it, and connecting is what fails.
  const Outcome outcome = attempt([&] {
    layer->enroll(work);
    data.ha_name = layer->resolve(work, parts.host, parts.port);
  });
  if (outcome.code) {
    ZELK_TRACE(work, kFieldZelkha, 4, "could not resolve ret %s, name '%s', addr %s",
               code_text(outcome.code).c_str(), name, address.text().c_str());
    return;
  }
  ZELK_TRACE(work, kFieldZelkha, 4, "resolved name '%s' to haName '%s', addr %s", name, data.ha_name.c_str(),
             address.text().c_str());
}

void rewrite_name(Work&, const ModuleRow&, const char* name, NameRecord& record) {
  record.name = name ? name : "";
}

// Contexts --------------------------------------------------------------------------------------------------

/// The library's first context is there before the layer.
void create_group(Work& work, Module& module, const char* name) {
  // When there is no layer, the context is created all the same, but without a group.
  if (const Use layer = own_layer()) {
    const auto group =
        std::make_shared<HaGroup>(std::static_pointer_cast<HaContext>(layer.object()), module.owner.made_at);
    group->enter(work);
    // Stored after enter(), so that whoever reads the id can already look up the group.
    module.owner.context().ha_group = group->id;
  }
  pass_down<&Operations::create>(work, module, name);
}

void destroy_group(Work& work, Module& module) {
  // Exchanging the id for 0 hides the group from new users before it is retired, and a second call
  // finds nothing to do.
  if (const Use group = ObjectTable::find(module.owner.context().ha_group.exchange(0))) {
    const Locked hold(work, *group.get());
    group.get()->retire(work, 0);
  }
  pass_down<&Operations::destroy>(work, module);
}

// Attributes ------------------------------------------------------------------------------------------------

uint32_t fail(Work&, Module&, const Attribute&, const AttributeCall&) { return zelkretFail; }

/// The layer is one for all contexts, also for the first one, which has no part of its own in it.
uint32_t layer_attribute(Work& work, Module& module, const Attribute& attribute, const AttributeCall& call) {
  const Context& context = module.owner.context();
  // The library's own layer is looked up only when the context has no group. Both handles stay
  // until the end, since `layer` refers to what one of them holds.
  const Use group = ObjectTable::find(context.ha_group), own = group ? Use() : own_layer();
  if (!group && !own) refuse(work, zelkretInvalidObject, "no HA layer for ctx %s", context.text().c_str());
  HaContext& layer =
      group ? static_cast<HaGroup&>(*group.get()).layer() : static_cast<HaContext&>(*own.get());
  const AttributeCall typed_call = typed(attribute, call);
  if (!call.is_set)
    return answer_text(work, typed_call, ha::attribute(work, layer.configuration(), attribute.name));
  std::string text;
  // Any code but 0 goes back to the caller, and the layer's setting stays as it was.
  if (const uint32_t code = take_text(work, typed_call, text)) return code;
  layer.set_attribute(work, attribute.name, text);
  return zelkretSuccess;
}

constexpr Attribute kEndpointAttributes[] = {
    {"name", zelktypeString, 256, fail},
    {"peerName", zelktypeString, 256, fail},
};
constexpr Attribute kAddressAttributes[] = {{"name", zelktypeString, 256, fail}};
constexpr auto kContextAttributes = layer_attributes(layer_attribute);

// Dumps -----------------------------------------------------------------------------------------------------

void dump_endpoint(Work& work, Module& module, uint32_t flags) {
  const auto& data = module.get<zelkmodZelkEndpData>();
  dump_line(work, "heid  :  %s", oid_text(data.end.id()).c_str());
  // 1 stands for connected and 8 for having an endpoint of the layer, so a bound endpoint shows
  // 0x00000008 and a connected one 0x00000009.
  dump_line(work, "flags :  0x%08x", (data.is_connected ? 1u : 0u) | (data.end.id() ? 8u : 0u));
  zelkobj_dump(work, module.below, flags);
}

void dump_address(Work& work, Module& module, uint32_t flags) {
  const auto& data = module.get<zelkmodZelkAddrData>();
  dump_line(work, "haName :  '%s'", data.ha_name.c_str());
  // 1 stands for local and 4 for a known process, so a local port that somebody has shows
  // 0x00000005.
  dump_line(work, "flags  :  0x%08x", (data.is_local ? 1u : 0u) | (data.ha_name.empty() ? 0u : 4u));
  zelkobj_dump(work, module.below, flags);
}

// -----------------------------------------------------------------------------------------------------------

constexpr Operations kEndpointOperations = {
    .create = {zelkmodZelkCreate},
    .init = {zelkmodZelkInit},
    .destroy = {zelkmodZelkDestroyEndpoint},
    .disconnect = {zelkmodZelkDisconnect},
    .bind = {zelkmodZelkBind},
    .listen = {zelkmodZelkListen},
    .connect = {zelkmodZelkConnect},
    .send = {zelkmodZelkSend},
    .complete_request = {zelkmodZelkCompleteRequest},
    .dump = {dump_endpoint},
};
constexpr Operations kAddressOperations = {.resolve = {zelkmodZelkResolve}, .dump = {dump_address}};
constexpr Operations kContextOperations = {.create = {create_group}, .destroy = {destroy_group}};

// One row for each kind of object that the module takes part in. The context's row makes no data,
// since the group's id is kept in the Context itself.
constexpr ModuleRow kRows[] = {
    {kModule, "zelkha", ModuleType::endpoint, kEndpointOperations, kEndpointAttributes,
     make_data<zelkmodZelkEndpData>, rewrite_name, nullptr, zelkmodZelkDumpGlobal},
    {kModule, "zelkha", ModuleType::address, kAddressOperations, kAddressAttributes,
     make_data<zelkmodZelkAddrData>, rewrite_name, nullptr, zelkmodZelkDumpGlobal},
    {kModule, "zelkha", ModuleType::context, kContextOperations, kContextAttributes, nullptr, nullptr,
     nullptr, zelkmodZelkDumpGlobal},
};

}  // namespace

// The span leads to a static table, so it stays valid while the program runs.
std::span<const ModuleRow> zelkha_rows() { return kRows; }

}  // namespace qvx::zelk

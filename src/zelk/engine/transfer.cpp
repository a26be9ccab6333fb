#include "platform/host_lookup.h"
#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/entries.h"

namespace qvx::zelk {
namespace {

constexpr auto kAskAgain = std::chrono::seconds(1);

/// Hands a request to the modules. One that they refuse is over, and so is the connection where a failure
/// ends it; but not for want of memory.
template <auto operation>
void hand_down(Work& work, Endpoint& endpoint, Request& request) {
  const uint64_t number = request.number;
  ZELK_TRACE(work, kFieldGeneral, 5, "allocated new request for endp %s, req %s", endpoint.text().c_str(),
             request_text(request).c_str());
  const bool is_send = request.type == RequestType::send, is_connect = request.type == RequestType::connect;
  const auto give_up = [&](bool breaks_connection) {
    if (is_connect) endpoint.clear(Endpoint::kConnecting);
    if (request.number == number) endpoint.retire_request(work, request);
    if (!breaks_connection || !endpoint.is(Endpoint::kFailureDisconnects)) return;
    if (is_send && endpoint.is(Endpoint::kConnecting)) return;  // it came too early, and does no harm
    is_send ? zelkEndpointEndAfterSend(work, endpoint) : zelkInternalDisconnectF(work, endpoint);
  };
  try {
    run<operation>(work, endpoint, request);
  } catch (const std::bad_alloc&) {
    give_up(false);
    throw;
  } catch (...) {
    give_up(true);
    throw;
  }
}

std::string name_of(Work& work, Address& address) { return attribute_text(work, address, "name"); }

/// Binds an endpoint to a local address of the type that the name of a remote one has.
void bind_for(Work& work, Endpoint& endpoint, Address& address) {
  std::string local;
  const std::string type = split_type_name(work, name_of(work, address).c_str()).type;
  {
    const Locked hold(work, address);
    run<&Operations::join_name>(work, address, local, type.c_str(), "", "", size_t(kMostName));
  }
  const auto bound_to = make_address(work, endpoint.context(), Site::here(), local.c_str(), 0);
  const Outcome outcome = attempt([&] { zelkInternalBind(work, endpoint, *bound_to, kToConnect); });
  if (outcome.code) {
    refuse(work, outcome.code, "failed to bind type %s, endp %s, addr %s", local.c_str(),
           endpoint.text().c_str(), address.text().c_str());
  }
}

/// An endpoint connects to addresses of its own type, or to the shared connection that it is part of. One
/// that is bound to none yet may join any.
void check_type(Work& work, Endpoint& endpoint, Address& address) {
  const std::string wanted = attribute_text(work, address, "type");
  const std::string own = attribute_text(work, endpoint, "type");
  const bool has_share = wanted == "mux" && endpoint.carrier;
  if (iequals(wanted, own) && !has_share) return;
  if (wanted != "mux") {
    refuse(work, zelkretAddressMismatch, "connect type mismatch addrType '%s' != endpType '%s'",
           wanted.c_str(), own.c_str());
  }
  const std::string name = name_of(work, address);
  char share[1024] = "";  // stays empty for an endpoint that can't share its connection
  zelkobj_attribute(work, endpoint.top(), {"shareName", zelktypeString, share, sizeof share, nullptr, false});
  if (!iequals(name, share)) {
    refuse(work, zelkretAddressMismatch, "connect share type mismatch addr '%s' != endp '%s'", name.c_str(),
           share);
  }
}

/// Names the place to connect to. Returns the host that has to be looked up first, if there is one.
std::string name_remote(Work& work, Endpoint& endpoint, const std::string& name) {
  Address& remote = *endpoint.remote_address;
  remote.address_flags &= ~uint32_t(Address::kResolved);  // for an attempt that failed
  zelkInternalSetAttribute(work, remote, zelktypeString, "name", name.c_str(), uint32_t(name.size()));
  const WithoutNameServer quick;
  zelkInternalResolve(work, remote, 0);
  return quick.unknown_host();
}

void connect_when_known(const Endpoint& endpoint, uint64_t request, const std::string& name,
                        const std::string& host);

/// Begins to connect if the host is known by now.
void try_to_connect(Work& work, Endpoint& endpoint, uint64_t number, const std::string& name) {
  Request* const request = endpoint.find_request(number);
  if (!request || request->state != Request::State::pending || request->holder) return;
  const Outcome outcome = attempt([&] {
    const std::string host = name_remote(work, endpoint, name);
    if (!host.empty()) return connect_when_known(endpoint, number, name, host);
    run<&Operations::connect>(work, endpoint, *request);
  });
  if (outcome.code) zelkRequestMarkReadyF(work, *request, outcome.code, outcome.error);
}

/// The name server may be silent for long: a thread asks it, and nobody else waits. A forked process hears
/// nothing of that, and asks again.
void connect_when_known(const Endpoint& endpoint, uint64_t request, const std::string& name,
                        const std::string& host) {
  const Action go_on = [=](Work& work, Endpoint& endpoint) { try_to_connect(work, endpoint, request, name); };
  ask_for_host(host, [id = endpoint.id, action = std::list<Action>{go_on}]() mutable {
    if (const Use use = ObjectTable::find(id)) static_cast<Endpoint&>(*use.get()).entrust(action);
  });
  endpoint.context().remind(endpoint, Deadline::after(kAskAgain), go_on);
}

/// Starts a receive or an accept that the endpoint keeps outstanding by itself. False when that failed.
template <auto operation>
bool start(Work& work, Endpoint& endpoint, RequestType type) {
  const Outcome outcome = attempt([&] {
    Request& request = endpoint.add_request(type, nullptr);
    hand_down<operation>(work, endpoint, request);
  });
  if (outcome.code == zelkretOutOfMemory) endpoint.context().retry_later(endpoint);
  return !outcome.code;
}

}  // namespace

void zelkInternalBind(Work& work, Endpoint& endpoint, Address& address, uint32_t flags) {
  if (&endpoint.context() != &address.context()) {
    refuse(work, zelkretFail, "endp %s, ctx %s and addr %s, ctx %s, mismatch", endpoint.text().c_str(),
           endpoint.context().text().c_str(), address.text().c_str(), address.context().text().c_str());
  }
  if (endpoint.is(Endpoint::kBound))
    refuse(work, zelkretFail, "endpoint has already been bound endp %s", endpoint.text().c_str());
  Address& local = *endpoint.local_address;
  if (local.address_flags & Address::kResolved)
    refuse(work, zelkretPermissions, "a bind has failed already for endp %s", endpoint.text().c_str());
  const std::string name = name_of(work, address);
  endpoint.build_stack(work, name.c_str(), endpoint.creation_flags, [&] {
    zelkInternalSetAttribute(work, local, zelktypeString, "name", name.c_str(), uint32_t(name.size()));
    zelkInternalResolve(work, local, 0);
  });
  run<&Operations::bind>(work, endpoint, local, flags);
  ZELK_TRACE(work, kFieldGeneral, 5, "bound endpoint %s", endpoint.text().c_str());
}

void zelkInternalListen(Work& work, Endpoint& endpoint, uint32_t flags) {
  if (!endpoint.is(Endpoint::kBound)) {
    refuse(work, zelkretConnectionInvalid, "must bind endpoint before listen endp %s",
           endpoint.text().c_str());
  }
  if (endpoint.is(Endpoint::kDisconnected))
    refuse(work, zelkretFail, "failed to listen on endp %s", endpoint.text().c_str());
  if (endpoint.is(Endpoint::kListening)) return;
  run<&Operations::listen>(work, endpoint, flags);
  ZELK_TRACE(work, kFieldGeneral, 5, "listen mode for endp %s", endpoint.text().c_str());
}

void zelkInternalResolve(Work& work, Address& address, uint32_t flags) {
  const Locked hold(work, address);  // an endpoint's own ones have handles, too
  if (address.address_flags & Address::kResolved) return;
  const std::string name = name_of(work, address);
  const Outcome outcome = attempt([&] { run<&Operations::resolve>(work, address, name.c_str(), flags); });
  if (outcome.code) refuse(work, outcome.code, "failed to resolve addr %s", address.text().c_str());
  address.address_flags |= Address::kResolved;
  ZELK_TRACE(work, kFieldGeneral, 5, "resolved addr %s", address.text().c_str());
}

uint64_t zelkInternalConnect(Work& work, Endpoint& endpoint, Address& address, void* cookie,
                             Awaited* awaited) {
  if (endpoint.is(Endpoint::kDisconnected)) {
    refuse(work, endpoint.lost_code(), "cannot reconnect a disconnected endp %s", endpoint.text().c_str());
  }
  if (endpoint.is(Endpoint::kConnecting)) {
    refuse(work, zelkretConnectionPending, "connect operation already in progress endp %s",
           endpoint.text().c_str());
  }
  if (endpoint.is(Endpoint::kConnected)) {
    refuse(work, zelkretEndpointInUse, "cannot reconnect over an existing endp %s", endpoint.text().c_str());
  }
  if (endpoint.is(Endpoint::kBound)) {
    check_type(work, endpoint, address);
  } else {
    bind_for(work, endpoint, address);
  }
  const std::string name = name_of(work, address), host = name_remote(work, endpoint, name);
  endpoint.set(Endpoint::kConnecting);
  Request& request = endpoint.add_request(RequestType::connect, nullptr);
  const uint64_t number = request.number;
  request.address = endpoint.remote_address;
  request.cookie = cookie;
  request.awaited = awaited;
  if (host.empty()) {
    hand_down<&Operations::connect>(work, endpoint, request);
  } else {
    try_to_connect(work, endpoint, number, name);
  }
  return number;
}

uint64_t zelkInternalSend(Work& work, Endpoint& endpoint, std::shared_ptr<Address> address, const void* data,
                          uint32_t length, void* cookie, Awaited* awaited, uint32_t sent) {
  if (!data || length == 0)
    refuse(work, zelkretFail, "cannot send empty buffer buf %p, len %u", data, length);
  if (endpoint.is(Endpoint::kDisconnected)) {
    refuse(work, endpoint.lost_code(), "connection not valid for send operation endp %s",
           endpoint.text().c_str());
  }
  if (address && &address->context() != &endpoint.context()) {
    refuse(work, zelkretFail, "endp %s, ctx %p and addr %s, ctx %p, mismatch", endpoint.text().c_str(),
           static_cast<const void*>(&endpoint.context()), address->text().c_str(),
           static_cast<const void*>(&address->context()));
  }
  if (address && !(address->address_flags & Address::kResolved))
    refuse(work, zelkretFail, "address not yet resolved addr %s", address->text().c_str());

  Request& request = endpoint.add_request(RequestType::send, nullptr);
  const uint64_t number = request.number;
  request.address = std::move(address);
  request.data = static_cast<const char*>(data);
  request.length = length;
  request.moved = sent;
  request.cookie = cookie;
  request.awaited = awaited;
  request.packet.start(work, length);
  request.packet.add_user_bytes(work, data, length);
  hand_down<&Operations::send>(work, endpoint, request);
  return number;
}

void look(Work& work, Endpoint& endpoint) {
  for (Module* module = endpoint.top(); module; module = module->below) {
    if (module->row.operations.look) return module->row.operations.look(work, *module);
  }
}

void zelkEndpointStartSend(Work& work, Request& request) {
  hand_down<&Operations::send>(work, request.endpoint, request);
}

bool zelkEndpointSetupReceive(Work& work, Endpoint& endpoint) {
  using E = Endpoint;
  if (endpoint.is(E::kDisconnected | E::kNoReceives)) return true;
  if (!endpoint.is(E::kMayReceive) && (endpoint.is(E::kNeedsConnection) || !endpoint.is(E::kBound)))
    return true;
  while (endpoint.outstanding_receives < endpoint.settings.least_receives) {
    if (!start<&Operations::recv>(work, endpoint, RequestType::receive)) return false;
  }
  return true;
}

bool zelkEndpointSetupAccept(Work& work, Endpoint& endpoint) {
  using E = Endpoint;
  if (!endpoint.is(E::kListening) || !endpoint.is(E::kMayAccept)) return true;
  if (endpoint.is(E::kDisconnected | E::kNoAccepts)) return true;
  while (endpoint.outstanding_accepts < endpoint.settings.least_accepts) {
    if (!start<&Operations::accept>(work, endpoint, RequestType::accept)) return false;
  }
  return true;
}

void zelkInternalDisconnectF(Work& work, Endpoint& endpoint) {
  if (endpoint.is(Endpoint::kDisconnected)) return;
  ZELK_TRACE(work, kFieldGeneral, 4, "start disconnect for endp %s", endpoint.text().c_str());
  const Outcome outcome = attempt([&] {
    run<&Operations::disconnect>(work, endpoint);
    endpoint.set(Endpoint::kDisconnected);
  });
  if (outcome.code) {
    ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code, "failure disconnecting endp %s",
                    endpoint.text().c_str());
  }
  endpoint.fail_links(work);
}

void zelkEndpointEndAfterSend(Work& work, Endpoint& endpoint) {
  const Endpoint& line = endpoint.carrier ? *endpoint.carrier : endpoint;
  if (line.is(Endpoint::kSendsFail)) return;  // the transport reads on, and finds the end
  // Behind what others have entrusted to the endpoint.
  const Outcome outcome = attempt([&] { endpoint.entrust(zelkInternalDisconnectF); });
  if (outcome.code) zelkInternalDisconnectF(work, endpoint);
}

}  // namespace qvx::zelk

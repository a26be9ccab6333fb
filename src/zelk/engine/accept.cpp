/*
 * Makes endpoints after the model of existing ones and takes an accepted one through the marks of
 * its accept. Both ways of making one share the stack, settings and inherited flags, and differ in
 * the addresses: duplicate names and resolves them anew, copy takes over the model's.
 * zelkAcceptLinkStart then ties the new endpoint to the listener's request and starts a link
 * request on it, and zelkEndpointCompleteAccept turns the pending marks into the done mark.
 */
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/endpoint.h"
#include "zelk/engine/entries.h"

namespace qvx::zelk {

std::shared_ptr<Endpoint> Endpoint::copy_without_addresses(Work& work, const Endpoint& model,
                                                           const Site& site) {
  auto made = std::make_shared<Endpoint>(work, model.context().shared(), site, model.creation_flags);
  made->copy_stack(work, model);
  made->settings = model.settings;
  made->set(model.endpoint_flags & kInherited);
  ZELK_TRACE(work, kFieldGeneral, 5, "duplicate endp %p created from parent endp %s",
             static_cast<const void*>(made.get()), model.text().c_str());
  return made;
}

std::shared_ptr<Endpoint> Endpoint::duplicate(Work& work, Endpoint& model, const Site& site) {
  auto made = copy_without_addresses(work, model, site);
  const Address::Name name = model.local_address->name();
  std::string type;
  // Made from the type and host of the model's local address, with the last part empty; the remote
  // address gets this same name below.
  run<&Operations::join_name>(work, model, type, name.type.c_str(), name.host.c_str(), "", kMostName);
  for (const auto& [address, from] : {std::pair(made->local_address, model.local_address),
                                      std::pair(made->remote_address, model.remote_address)}) {
    // The flags are in place before the type is set and the address resolved.
    address->creation_flags = from->creation_flags.load();
    zelkInternalSetAttribute(work, *address, zelktypeString, "type", type.c_str(), uint32_t(type.size()));
    zelkInternalResolve(work, *address, 0);
  }
  return made;
}

std::shared_ptr<Endpoint> Endpoint::copy(Work& work, const Endpoint& model, const Site& site) {
  auto made = copy_without_addresses(work, model, site);
  made->local_address->copy(work, *model.local_address);
  made->remote_address->copy(work, *model.remote_address);
  return made;
}

void zelkAcceptLinkStart(Work& work, Module& module, Request& accept, std::shared_ptr<Endpoint> accepted) {
  Endpoint& listener = accept.endpoint;
  accepted->set(Endpoint::kAcceptPending | Endpoint::kNotHandedOut);
  accept.accepted = accepted;  // ends with the request, if that fails
  listener.count(accept, false);
  // The listener's request waits from here on, while the link request below carries the work on at
  // the new endpoint.
  zelkRequestMarkPendingF(work, module, accept);

  const Locked hold(work, *accepted);
  Request& link = accepted->add_request(RequestType::accept_link, nullptr);
  link.holder = &accepted->matching(work, module);
  link.asker = Asker(accept);
  // Comes last and under the same lock as add_request: by then the link request has its holder and
  // knows by its asker which accept it works for.
  zelkRequestMarkReadyF(work, link, zelkretSuccess);
}

void zelkEndpointCompleteAccept(Work& work, Endpoint& accepted) {
  accepted.clear(Endpoint::kNotHandedOut | Endpoint::kAcceptPending);
  accepted.set(Endpoint::kAcceptDone);
  ZELK_TRACE(work, kFieldGeneral, 5, "completed accept of endp %s", accepted.text().c_str());
}

}  // namespace qvx::zelk

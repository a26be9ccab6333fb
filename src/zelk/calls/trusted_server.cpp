/*
 * Walks an endpoint's modules from the top down to the first NetworkEnd, under the endpoint's
 * lock, and has the platform judge the descriptor of its line.
 */
#include "zelk/calls/trusted_server.h"

#include "platform/trust.h"
#include "zelk/engine/endpoint.h"
#include "zelk/engine/library.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {

bool is_trusted_server(uint64_t handle) {
  const Use use = ObjectTable::find(handle);
  const auto* const endpoint = dynamic_cast<Endpoint*>(use.get());
  // Null both for a handle that leads to nothing and for an object of another type.
  if (!endpoint) return false;
  Work work(LibraryContext::silent(), {__func__, __FILE__, __LINE__});
  const Locked hold(work, *use.get());
  const Module* module = endpoint->top();
  while (module && !dynamic_cast<NetworkEnd*>(module->data.get())) module = module->below;
  // The qualified name is needed: unqualified, this function would call itself with the descriptor
  // as a handle.
  return module && module->get<NetworkEnd>().line &&
         qvx::is_trusted_server(module->get<NetworkEnd>().line->fd());
}

}  // namespace qvx::zelk

/*
 * Carries a handle from its opening to its end, and the connection with it when the last handle
 * goes. Giving up has two stages: the handle is withdrawn, so that no traffic passes any more, and
 * its number is removed only once no completed request is left to collect. The functions expect
 * the block's lock to be held.
 */
#include "msg/handle.h"

#include <algorithm>

#include "msg/listener.h"

namespace qvx {

HandleTable<clsccon, Handle>& handles() { return HandleTable<clsccon, Handle>::only(); }

// The numbers of requests that the caller didn't free end here, since nothing else would remove
// them.
Handle::~Handle() {
  for (clscsendrqh* const request : requests) send_requests().remove(request);
}

void Handle::open() {
  is_open = true;
  notice(*this);
}

bool is_further(const Handle& handle) { return handle.connection->is_open; }

// Moves the handle's own list node, which needs no memory and so can't fail. The iterator kept in
// the handle stays valid, and the empty seat marks it as listed.
void notice(Handle& handle) {
  Block& block = *handle.connection->block;
  if (!handle.is_listed()) block.eventful.splice(block.eventful.end(), handle.seat);
  block.changed();
}

void forget(Handle& handle) {
  if (handle.is_listed())
    handle.seat.splice(handle.seat.end(), handle.connection->block->eventful, handle.place);
}

void quiesce(Handle& handle) {
  if (handle.is_quiesced) return;
  handle.is_quiesced = true;
  Connection& connection = *handle.connection;
  auto& outgoing = connection.outgoing;
  const auto is_own = [&](const auto& request) { return request->handle.lock().get() == &handle; };
  std::shared_ptr<SendRequest> begun;
  // Searches from the front again each time, so no iterator has to outlive complete().
  for (auto next = outgoing.begin();
       (next = std::find_if(outgoing.begin(), outgoing.end(), is_own)) != outgoing.end();) {
    if ((*next)->written > 0) begun = *next;
    connection.complete(take_out(outgoing, next), CLSC_NOT_ACTIVE);
  }
  // A message that is partly on the stream must be finished, or the peer would take later bytes
  // for its rest. With 40 of 100 bytes written, the 60 from offset 40 are handed over.
  if (begun) connection.take_over_rest({begun->message + begun->written, begun->length - begun->written});
  notice(handle);
}

// Removing the number may drop the last reference, so a caller that uses the handle afterwards
// must hold one. It leaves the eventful list first, which would otherwise keep a dangling pointer.
void end_if_collected(Handle& handle) {
  if (!handle.is_given_up || !handle.completed.empty()) return;
  forget(handle);
  handles().remove(handle.number);
}

namespace {

/// Nobody gets anything through the handle any more.
void withdraw(Handle& handle) {
  Connection& connection = *handle.connection;
  quiesce(handle);
  handle.is_closing = true;
  handle.is_active = handle.is_open = false;
  while (!handle.messages.empty()) connection.take_first(handle);
  if (connection.listener.lock()) Listener::drop(handle);
  connection.handles.erase(handle.id);
  notice(handle);
}

void give_up(Handle& handle) {
  handle.is_given_up = true;
  end_if_collected(handle);
}

}  // namespace

void turn_away(Handle& handle) {
  withdraw(handle);
  give_up(handle);
}

void disconnect(Lock& lock, const std::shared_ptr<Handle>& handle) {
  if (handle->is_closing) return;
  const auto connection = handle->connection;
  withdraw(*handle);
  // Nobody can get the further handles of a connection that no caller had.
  const bool was_offered = connection->is_open || connection->kind != Connection::Kind::answered;
  while (!was_offered && !connection->handles.empty()) {
    // Withdrawing erases the map's entry, so a reference is held for the length of the call. The
    // erasing also ends this loop.
    turn_away(*std::shared_ptr(connection->handles.begin()->second));
  }
  const bool is_last = connection->handles.empty();
  if (is_last) connection->close();
  const bool is_copy = is_last && connection->process != fork_depth();
  // The message that another thread writes is its caller's again when this returns.
  connection->block->wait(lock, Deadline::never(), [&] {
    return is_copy ? !connection->is_at_work() : connection->writer != handle.get();
  });
  // The connection itself stays for ever if threads of the parent were in calls on it.
  if (is_copy) connection->stream = Stream();
  // Comes after the wait, because until then another thread may still be writing for this handle.
  give_up(*handle);
  if (const auto listener = listener_of(*handle); listener && is_last) listener->turn_away(lock);
}

}  // namespace qvx

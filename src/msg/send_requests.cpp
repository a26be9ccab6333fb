/*
 * Lets callers follow the requests that clscsendx has queued: collect completed ones, ask for
 * their state and destroy them. A completed request waits in its handle's list until it is
 * collected or destroyed, while its number stays valid in send_requests until it is destroyed.
 * Requests can outlive their handle, so the functions that start from a request work without one
 * too.
 */
#include "msg/connection.h"
#include "msg/trace.h"

using namespace qvx;

uint32_t clscsendcompl(clsccon* connection, clscsendrqh** request, uint32_t flags) {
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  if (flags != 0) {
    MSG_TRACE(0, "clscsendcompl: (%p) No flags supported 0x%08x\n", static_cast<void*>(connection), flags);
    return CLSC_BAD_ARGUMENT;
  }
  if (!(handle->connection->flags & (CLSC_CON_ASYNC_SEND | CLSC_CON_SEND_THREAD))) {
    MSG_TRACE(0, "clscsendcompl: (%p) Async sends not specified for con\n", static_cast<void*>(connection));
    return CLSC_BAD_ARGUMENT;
  }
  if (!request) {
    MSG_TRACE(0, "clscsendcompl: (%p) send request handle required\n", static_cast<void*>(connection));
    return CLSC_BAD_ARGUMENT;
  }
  Block& block = *handle->connection->block;
  Lock lock = block.lock();
  *request = nullptr;
  // Without a thread, the network is served only when somebody looks, so a caller that polls here
  // drives its own sends.
  if (handle->completed.empty() && !block.is_threaded()) block.look(lock);
  // Nothing has completed yet; the caller recognises this by the null request, not by the result.
  if (handle->completed.empty()) return CLSC_DONE;
  const auto oldest = handle->completed.front();
  *request = oldest->number;
  if (handle->is_given_up) {  // the caller still has to ask what became of it
    // The handle may be gone when the caller asks, so the request keeps a copy of the pointer for
    // clscsendstatus.
    oldest->user_pointer = handle->user_pointer;
    std::erase(handle->requests, oldest->number);
  }
  handle->completed.pop_front();
  ++handle->taken;
  end_if_collected(*handle);
  return CLSC_DONE;
}

uint32_t clscsendstatus(clscsendrqh* request, uint32_t* state, void** message, void** user_pointer) {
  const auto found = send_requests().find(request);
  if (!found) return CLSC_BAD_ARGUMENT;
  if (!state) {
    MSG_TRACE(0, "clscsendstat: (%p) status parameter required\n", static_cast<void*>(request));
    return CLSC_BAD_ARGUMENT;
  }
  if (!message) {
    MSG_TRACE(0, "clscsendstat: (%p) msg parameter required\n", static_cast<void*>(request));
    return CLSC_BAD_ARGUMENT;
  }
  const auto handle = found->handle.lock();
  // Without a handle there is no block to lock.
  Lock lock = handle ? handle->connection->block->lock() : Lock();
  // Looking may complete the request, so its state is read afterwards.
  if (found->state == SendRequest::started && handle && !handle->connection->block->is_threaded())
    handle->connection->block->look(lock);
  *state = found->state;
  *message = found->message;
  if (user_pointer) *user_pointer = handle ? handle->user_pointer : found->user_pointer;
  return found->status;
}

uint32_t clscsendrqhdest(clscsendrqh* request, uint32_t flags) {
  const auto found = send_requests().find(request);
  if (!found) return CLSC_BAD_ARGUMENT;
  if (flags != 0) {
    MSG_TRACE(0, "clscsendrqhdest: (%p) No flags supported 0x%08x\n", static_cast<void*>(request), flags);
    return CLSC_BAD_ARGUMENT;
  }
  const auto handle = found->handle.lock();
  const Lock lock = handle ? handle->connection->block->lock() : Lock();
  // An incomplete request may still be in the queue, and its message is yet to be written.
  if (found->state != SendRequest::complete) {
    MSG_TRACE(0, "clscsendrqhdest: (%p) send incomplete, status %d\n", static_cast<void*>(request),
              int(found->state));
    return CLSC_BAD_ARGUMENT;
  }
  if (handle) {
    // Otherwise clscsendcompl could hand out a number that is no longer valid.
    std::erase(handle->completed, found);
    std::erase(handle->requests, request);
    end_if_collected(*handle);
  }
  send_requests().remove(request);
  return CLSC_DONE;
}

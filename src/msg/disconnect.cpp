/*
 * Gives up a handle, or stops new traffic on a handle or its whole connection, after turning the
 * caller's number into the handle and taking its block's lock.
 */
#include "msg/listener.h"
#include "msg/trace.h"

using namespace qvx;

uint32_t clscdisc(clsccon* number) {
  const auto handle = handles().find(number);
  if (!handle) return CLSC_BAD_ARGUMENT;
  MSG_TRACE(3, "clscdisc: (%p)\n", static_cast<void*>(number));
  Lock lock = handle->connection->block->lock();
  // The lock may have been waited for while another thread gave up the same handle.
  if (handle->is_closing) return CLSC_BAD_ARGUMENT;
  disconnect(lock, handle);
  return CLSC_DONE;
}

uint32_t clscconquiesce(clsccon* number, uint32_t flags) {
  constexpr uint32_t kOnlyThisHandle = 0x1;
  const auto handle = handles().find(number);
  if (!handle) return CLSC_BAD_ARGUMENT;
  Connection& connection = *handle->connection;
  Lock lock = connection.block->lock();
  size_t active = 0;
  for (const auto& [id, other] : connection.handles) active += !other->is_quiesced;
  // With two active handles the flag stops this one alone. If this is the only active one, the
  // whole connection is quiesced in spite of the flag.
  if (flags & kOnlyThisHandle && (active != 1 || handle->is_quiesced)) {
    quiesce(*handle);
    return CLSC_DONE;
  }
  connection.is_quiesced = true;
  for (const auto& [id, other] : connection.handles) quiesce(*other);
  connection.update_interest();
  if (const auto listener = listener_of(*handle)) listener->end_proofs(lock);
  return CLSC_DONE;
}

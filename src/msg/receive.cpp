/*
 * Hands a handle's messages to their receiver, or the reason why none will come. Queued messages
 * are moved out as a Frame under the block's lock, and `clscreceive` copies them after releasing
 * it. When it has to wait, it lends the caller's buffer to the connection as a Landing, so that a
 * message can arrive there without the queue. Each message taken and each end reported raises
 * `taken`, which lets clscselect tell of the same kind of event again.
 */
#include "msg/receive.h"

#include <algorithm>
#include <new>

#include "msg/trace.h"

namespace qvx {
namespace {

bool can_get_more(const Handle& handle) {
  const Connection& connection = *handle.connection;
  // While the connection is still being made, a handle that is not active may wait all the same.
  const bool is_active = handle.is_active || connection.stage == Connection::Stage::connecting;
  return is_active && !handle.is_quiesced && !connection.is_quiesced && !connection.has_ended();
}

// False means that the time is over. True doesn't promise a message: the queue may be empty
// because nothing more can come.
bool wait_for_message(Lock& lock, Handle& handle, Deadline deadline) {
  return handle.connection->block->wait(lock, deadline,
                                        [&] { return !handle.messages.empty() || !can_get_more(handle); });
}

/// Lends a receiver's buffer to its connection; the stack must not be written when something throws.
struct Loan {
  Connection& connection;
  Landing& landing;
  /// Only a buffer that a message has begun in: the connection may be read by another thread meanwhile, and
  /// then it knows nothing of this one.
  ~Loan() {
    // The connection needs the part that has come so far, or the rest of the message would lack
    // its beginning.
    if (landing.filled > 0 && !landing.done) connection.take_back(landing);
  }
};

/// Why nothing more will come.
uint32_t end_of(Handle& handle) {
  // Without `is_active`, clscselect no longer shows this end as a message event.
  handle.is_active = false;
  ++handle.taken;
  const uint32_t status = handle.connection->status;
  const void* const number = handle.number;
  if (status == CLSC_DONE) {
    handle.connection->complain("clscreceive: (%p) Connection not active", number);
    return CLSC_NOT_ACTIVE;
  }
  if (status != CLSC_DISCONNECTED && status != CLSC_FAILED) {
    MSG_TRACE(2, "clscreceive: (%p) Physical connection (%p) not active, rc %d\n", number,
              static_cast<void*>(handle.connection.get()), int(status));
  }
  return status;
}

/// Takes the next message out, to be copied without the lock. Of one that is too long the buffer gets the
/// beginning.
uint32_t take_frame(Handle& handle, void* buffer, uint32_t size, Frame& frame) {
  if (handle.messages.empty()) return CLSC_NO_MESSAGE;
  const Frame& next = handle.messages.front();
  // Such a message stays first in the queue. Of 100 bytes a buffer of 64 gets the first 64, and a
  // later call with room for 100 gets them all.
  if (next.size() > size) {
    std::copy_n(next.data(), size, static_cast<char*>(buffer));
    return CLSC_TOO_LONG;
  }
  frame = handle.connection->take_first(handle);
  ++handle.taken;
  return CLSC_DONE;
}

/// What the caller gets without waiting; 7 when waiting makes sense.
uint32_t take_now(Handle& handle, void* buffer, uint32_t size, Frame& frame) {
  if (handle.is_open) {
    const uint32_t status = take_frame(handle, buffer, size, frame);
    if (status != CLSC_NO_MESSAGE) return status;
  }
  // Messages that wait in an open handle go before a post, and a post before the end.
  if (handle.posts > 0) return CLSC_POSTED;
  return can_get_more(handle) ? CLSC_NO_MESSAGE : end_of(handle);
}

}  // namespace

uint32_t take_message(Handle& handle, void* buffer, uint32_t size) {
  Frame frame;
  const uint32_t status = take_frame(handle, buffer, size, frame);
  // Unless a message was taken the frame is empty, so the beginning of one that is too long stays
  // in the buffer.
  std::copy_n(frame.data(), frame.size(), static_cast<char*>(buffer));
  return status;
}

uint32_t receive_frame(Lock& lock, Handle& handle, Frame& frame, Deadline deadline) {
  if (!wait_for_message(lock, handle, deadline)) return CLSC_TIMEOUT;
  if (handle.messages.empty()) return end_of(handle);
  frame = handle.connection->take_first(handle);
  ++handle.taken;
  return CLSC_DONE;
}

uint32_t receive_message(Lock& lock, Handle& handle, void* buffer, uint32_t size, Deadline deadline) {
  if (!wait_for_message(lock, handle, deadline)) return CLSC_TIMEOUT;
  const uint32_t status = take_message(handle, buffer, size);
  return status == CLSC_NO_MESSAGE ? end_of(handle) : status;
}

}  // namespace qvx

using namespace qvx;

uint32_t clscreceive(clsccon* connection, void* message, uint32_t size, uint32_t limit, uint32_t,
                     uint32_t flags) try {
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  if (!message) {
    MSG_TRACE(0, "clscreceive: (%p) No msg buffer specified\n", static_cast<void*>(connection));
    return CLSC_BAD_ARGUMENT;
  }
  // Even a message that is too long must leave its whole header in the buffer, for the trace below
  // reads it there.
  if (size < kHeaderSize) {
    MSG_TRACE(0, "clscreceive: (%p) Msg buffer size too small, %d\n", static_cast<void*>(connection),
              int(size));
    return CLSC_BAD_ARGUMENT;
  }
  Block& block = *handle->connection->block;
  const bool blocks = flags & CLSC_RECEIVE_BLOCK;
  Lock lock = block.lock();
  handle->connection->use();
  // Other kinds of connection may wait here before they are open; `take_now` leaves their messages
  // in the queue until then.
  const bool is_strangers = handle->connection->kind == Connection::Kind::answered && !handle->is_open;
  if (is_strangers) {
    handle->connection->complain("clscreceive: (%p) Connection not active", static_cast<void*>(connection));
    return CLSC_NOT_ACTIVE;
  }
  Frame frame;
  uint32_t status = take_now(*handle, message, size, frame);
  const bool only_looks = !blocks && limit == 0;
  // With a thread, a mere look ends here. Without one it goes on to a wait of no length, since
  // nobody else reads the network.
  if (status == CLSC_NO_MESSAGE && !(only_looks && block.is_threaded())) {
    const bool looks_once = flags & CLSC_RECEIVE_ONCE && !block.is_threaded();
    // CLSC_RECEIVE_BLOCK overrides `limit`: with 500 it still waits without end. In a block
    // without a thread CLSC_RECEIVE_ONCE overrides both and makes it 0 ms.
    const Deadline deadline = blocks && !looks_once
                                  ? Deadline::never()
                                  : Deadline::after(std::chrono::milliseconds(looks_once ? 0 : limit));
    Landing landing{handle.get(), handle->id, static_cast<char*>(message), size};
    // Each of these conditions gives the caller an answer other than CLSC_NO_MESSAGE.
    const auto has_end = [&] {
      return landing.done || (handle->is_open && !handle->messages.empty()) || handle->posts > 0 ||
             !can_get_more(*handle);
    };
    bool is_over;
    {
      // Has to end before `take_now` below, which may write to the same buffer.
      const Loan loan{*handle->connection, landing};
      is_over = block.wait(lock, deadline, has_end, &landing);
    }
    // This message never was in the queue, so it is counted here.
    if (landing.done) {
      ++handle->taken;
      status = CLSC_DONE;
    } else if (is_over) {
      status = take_now(*handle, message, size, frame);
    }
  }
  // A post is used up only by the call that reports it.
  if (status == CLSC_POSTED) --handle->posts;
  lock.unlock();
  std::copy_n(frame.data(), frame.size(), static_cast<char*>(message));
  // A limit of 50 that brought nothing ends as CLSC_TIMEOUT; with a limit of 0, or with
  // CLSC_RECEIVE_BLOCK, it stays CLSC_NO_MESSAGE.
  if (status == CLSC_NO_MESSAGE && limit > 0 && !blocks) status = CLSC_TIMEOUT;
  if (status == CLSC_TOO_LONG) {
    const auto* const header = static_cast<const clscmsghdr*>(message);
    MSG_TRACE(2, "clscreceive: (%p) EMSGSZ error, msg type %d, size %d, bufsize %d",
              static_cast<void*>(connection), header->type, int(header->length), int(size));
  }
  MSG_TRACE(3, "clscreceive: (%p,%u) rc = %d\n", static_cast<void*>(connection), handle->connection->created,
            int(status));
  return status;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

/*
 * Sends messages of a handle over its connection, either at once, where the caller waits until the
 * message is written, or later, where a request joins the connection's queue. clscsendx checks the
 * arguments, takes the block's lock and picks the way. Both ways end in Connection::write, which
 * releases the lock while it writes; the writer field keeps others out meanwhile. A full socket
 * clears has_room, and sending goes on once that is set again. Whoever has waited must ask for
 * obstacles again, since the state can change while the lock is free.
 */
#include "msg/send.h"

#include <algorithm>
#include <new>
#include <utility>

#include "msg/connection.h"
#include "msg/network_error.h"
#include "msg/network_trace.h"
#include "msg/trace.h"

namespace qvx {
namespace {

// With both flags set the caller waits for the network, so check_form takes no request from it.
bool sends_later(const Connection& connection) {
  return connection.flags & CLSC_CON_ASYNC_SEND && !(connection.flags & CLSC_CON_SEND_THREAD);
}

/// After each of these a sender tells that it still waits.
constexpr auto kLongWait = std::chrono::seconds(4);

/// Why a handle cannot send now; 0 when it can.
uint32_t obstacle(const Handle& handle) {
  const Connection& connection = *handle.connection;
  // The connection's own status goes first because it tells more than CLSC_NOT_ACTIVE.
  if (connection.status != CLSC_DONE) return connection.status;
  const bool can_send =
      handle.is_active && connection.is_usable() && !handle.is_quiesced && !connection.is_quiesced;
  return can_send ? CLSC_DONE : CLSC_NOT_ACTIVE;
}

/// Waits for the peer to read. False when the deadline has passed.
bool wait_for_room(Lock& lock, Handle& handle, Deadline deadline, uint32_t written, uint32_t length) {
  Connection& connection = *handle.connection;
  for (;;) {
    // The wait is cut into pieces to complain in between: with 10 seconds left it complains after
    // 4 and 8, and the third piece ends at the deadline itself. An obstacle also ends the wait
    // with true, so the caller has to check for one.
    const Deadline pause = std::min(deadline, Deadline::after(kLongWait));
    if (connection.block->wait(lock, pause, [&] { return connection.has_room || obstacle(handle); }))
      return true;
    if (pause == deadline) return false;
    connection.complain("clsc_send: waiting for space to write on icon (%p). %d/%d sent",
                        static_cast<void*>(&connection), int(written), int(length));
  }
}

/// Waits until nobody else writes. Who finds others waiting lets one of them go first, or a thread with long
/// messages would keep all others from sending. False when the deadline has passed.
bool wait_for_turn(Lock& lock, const Handle& handle, Deadline deadline) {
  Connection& connection = *handle.connection;
  const auto is_free = [&] { return !connection.writer && connection.outgoing.empty(); };
  bool in_time = true;
  // Even when the connection is free, a newcomer queues behind senders that already wait.
  if (!is_free() || connection.waiting_senders > 0) {
    const bool lets_one_go = is_free();
    // The lambda keeps the value of turns from now; a different value later means that somebody
    // has had a turn. waiting_senders already counts this sender when the test runs, so 1 means
    // that there is nobody to let go first.
    const auto may_go = [&, turns = connection.turns] {
      const bool has_one_gone = connection.turns != turns || connection.waiting_senders == 1;
      return is_free() && (!lets_one_go || has_one_gone);
    };
    ++connection.waiting_senders;
    in_time = connection.block->wait(lock, deadline, [&] { return may_go() || obstacle(handle); });
    --connection.waiting_senders;
  }
  ++connection.turns;  // also of who leaves: others may have let him go first
  return in_time;
}

uint32_t send_at_once(Lock& lock, Handle& handle, char* message, uint32_t length, Deadline deadline) {
  Connection& connection = *handle.connection;
  if (!wait_for_turn(lock, handle, deadline)) return CLSC_TIMEOUT;
  if (const uint32_t status = obstacle(handle)) return status;

  uint32_t written = 0;
  int error;
  // EAGAIN means that the socket is full. written keeps its value between the rounds, so the next
  // write goes on where the last one stopped.
  while ((error = connection.write(lock, &handle, message, length, written)) == EAGAIN) {
    // write has reset the writer, but the lock is held since then, so nobody could slip in.
    connection.writer = &handle;  // nobody else may write before this message is complete
    connection.has_room = false;
    connection.update_interest();
    const bool goes_on = wait_for_room(lock, handle, deadline, written, length);
    connection.writer.reset();
    const uint32_t status = goes_on ? obstacle(handle) : CLSC_TIMEOUT;
    if (status == CLSC_DONE) continue;
    // An obstacle after 400 of 1000 bytes: the other 600 must still go out, or the peer would take
    // the next message for their place. They are queued as a copy, since the caller gets its
    // buffer back.
    if (written > 0 && goes_on) {
      connection.take_over_rest({message + written, length - written});
    } else if (written > 0) {
      connection.fail(CLSC_FAILED);  // the peer cannot find the next message any more
    }
    return status;
  }
  return error ? connection.send_failed(error) : CLSC_DONE;
}

uint32_t send_later(Lock& lock, Handle& handle, char* message, uint32_t length, Deadline deadline,
                    clscsendrqh** number) {
  const auto request = std::make_shared<SendRequest>();
  // The list node is allocated here, before anything is registered. Later the request moves
  // between queues by splicing, which needs no memory and cannot fail.
  SendQueue place{request};
  request->handle = handle.weak_from_this();
  request->message = message;
  request->length = length;
  request->deadline = deadline;
  request->number = send_requests().add(request);
  try {
    handle.requests.push_back(request->number);
  } catch (const std::bad_alloc&) {
    send_requests().remove(request->number);
    throw;
  }
  *number = request->number;
  Connection& connection = *handle.connection;
  // The call itself still succeeds: the obstacle becomes the status of a completed request, which
  // the caller collects like any other.
  if (const uint32_t status = obstacle(handle)) {
    connection.complete(std::move(place), status);
    return CLSC_DONE;
  }
  request->state = SendRequest::started;
  connection.outgoing.splice(connection.outgoing.end(), place);
  if (!deadline.is_never()) connection.block->remind(deadline);
  // This may already write the whole message, so the request can be complete before the caller
  // sees its number.
  connection.flush(lock);
  return CLSC_DONE;
}

}  // namespace

HandleTable<clscsendrqh, SendRequest>& send_requests() {
  return HandleTable<clscsendrqh, SendRequest>::only();
}

int Connection::write(Lock& lock, Handle* handle, char* message, uint32_t length, uint32_t& written) {
  writer = handle;
  // A message is numbered at its first byte only. If the socket takes nothing, written stays 0,
  // the sequence does not advance and the next call numbers the message again. If it took 200
  // bytes, the next call leaves the header alone.
  const bool begins = handle && written == 0;
  if (begins) number_message(*handle, message);
  int error = 0;
  {
    // Others can change the connection from here to the end of the block, though they may not
    // write, as writer is set.
    const Unlocked unlocked(lock);
    while (written < length && error == 0) {
      const Stream::Moved moved = stream.send(message + written, length - written);
      written += uint32_t(moved.bytes);
      error = moved.error;
      NETWORK_TRACE(2, "socket %d: sent %zu bytes, error %d", stream.fd(), moved.bytes, moved.error);
    }
  }
  writer.reset();
  if (begins && written > 0) ++handle->sequence;
  return error;
}

void Connection::take_over_rest(std::string_view rest) try {
  if (!is_usable()) return;
  const auto has_use = [](const auto& entry) { return !entry.second->is_quiesced; };
  if (std::ranges::none_of(handles, has_use)) return fail(CLSC_FAILED);
  // The request has no handle, so flush writes it without numbering and complete tells nobody
  // about it.
  const auto request = std::make_shared<SendRequest>();
  request->own = rest;
  request->message = request->own.data();
  request->length = uint32_t(rest.size());
  // It goes before all waiting messages because its bytes must directly follow those already sent.
  outgoing.push_front(request);
  if (writer) return;  // who looks at the queue afterwards
  has_room = false;    // or there would be nothing to wait for
  update_interest();
} catch (const std::bad_alloc&) {
  fail(CLSC_MEMORY);
}

uint32_t Connection::send_failed(int error) {
  const NetworkError numbers = network_error(error);
  if (numbers.second == kTransport) {
    complain("clsc_send_msg: (%p) NS err (%d, %d), transport (%d, %d, %d)", static_cast<void*>(this),
             numbers.first, numbers.second, error, 0, 0);
    fail(CLSC_LOST);
  } else {
    // The peer's last words may still lie in the socket: whoever reads them meets the end behind them.
    MSG_TRACE(1, "clsc_send_msg: (%p) connection closed\n", static_cast<void*>(this));
  }
  // If the connection has not ended, its status would not show the failure, hence
  // CLSC_UNREACHABLE.
  return has_ended() ? status : uint32_t(CLSC_UNREACHABLE);
}

void Connection::flush(Lock& lock) {
  while (!outgoing.empty() && !writer && has_room && is_usable()) {
    // A message that is being written is not in the queue: nobody else may complete it.
    SendQueue taken = take_out(outgoing, outgoing.begin());
    // This second reference keeps the request alive after complete has taken the queue that held
    // it.
    const auto request = taken.front();
    const auto handle = request->handle.lock();
    const int error = write(lock, handle.get(), request->message, request->length, request->written);
    if (error == 0) {
      complete(std::move(taken), CLSC_DONE);
    } else if (error != EAGAIN) {
      complete(std::move(taken), send_failed(error));
    } else if (!is_usable()) {
      complete(std::move(taken), status);
    } else if (handle && handle->is_quiesced) {
      complete(std::move(taken), CLSC_NOT_ACTIVE);
      // The peer has seen nothing of this message, so it can be dropped whole and the next one
      // tried.
      if (request->written == 0) continue;
      take_over_rest({request->message + request->written, request->length - request->written});
    } else {
      // This ends the loop. A message with 300 of 1000 bytes written returns to the front and
      // continues at byte 300 in the next flush.
      has_room = false;
      outgoing.splice(outgoing.begin(), taken);
      block->remind(request->deadline);  // it may have passed meanwhile
    }
  }
  update_interest();
  // Senders in wait_for_turn may find the queue empty now.
  block->changed();
}

// Expects exactly one request in the queue. If its handle is gone, the request merely leaves the
// queue; its number can still be found in send_requests until the caller destroys it.
void Connection::complete(SendQueue taken, uint32_t with_status) {
  SendRequest& request = *taken.front();
  request.state = SendRequest::complete;
  request.status = with_status;
  if (const auto handle = request.handle.lock()) {
    handle->completed.splice(handle->completed.end(), taken);
    notice(*handle);
  }
}

uint32_t send_message(Lock& lock, Handle& handle, void* message, uint32_t length, Deadline deadline) {
  const uint32_t status = send_at_once(lock, handle, static_cast<char*>(message), length, deadline);
  // Both branches wake the other senders, since flush ends with the same call.
  if (handle.connection->outgoing.empty()) {
    handle.connection->block->changed();
  } else {
    handle.connection->flush(lock);  // what others have left meanwhile
  }
  return status;
}

}  // namespace qvx

using namespace qvx;

namespace {

/// What all forms of sending ask of their arguments.
uint32_t check_message(const void* message, uint32_t length) {
  if (!message) {
    MSG_TRACE(0, "clscsendx: NULL msg passed as param\n");
  } else if (length == 0) {
    MSG_TRACE(0, "clscsendx: NULL msg length passed as param\n");
  } else if (length < kHeaderSize || static_cast<const clscmsghdr*>(message)->length != length) {
    MSG_TRACE(0, "clscsendx: msg length param inconsistent with size in header\n");
  } else if (length > kLongestMessage) {
    MSG_TRACE(0, "clscsendx: msg length %u exceeds maximum length %u\n", length, kLongestMessage);
  } else {
    return CLSC_DONE;
  }
  return CLSC_BAD_ARGUMENT;
}

// A request must be given exactly when the connection sends later. A time limit needs either of
// the two flags; 0 seconds is allowed everywhere.
uint32_t check_form(const Handle& handle, bool has_request, uint32_t seconds) {
  const void* const number = handle.number;
  if (seconds && !(handle.connection->flags & (CLSC_CON_ASYNC_SEND | CLSC_CON_SEND_THREAD))) {
    MSG_TRACE(
        0,
        "clscsendx: (%p) timed sends supported only for connections opened with CLSC_CON_SEND_THREAD or "
        "CLSC_CON_ASYNC_SEND\n",
        number);
  } else if (sends_later(*handle.connection) && !has_request) {
    MSG_TRACE(
        0, "clscsendx: (%p) send request header required for connections opened with CLSC_CON_ASYNC_SEND\n",
        number);
  } else if (!sends_later(*handle.connection) && has_request) {
    MSG_TRACE(
        0, "clscsendx: (%p) send request header valid only for connections opened with CLSC_CON_ASYNC_SEND\n",
        number);
  } else {
    return CLSC_DONE;
  }
  return CLSC_BAD_ARGUMENT;
}

/// A limit of whole seconds passes when more than that many have.
Deadline send_limit(uint32_t seconds) {
  // A limit of 3 seconds ends after 4. The wider type keeps the largest uint32_t from wrapping to
  // 0 when 1 is added.
  return seconds ? Deadline::after(std::chrono::seconds(uint64_t(seconds) + 1)) : Deadline::never();
}

}  // namespace

uint32_t clscsendx(clsccon* connection, void* message, uint32_t length, clscsendrqh** request,
                   uint32_t seconds, uint32_t) try {
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  if (const uint32_t status = check_message(message, length)) return status;
  if (const uint32_t status = check_form(*handle, request != nullptr, seconds)) return status;

  // A call refused for its arguments leaves the caller's variable untouched; from here on it is
  // null unless a request was made.
  if (request) *request = nullptr;
  Connection& inner = *handle->connection;
  Lock lock = inner.block->lock();
  inner.use();
  // The receiver reads marks such as kDisconnect from this field, so values left by the caller
  // must not go out.
  static_cast<clscmsghdr*>(message)->flags = 0;
  const bool is_strangers = inner.kind == Connection::Kind::answered && !handle->is_open;
  // An inactive handle whose connection has a status of its own passes on, so that this status can
  // be returned below.
  if (is_strangers || (!handle->is_active && inner.status == CLSC_DONE)) {
    inner.complain("clscsendx: (%p) Connection not active", static_cast<void*>(connection));
    return CLSC_NOT_ACTIVE;
  }
  if (!inner.is_usable()) {
    inner.complain("clscsendx: (%p) Physical connection (%p) not active", static_cast<void*>(connection),
                   static_cast<void*>(&inner));
    return inner.status;
  }
  if (request)
    return send_later(lock, *handle, static_cast<char*>(message), length, send_limit(seconds), request);
  const uint32_t status = send_message(lock, *handle, message, length, send_limit(seconds));
  MSG_TRACE(3, "clscsendx: (%p) sent msg type %d, size %d, rc %d srqh (%p)\n", static_cast<void*>(connection),
            static_cast<const clscmsghdr*>(message)->type, int(length), int(status),
            static_cast<void*>(request));
  return status;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

// Waits without limit. A connection that sends later refuses this with CLSC_BAD_ARGUMENT, as there
// is no request.
uint32_t clscsend(clsccon* connection, void* message, uint32_t length) {
  return clscsendx(connection, message, length, nullptr, 0, 0);
}

uint32_t clscsendtimed(clsccon* connection, void* message, uint32_t length, uint32_t seconds,
                       uint32_t value) {
  return clscsendx(connection, message, length, nullptr, seconds, value);
}

/*
 * Sets up outgoing connections and answers a few calls on existing ones: sharing, waiting for
 * completion, addresses and the user pointer. A connect makes the connection and its first handle
 * under the block's lock, starts the stream, and then either returns at once or waits for the
 * peer's introduction and the checks that the flags ask for. Whatever fails after the handle
 * exists ends in a disconnect, so the caller gets either a handle that works or none. The lock is
 * released around slow steps, so state read before them may have changed afterwards.
 */
#include "msg/connect.h"

#include <algorithm>
#include <new>
#include <system_error>

#include "msg/authenticate.h"
#include "msg/handshake.h"
#include "msg/network_error.h"
#include "msg/trace.h"
#include "msg/trusted_server.h"
#include "platform/text.h"

namespace qvx {
namespace {

void trace_unreachable(const Connection& connection, const char* address, int error) {
  const NetworkError numbers = network_error(error);
  const void* const number = &connection;
  // A missing listener is traced at level 2 when the caller declared it optional; other errors go
  // out at level 0 whatever the flags say.
  if (numbers.first == kNoListener) {
    MSG_TRACE(connection.flags & CLSC_CON_LISTENER_OPTIONAL ? 2 : 0, "clsc_connect: (%p) no listener at %s\n",
              number, address);
  } else {
    MSG_TRACE(0, "clsc_connect: (%p) NS err (%d, %d), transport (%d, %d, %d) to %s\n", number, numbers.first,
              numbers.second, error, 0, 0, address);
  }
}

/// Starts the stream of a new connection; false when that failed at once.
bool start_stream(Lock& lock, Connection& connection, const char* address, Deadline deadline) {
  try {
    const auto endpoint = Endpoint::parse(address);
    // An address that cannot be parsed takes the same way as a failed connect: it is traced with
    // EINVAL and reported as unreachable.
    if (!endpoint) throw std::system_error(EINVAL, std::generic_category(), "address");
    Stream stream;
    bool is_pending;
    {
      // Connecting may last until the deadline, and other threads need the block meanwhile.
      const Unlocked unlocked(lock);
      // An asynchronous caller must not be held up here, so it gets no time at all to wait.
      const Deadline for_place = connection.flags & CLSC_CON_ASYNC_CONNECT
                                     ? Deadline::after(std::chrono::milliseconds(0))
                                     : deadline;
      stream = Stream::connect(*endpoint, for_place, is_pending);
    }
    if (connection.block->is_ending()) return false;  // nobody would serve it any more
    // Without this stage `check_server` and `clscgetaddr` would take the stream for one that
    // stands. A pending connection isn't introduced here, since there is nobody to send to yet.
    if (is_pending) connection.stage = Connection::Stage::connecting;
    connection.attach(std::move(stream));
    if (!is_pending) connection.introduce();
    return true;
  } catch (const std::system_error& failure) {
    trace_unreachable(connection, address, failure.code().value());
    if (failure.code().value() == EACCES) MSG_TRACE(0, "clsc_connect: %s\n", failure.what());
    connection.status = CLSC_UNREACHABLE;
    return false;
  }
}

/// Looks who listens, as soon as the stream stands.
uint32_t check_server(Lock& lock, const Connection& connection, Deadline deadline) {
  const auto has_end = [&] {
    return connection.stage != Connection::Stage::connecting || connection.block->is_ending();
  };
  const Deadline until_known = std::min(deadline, Deadline::after(longest_unknown));
  if (!connection.block->wait(lock, until_known, has_end)) {
    // Two limits can end the wait. If the caller's own has passed it is a timeout, otherwise the
    // server took longer than `longest_unknown` and counts as unreachable; `clscconnect` passes on
    // only the latter as it is.
    return deadline.passed() ? CLSC_TIMEOUT : CLSC_UNREACHABLE;
  }
  if (!connection.is_usable()) return CLSC_DONE;  // whoever waits for the peer finds out why
  // The connection may end while the lock is free; `finish` looks at its state again afterwards.
  const Unlocked unlocked(lock);
  return is_trusted_server(connection) ? CLSC_DONE : CLSC_NOT_AUTHORISED;
}

/// Waits for the peer's connect message and, if asked, for the handshake.
uint32_t finish(Lock& lock, Handle& handle, const char* address, const Authentication& authentication,
                Deadline deadline) {
  Connection& connection = *handle.connection;
  if (connection.flags & kOnlyTrusted) {
    // Comes before the wait and the handshake, so that a listener which fails the check gets no
    // further. The test needs CLSC_DONE to be 0.
    if (const uint32_t status = check_server(lock, connection, deadline)) return status;
  }
  const auto has_end = [&] {
    return connection.is_introduced || connection.has_ended() || connection.block->is_ending();
  };
  if (!connection.block->wait(lock, deadline, has_end)) return CLSC_TIMEOUT;
  if (!connection.is_introduced) {
    // A connect that was pending leaves its error here when it fails; with 0 the stream stood and
    // the connection ended later, or the block is ending.
    if (connection.connect_error != 0) {
      trace_unreachable(connection, address, connection.connect_error);
    } else {
      MSG_TRACE(0, "clscconnect: (%p) receive failed rc %d\n", static_cast<void*>(handle.number),
                int(connection.status));
    }
    // Any other reason, the end of the block included, is reported as unreachable.
    return connection.status == CLSC_FAILED ? CLSC_FAILED : CLSC_UNREACHABLE;
  }
  if (connection.flags & CLSC_CON_AUTHENTICATE) {
    // The lock is free only inside the lambda; it is held again when the result is assigned.
    connection.peer_user = [&] {
      const Unlocked unlocked(lock);
      return user_at_the_other_end(connection.stream);
    }();
    if (const uint32_t status = authenticate(lock, handle, authentication)) return status;
  }
  // The caller learns of the completion from the return value. For an asynchronous connect this
  // stays unset here, and `clscwaitconnectcompl` reports it.
  connection.is_reported = true;
  connection.open();
  return CLSC_DONE;
}

}  // namespace

uint32_t connect(const std::shared_ptr<Block>& block, const char* address, void* user_pointer, uint32_t flags,
                 const Authentication& authentication, Deadline deadline, std::shared_ptr<Handle>& handle) {
  Lock lock = block->lock();
  const auto connection =
      std::make_shared<Connection>(block, Connection::Kind::outgoing, flags, user_pointer);
  connection->unread.count_for({});
  handle = connection->add_handle(0, nullptr);
  // Stays as it is when `start_stream` says no.
  uint32_t status = CLSC_UNREACHABLE;
  try {
    if (!start_stream(lock, *connection, address, deadline)) {
      // The status stands.
    } else if (flags & CLSC_CON_ASYNC_CONNECT) {
      // Done means only that the attempt has begun; the peer may not have answered, and a later
      // failure shows in the connection's status.
      connection->open();
      status = CLSC_DONE;
    } else {
      status = finish(lock, *handle, address, authentication, deadline);
    }
  } catch (const std::bad_alloc&) {
    // Caught here and not left to `clscconnect`, because the handle already exists and has to be
    // disconnected below.
    status = CLSC_MEMORY;
  }
  if (status == CLSC_DONE) return status;
  disconnect(lock, handle);
  handle.reset();
  return status;
}

}  // namespace qvx

using namespace qvx;

uint32_t clscconnect(clscugblm* block_number, const char* address, void* user_pointer, clsccon** connection,
                     const char* repository, clscauthfn authorise, char* user, uint32_t user_size,
                     uint32_t seconds, uint32_t flags) try {
  if (!connection) return CLSC_BAD_ARGUMENT;
  *connection = nullptr;
  const auto block = blocks().find(block_number);
  if (!block || !address) return CLSC_BAD_ARGUMENT;
  // The lock is held for this look only. The block may begin to end before `connect` takes it
  // again, so `start_stream` looks once more.
  if (const Lock lock = block->lock(); block->is_ending()) {
    MSG_TRACE(0, "clscconnect: ugblm (%p) dead\n", static_cast<void*>(block_number));
    return CLSC_BAD_ARGUMENT;
  }
  if (flags & CLSC_CON_SEND_THREAD && !block->is_in_threaded_context()) {
    MSG_TRACE(0, "clscconnect: Send via thread requested but CLSC not initialized as threaded\n");
    return CLSC_BAD_ARGUMENT;
  }
  // The handshake is part of `finish`, which an asynchronous connect doesn't go through.
  if (flags & CLSC_CON_AUTHENTICATE && flags & CLSC_CON_ASYNC_CONNECT) {
    MSG_TRACE(0, "clscconnect: Local authentication with asynchronous connect not supported\n");
    return CLSC_BAD_ARGUMENT;
  }
  // `seconds` counts only together with authentication: 5 without that flag is passed on as 0. The
  // one deadline covers connecting, introduction and handshake together.
  const Deadline deadline = Handshake::limit(flags & CLSC_CON_AUTHENTICATE ? seconds : 0);
  std::shared_ptr<Handle> handle;
  uint32_t status = connect(block, address, user_pointer, flags,
                            {repository, authorise, user, user_size, deadline}, deadline, handle);
  if (handle) *connection = handle->number;
  // Callers see three outcomes: timeouts, lack of memory and a server or user that isn't
  // authorised all become CLSC_FAILED.
  if (status != CLSC_DONE && status != CLSC_UNREACHABLE) status = CLSC_FAILED;
  MSG_TRACE(3, "clscconnect: (%p) con (%p) rc %d\n", static_cast<void*>(block_number),
            static_cast<void*>(*connection), int(status));
  return status;
} catch (const std::bad_alloc&) {
  return CLSC_FAILED;
}

uint32_t clscconnectshr(clsccon* connection, void* user_pointer, clsccon** shared, uint32_t) try {
  if (!shared) return CLSC_BAD_ARGUMENT;
  *shared = nullptr;
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  Connection& inner = *handle->connection;
  const Lock lock = inner.block->lock();
  inner.use();
  // An answered connection cannot be shared before it has been opened.
  const bool is_strangers = inner.kind == Connection::Kind::answered && !inner.is_open;
  if (!inner.is_usable() || inner.is_quiesced || handle->is_closing || is_strangers) {
    MSG_TRACE(0, "clscconnectshr: (%p) Internal conn (%p) not viable status 0x%08x\n",
              static_cast<void*>(connection), static_cast<void*>(&inner), inner.status);
    return CLSC_BAD_ARGUMENT;
  }
  const auto further = inner.add_handle(0, user_pointer);
  if (!further) return CLSC_FAILED;
  *shared = further->number;
  return CLSC_DONE;
} catch (const std::bad_alloc&) {
  return CLSC_FAILED;
}

uint32_t clscwaitconnectcompl(clsccon* connection, uint32_t limit, uint32_t flags) try {
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  Connection& inner = *handle->connection;
  Lock lock = inner.block->lock();
  inner.use();
  if (inner.is_quiesced || handle->is_closing) {
    MSG_TRACE(0, "clscwaitconnectcompl: (%p) Internal conn (%p) not viable status 0x%08x\n",
              static_cast<void*>(connection), static_cast<void*>(&inner), inner.status);
    return CLSC_BAD_ARGUMENT;
  }
  if (!(inner.flags & CLSC_CON_ASYNC_CONNECT) || !inner.block->is_threaded()) {
    MSG_TRACE(0, "clscwaitconnectcompl: connection isn't ASYNC CONNECT with  active monitor thread");
    return CLSC_BAD_ARGUMENT;
  }
  // The handle's own state counts too, so that quiescing it releases a thread that waits here.
  const auto has_end = [&] { return inner.is_introduced || inner.has_ended() || handle->is_quiesced; };
  const bool blocks = flags & CLSC_RECEIVE_BLOCK;
  // A limit of 0 only asks, unless the flag to block is set; then the limit is ignored and the
  // wait has no end.
  if (!has_end() && limit == 0 && !blocks) return CLSC_NOT_READY;
  const Deadline deadline = blocks ? Deadline::never() : Deadline::after(std::chrono::milliseconds(limit));
  if (!inner.block->wait(lock, deadline, has_end)) return CLSC_TIMEOUT;
  // The order matters: a completion reported before is confirmed without a second notice, even if
  // the connection has ended since. Only then do a dead connection and a quiesced handle count.
  if (inner.is_reported && inner.is_introduced) return CLSC_DONE;
  if (!inner.is_usable()) return inner.status;
  if (handle->is_quiesced) return CLSC_NOT_ACTIVE;
  inner.is_reported = true;
  notice(*handle);
  return CLSC_DONE;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

uint32_t clscgetaddr(clsccon* connection, char* address, uint32_t size, uint32_t flags) {
  constexpr uint32_t kPeers = 0x40;
  const auto handle = handles().find(connection);
  if (!handle || !address) return CLSC_BAD_ARGUMENT;
  const Lock lock = handle->connection->block->lock();
  const Stream& stream = handle->connection->stream;
  // While the stage is still connecting the stream exists already, but its ends aren't settled.
  if (!stream || handle->connection->stage == Connection::Stage::connecting) {
    handle->connection->complain("clscgetaddr: (%p) Connection not open", static_cast<void*>(connection));
    return CLSC_NOT_ACTIVE;
  }
  try {
    const Endpoint end = flags & kPeers ? stream.peers_end() : stream.local_end();
    return put(address, size, end.text()) ? CLSC_DONE : CLSC_NETWORK;
  } catch (const std::system_error& failure) {
    const NetworkError numbers = network_error(failure.code().value());
    handle->connection->complain("clscgetaddr: (%p) NS err (%d, %d), transport (%d, %d, %d)",
                                 static_cast<void*>(connection), numbers.first, numbers.second,
                                 failure.code().value(), 0, 0);
    return CLSC_NETWORK;
  } catch (const std::bad_alloc&) {
    return CLSC_MEMORY;
  }
}

void clscsetpctx(clsccon* connection, void* user_pointer) {
  const auto handle = handles().find(connection);
  if (!handle) return;
  const Lock lock = handle->connection->block->lock();
  handle->user_pointer = user_pointer;
  // The connection has a pointer of its own, which follows the handle with id 1; other handles
  // change only theirs.
  if (handle->id == 1) handle->connection->user_pointer = user_pointer;
}

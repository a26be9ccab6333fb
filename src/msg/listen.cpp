/*
 * Gives servers their calls for opening a listener, answering what arrives at it and collecting
 * the outcome of a proof made in the background. An answer waits for a pending handle, takes it
 * from the listener, and then opens it as a new connection or as a further handle of a known one.
 * The work is done under the lock of the block. Where the lock is released, for opening a stream
 * or asking the caller's function, the code looks afterwards whether the block or handle has begun
 * to end. Failures come back as status codes, those of memory included.
 */
#include <cstring>
#include <new>
#include <system_error>

#include "msg/authenticate.h"
#include "msg/authenticator.h"
#include "msg/network_error.h"
#include "msg/trace.h"
#include "platform/text.h"
#include "qvx/clsc_server.h"

using namespace qvx;

namespace {

// Turns a system error into a status. An address in use has a status of its own; the other cases
// differ just in what is traced and share CLSC_NETWORK.
uint32_t listen_failed(const std::system_error& failure, const char* address) {
  const int reason = failure.code().value();
  const NetworkError numbers = network_error(reason);
  switch (numbers.first) {
    case kAddressInUse:
      MSG_TRACE(0, "clsclisten: Address already in use: %s\n", address);
      return CLSC_ADDRESS_IN_USE;
    case kBadAddress:
      MSG_TRACE(0, "clsclisten: Bad NS address: %s\n", address);
      break;
    case kNoPermission:
      MSG_TRACE(0, "clsclisten: Permission denied for %s\n", address);
      MSG_TRACE(0, "clsclisten: %s\n", failure.what());
      break;
    default:
      MSG_TRACE(0, "clsclisten: Error listening on: %s\n", address);
      MSG_TRACE(0, "clsclisten: op %d failed, NSerr (%d, %d), transport: (%d, %d, %d)\n", 0, numbers.first,
                numbers.second, reason, 0, 0);
  }
  return CLSC_NETWORK;
}

/// Taking a local name may have to wait for another server, so it is done without the lock.
Stream open_stream(Lock& lock, const char* address) {
  const auto endpoint = Endpoint::parse(address);
  // Thrown as a system error so that an unreadable address takes the same way through
  // listen_failed() as a refusal by the system.
  if (!endpoint) throw std::system_error(EINVAL, std::generic_category(), "address");
  const Unlocked unlocked(lock);
  return Stream::listen(*endpoint);
}

/// Whether the arguments that ask for the peer's account belong together.
uint32_t check_authentication(const Connection& listener, const Authentication& wanted, const void* number) {
  if (wanted.repository && std::strlen(wanted.repository) > kLongestRepository) {
    MSG_TRACE(0, "clscanswer: (%p) invalid authentication repository: %s\n", number, wanted.repository);
    return CLSC_BAD_ARGUMENT;
  }
  // A proof in the background needs just the repository here, because the account name is fetched
  // later with clscauthcheck.
  const bool in_background = listener.flags & CLSC_CON_AUTH_BACKGROUND;
  if (in_background ? wanted.repository != nullptr : wanted.is_complete()) return CLSC_DONE;
  MSG_TRACE(0, "clscanswer: (%p) Some authentication parms missing\n", number);
  return CLSC_BAD_ARGUMENT;
}

/// Waits as the flags say for a new connection.
uint32_t wait_for_connection(Lock& lock, Listener& listener, Handle& listening, uint32_t flags,
                             std::shared_ptr<Handle>& handle) {
  Block& block = *listener.block;
  const auto* const told = Listener::Told::of(listener);
  // A thread that is being told of a further handle doesn't wait, even with CLSC_ANSWER_BLOCK. One
  // that is told of a new connection may.
  const bool blocks = flags & CLSC_ANSWER_BLOCK && (!told || told->is_new());
  // In a block that isn't threaded, a caller that doesn't want to block still goes through wait(),
  // with a limit of 0 ms.
  if (!listener.has_pending(told) && (blocks || !block.is_threaded())) {
    const Deadline deadline = blocks ? Deadline::never() : Deadline::after(std::chrono::milliseconds(0));
    block.wait(lock, deadline, [&] {
      return listener.has_pending(told) || listening.posts > 0 || listening.is_quiesced ||
             !listener.is_usable() || block.is_ending() ||
             (blocks && block.posts > 0 && !block.is_threaded());
    });
  }
  // Tried whatever ended the wait, so a pending handle goes before a post. With posts at 2 and
  // nothing pending, the answer is CLSC_POSTED and 1 remains for the next call.
  handle = listener.take_pending(told, flags & CLSC_CON_AUTHENTICATE);
  if (handle) return CLSC_DONE;
  if (listening.posts > 0) return --listening.posts, CLSC_POSTED;
  // A post to the whole block is used up too, but the caller is told CLSC_NOT_READY.
  if (blocks && block.posts > 0 && !block.is_threaded()) --block.posts;
  return CLSC_NOT_READY;
}

uint32_t accept_new(Lock& lock, Listener& listener, Handle& handle, const Authentication& wanted,
                    uint32_t flags) {
  Connection& connection = *handle.connection;
  connection.user_pointer = handle.user_pointer;
  // These flags concern this call and are not kept with the connection.
  constexpr uint32_t kOwn = CLSC_ANSWER_KNOWN | CLSC_ANSWER_BLOCK | CLSC_CON_ASYNC_CONNECT;
  connection.flags |= flags & ~kOwn;
  const bool authenticates = flags & CLSC_CON_AUTHENTICATE;
  if (listener.flags & CLSC_CON_AUTH_BACKGROUND) {  // clscauthcheck opens it
    if (!authenticates) return CLSC_DONE;
    // Listener::turn_away() has taken the authenticator out when the listener is ending.
    if (!listener.authenticator) return CLSC_FAILED;
    listener.authenticator->add(handle.shared_from_this(), wanted);
    return CLSC_DONE;
  }
  if (authenticates) {
    // In this queue Listener::end_proofs() can find and disconnect the handle while the proof is
    // under way. It is taken out again whatever the outcome.
    listener.hold(handle.shared_from_this());
    const uint32_t status = authenticate(lock, handle, wanted);
    Listener::drop(handle);
    if (status != CLSC_DONE) return status;
    if (handle.is_closing) return CLSC_NOT_ACTIVE;  // with its listener or block
    // Kept for later handles of this connection, which authorise_further() judges by it. It counts
    // as collected at once, since the caller gets its answer here.
    connection.authentication = Authenticated{CLSC_DONE, 0, wanted.user ? wanted.user : "", true};
  }
  connection.open();
  return CLSC_DONE;
}

/// Who opens a further handle has the account that was proved for its connection.
uint32_t authorise_further(Lock& lock, const Handle& handle, const Authentication& wanted) {
  const auto& proved = handle.connection->authentication;
  if (!proved || (wanted.repository && proved->user.empty())) return CLSC_NOT_AUTHORISED;
  // A copy, because the lock is released below while the name is in use.
  const std::string name = proved->user;
  // The terminating null needs room: a name of 8 characters fails with a size of 8 and fits with
  // 9. A size of 0 asks for no check.
  if (wanted.user_size > 0 && name.size() >= wanted.user_size) return CLSC_NAME_TOO_LONG;
  if (wanted.authorise) {
    const Unlocked unlocked(lock);
    if (wanted.authorise(handle.user_pointer, name.c_str()) == 0) return CLSC_NOT_AUTHORISED;
  }
  // Written after the caller's function has agreed, so a refusal leaves the buffer as it was.
  if (wanted.user) put(wanted.user, wanted.user_size, name);
  return handle.is_closing ? CLSC_NOT_ACTIVE : CLSC_DONE;  // with its block
}

uint32_t accept_further(Lock& lock, Handle& handle, const Authentication& wanted, uint32_t flags) {
  if (flags & CLSC_CON_AUTHENTICATE) {
    if (const uint32_t status = authorise_further(lock, handle, wanted)) return status;
  }
  handle.open();
  return CLSC_DONE;
}

}  // namespace

// The seconds limit how long an incoming connection may take to introduce itself, not how long
// this call takes; 0 sets no limit. After a failure the caller's listener is null, provided there
// was a place to put it.
uint32_t clsclistentimed(clscugblm* block_number, const char* address, void* user_pointer, uint32_t seconds,
                         clsccon** listener, uint32_t flags) try {
  if (!listener) return CLSC_BAD_ARGUMENT;
  *listener = nullptr;
  const auto block = blocks().find(block_number);
  if (!block || !address) return CLSC_BAD_ARGUMENT;
  Lock lock = block->lock();
  if (block->is_ending()) {
    MSG_TRACE(0, "clsclisten: (%p) ugblm dead\n", static_cast<void*>(block_number));
    return CLSC_BAD_ARGUMENT;
  }
  const auto listening = std::make_shared<Listener>(block, flags, user_pointer);
  listening->terms.introduction_limit = std::chrono::seconds(seconds);
  // The handle has to exist before the stream: Listener::open() activates the handles it finds,
  // and the failure paths need one to disconnect.
  const auto handle = listening->add_handle(0, nullptr);
  try {
    Stream stream = open_stream(lock, address);
    if (block->is_ending()) return disconnect(lock, handle), CLSC_NOT_ACTIVE;  // nobody would serve it
    listening->open(std::move(stream));
    MSG_TRACE(1, "clsc_listen: (%p) Listening on %s\n", static_cast<void*>(handle->number),
              listening->stream.local_end().text().c_str());
  } catch (const std::system_error& failure) {
    // Asked before disconnect() can change it. A listener that was already usable failed after its
    // stream was opened, so the address is not to blame and listen_failed() is passed over.
    const bool has_stream = listening->is_usable();
    disconnect(lock, handle);
    if (!has_stream) return listen_failed(failure, address);
    MSG_TRACE(0, "clsclisten: Error listening on: %s\n", address);
    return CLSC_FAILED;
  } catch (const std::bad_alloc&) {
    disconnect(lock, handle);
    return CLSC_MEMORY;
  }
  *listener = handle->number;
  return CLSC_DONE;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

// Sets no limit for introductions, so a silent connection is never dropped for being late.
uint32_t clsclisten(clscugblm* block, const char* address, void* user_pointer, clsccon** listener,
                    uint32_t flags) {
  return clsclistentimed(block, address, user_pointer, 0, listener, flags);
}

// Known and unknown accounts get the same longest message. Listener::grant_terms() copies these
// values for each new connection, so those already accepted keep what they had.
uint32_t qvx_limit_messages(clsccon* number, uint32_t longest, uint32_t seconds) {
  const auto listener = listener_of(number);
  if (!listener) return CLSC_BAD_ARGUMENT;
  const Lock lock = listener->block->lock();
  listener->terms.longest_message = listener->terms.longest_of_strangers = longest;
  listener->terms.message_limit = std::chrono::seconds(seconds);
  return CLSC_DONE;
}

// Arguments and listener are checked before the wait, so no pending handle is taken for a call
// that can't succeed. Once one is taken, it is in no queue any more, and a failure has to
// disconnect it here.
uint32_t clscanswer(clsccon* listening_number, void* user_pointer, clsccon** connection,
                    const char* repository, clscauthfn authorise, char* user, uint32_t user_size,
                    uint32_t seconds, uint32_t flags) try {
  if (!connection) return CLSC_BAD_ARGUMENT;
  *connection = nullptr;
  const auto listening = handles().find(listening_number);
  if (!listening) return CLSC_BAD_ARGUMENT;
  Lock lock = listening->connection->block->lock();
  listening->connection->use();
  Authentication wanted{repository, authorise, user, user_size};
  if (flags & CLSC_CON_AUTHENTICATE) {
    if (const uint32_t status = check_authentication(*listening->connection, wanted, listening_number))
      return status;
  }
  const auto its_listener = listener_of(*listening);
  if (!its_listener || !listening->is_active) {
    MSG_TRACE(0, "clscanswer: (%p) Connection invalid\n", static_cast<void*>(listening_number));
    return CLSC_NOT_ACTIVE;
  }
  Listener& listener = *its_listener;
  if (listener.block->is_ending()) {
    MSG_TRACE(0, "clscanswer: (%p) ugblm (%p) for connection dead\n", static_cast<void*>(listening_number),
              static_cast<void*>(listener.block.get()));
    return CLSC_NOT_ACTIVE;
  }

  std::shared_ptr<Handle> handle;
  if (const uint32_t status = wait_for_connection(lock, listener, *listening, flags, handle)) return status;
  handle->user_pointer = user_pointer;
  // Counted from here, so the time spent waiting for a connection doesn't shorten the proof.
  wanted.deadline = Handshake::limit(seconds);
  uint32_t status;
  // Caught here and not by the outer handler, which has no handle to disconnect.
  try {
    status = is_further(*handle) ? accept_further(lock, *handle, wanted, flags)
                                 : accept_new(lock, listener, *handle, wanted, flags);
  } catch (const std::bad_alloc&) {
    status = CLSC_MEMORY;
  }
  if (status != CLSC_DONE) return disconnect(lock, handle), status;
  *connection = handle->number;
  MSG_TRACE(2, "clscanswer: (%p) newcon (%p)\n", static_cast<void*>(listening_number),
            static_cast<void*>(*connection));
  return CLSC_DONE;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

// Can be called again and again: CLSC_NOT_READY until there is an outcome, then the stored status.
// The first successful call is also what opens the connection.
uint32_t clscauthcheck(clsccon* connection, char* user, uint32_t user_size) try {
  const auto handle = handles().find(connection);
  if (!handle) return CLSC_BAD_ARGUMENT;
  if ((user != nullptr) != (user_size != 0)) {
    MSG_TRACE(3, "clscauthcheck: (%p) either userid buffer or userid buffer length not supplied\n",
              static_cast<void*>(connection));
    return CLSC_BAD_ARGUMENT;
  }
  Connection& inner = *handle->connection;
  const Lock lock = inner.block->lock();
  const auto listener = inner.listener.lock();
  if (listener) listener->use();  // which authenticates it
  inner.use();
  if (!inner.authentication) return CLSC_NOT_READY;
  // Bound by reference, so setting is_collected below changes the stored outcome.
  auto& [status, verdict, peer, is_collected] = *inner.authentication;
  // Returns before the outcome counts as collected, so the caller can try again with a larger
  // buffer. The size needed is traced as the length plus 1 for the terminating null.
  if (user && peer.size() >= user_size) {
    MSG_TRACE(3, "clscauthcheck: (%p) buffer passed too short, %d/%d\n", static_cast<void*>(connection),
              int(user_size), int(peer.size() + 1));
    return CLSC_NAME_TOO_LONG;
  }
  MSG_TRACE(3, "clscauthcheck: (%p) errret %u, authcode %u\n", static_cast<void*>(connection), status,
            verdict);
  if (user) put(user, user_size, peer);
  // A peer that has gone since may have left messages.
  if (status == CLSC_DONE && !inner.is_open) inner.open();
  is_collected = true;
  ++handle->taken;
  return status;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

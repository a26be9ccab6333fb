// What the thread in the kernel does for everybody.

#include <algorithm>
#include <system_error>
#include <utility>

#include "msg/listener.h"
#include "msg/network_error.h"
#include "msg/network_trace.h"
#include "msg/trace.h"
#include "platform/peer_user.h"

namespace qvx {
namespace {

/// Who waits sees sooner than that that a deadline has passed.
constexpr auto kLate = std::chrono::milliseconds(100);

}  // namespace

std::optional<uid_t> user_at_the_other_end(const Stream& stream) try {
  return peer_user(stream.fd());
} catch (const std::system_error&) {
  return std::nullopt;
}

void Connection::serve(Lock& lock, const Poller::Event& event, std::vector<char>& buffer, Landing* landing) {
  // What cannot be read any more is shut, or the peer would wait for ever.
  try {
    work(lock, event, buffer, landing);
  } catch (const std::bad_alloc&) {
    complain("clsc_receive: (%p) error %d", static_cast<void*>(this), int(CLSC_MEMORY));
    fail(CLSC_MEMORY);
    stream.shut_down();
  } catch (const std::system_error&) {
    fail(CLSC_NETWORK);
    stream.shut_down();
  }
  const bool never_introduced = kind == Kind::answered && !is_usable() && !is_introduced;
  if (const auto handle = primary(); never_introduced && handle) disconnect(lock, handle);
}

void Connection::work(Lock& lock, const Poller::Event& event, std::vector<char>& buffer, Landing* landing) {
  if (stage == Stage::connecting) {
    if (event.writable) finish_connect();
    return;
  }
  if (event.writable && !has_room) {
    has_room = true;
    flush(lock);
  }
  if (event.readable && is_usable() && !is_muted) read(lock, buffer, landing);  // that may be news by now
}

void Connection::expire(Lock&) {
  if (stage == Stage::connecting && stream.is_in_line()) finish_connect();
  if (message_deadline_.passed() && watches_reading_) end_message_limit();
  if (!watches_reading_) update_interest();                // there may be room by now
  if (watches_reading_) block->remind(message_deadline_);  // else it begins anew with the reading
  for (const auto& request : SendQueue(outgoing)) {
    if (!request->deadline.passed()) {
      block->remind(request->deadline);
      continue;
    }
    const auto place = std::find(outgoing.begin(), outgoing.end(), request);
    if (place == outgoing.end()) continue;  // failed with the one before
    complete(take_out(outgoing, place), CLSC_TIMEOUT);
    if (request->written > 0) fail(CLSC_FAILED);  // the peer cannot find the next message any more
  }
}

void Connection::finish_connect() {
  // The stream may go on with another descriptor, for the next address of the host.
  block->poller().forget(stream.fd());
  watches_writing_ = false;
  bool is_pending;
  connect_error = stream.finish_connect(is_pending);
  if (is_pending) return update_interest();
  if (connect_error != 0) {
    const NetworkError numbers = network_error(connect_error);
    const bool is_absent = numbers.first == kNoListener || numbers.first == kConnectTimedOut;
    if (flags & CLSC_CON_ASYNC_CONNECT) {
      const void *const in = block.get(), *const failed = this;
      if (is_absent) {
        MSG_TRACE(1, "clsc_select_ext: (%p) icon (%p) connect timed out\n", in, failed);
      } else {
        MSG_TRACE(0, "clsc_select_ext: (%p) icon (%p) connect failed, NS err (%d, %d)\n", in, failed,
                  numbers.first, numbers.second);
      }
    }
    return fail(is_absent ? CLSC_UNREACHABLE : CLSC_NETWORK);
  }
  introduce();
}

bool Connection::may_land(const Landing& landing) const {
  const Handle& handle = *landing.handle;
  return handle.connection.get() == this && is_introduced && handle.is_open && handle.messages.empty();
}

void Connection::read(Lock& lock, std::vector<char>& buffer, Landing* landing) {
  if (landing && !may_land(*landing)) landing = nullptr;
  std::vector<Frame> complete;
  Stream::Moved moved;
  std::string violation;
  try {
    const Reading reading(*this, lock);
    moved = inbound.read(stream, buffer, landing, complete);
    NETWORK_TRACE(2, "socket %d: received %zu bytes, error %d", stream.fd(), moved.bytes, moved.error);
  } catch (const ProtocolError& error) {
    violation = error.what();
  }
  unfinished_ = inbound.unfinished();
  if (!is_introduced && unfinished_ > Unread::kLittle) violation = "msg too long for the first";
  limit_unfinished(!complete.empty());
  for (Frame& frame : complete) {
    if (is_usable()) deliver(std::move(frame));
  }
  if (!violation.empty()) {
    complain("clsc_receive: (%p) %s", static_cast<void*>(this), violation.c_str());
    fail(CLSC_FAILED);
  } else if (moved.bytes == 0 && moved.error != EAGAIN) {
    receive_failed(moved);
  }
  update_interest();
}

/// The time for the end of a message counts from its beginning.
void Connection::limit_unfinished(bool has_new_message) {
  if (message_limit.count() == 0) return;
  if (unfinished_ == 0) {
    message_deadline_ = Deadline::never();
  } else if (has_new_message || message_deadline_.is_never()) {
    start_message_limit();
  }
}

void Connection::start_message_limit() {
  has_more_time_ = false;
  message_deadline_ = Deadline::after(message_limit);
  block->remind(message_deadline_);
}

/// Who was busy for longer has kept the peer waiting. But who only looks now and then is late each time.
void Connection::end_message_limit() {
  const bool nobody_looked = Clock::now() - message_deadline_.time() > kLate;
  if (nobody_looked && !std::exchange(has_more_time_, true)) {
    message_deadline_ = Deadline::after(message_limit);
    return;
  }
  complain("clsc_receive: (%p) the end of a message did not come within %u sec", static_cast<void*>(this),
           unsigned(message_limit.count()));
  fail(CLSC_FAILED);
  stream.shut_down();
  message_deadline_ = Deadline::never();
}

void Connection::receive_failed(const Stream::Moved& moved) {
  const NetworkError numbers = network_error(moved.error);
  if (numbers.second == kTransport) {
    MSG_TRACE(1, "clsc_receive: (%p) Connection failed, transport error (%d, %d, %d)\n",
              static_cast<void*>(this), moved.error, 0, 0);
    fail(CLSC_LOST);
  } else {
    MSG_TRACE(1, "clsc_receive: (%p) Disconnected\n", static_cast<void*>(this));
    fail(CLSC_DISCONNECTED);
  }
}

void Connection::deliver(Frame frame) {
  const clscmsghdr header = frame.header();
  if (!is_introduced) return welcome(header);
  if (header.flags & kDisconnect) {
    MSG_TRACE(1, "clsc_receive: (%p) Remote disconnect\n", static_cast<void*>(this));
    return fail(CLSC_DISCONNECTED);
  }
  if (header.flags & kMarkedFirst) marks_first = true;

  if (const auto found = handles.find(header.connection); found != handles.end()) {
    Handle& handle = *found->second;
    if (handle.is_quiesced) return;  // nobody could take it any more
    keep(handle, std::move(frame));
    return notice(handle);
  }
  if (header.flags & kFirstOfHandle && header.connection != 0) offer_new(std::move(frame));
}

/// The peer has opened a further handle with this message.
void Connection::offer_new(Frame frame) {
  const auto parent = open_listener();
  if (!parent) return;
  if (handles.size() >= most_handles) {
    MSG_TRACE(1, "clsc_receive: (%p) the peer opens more than %u handles\n", static_cast<void*>(this),
              most_handles);
    return fail(CLSC_FAILED);
  }
  const auto handle = add_handle(frame.header().connection, nullptr);
  handle->is_open = false;  // until a caller has it
  keep(*handle, std::move(frame));
  if (!is_open) return;  // offered when the caller has the connection
  try {
    parent->offer(handle);
  } catch (const std::bad_alloc&) {  // no caller could end it
    handles.erase(handle->id);
    qvx::handles().remove(handle->number);
    throw;
  }
}

/// The first message of a peer must be its connect message.
void Connection::welcome(const clscmsghdr& message) {
  if (message.type != kConnectMessage || !(message.flags & kFirstOfHandle)) {
    complain("clsc_receive: (%p) initial protocol violation 2, failing connection, type %d, flags 0x%x",
             static_cast<void*>(this), message.type, message.flags);
    return fail(CLSC_FAILED);
  }
  const auto handle = primary();
  const auto parent = listener.lock();
  if (handle && parent) parent->offer(handle);
  is_introduced = true;  // not before a caller can get it: nobody else would end the connection
  peer_stamp = message.stamp;
  std::copy_n(message.version, 4, peer_version.begin());
  if (message.flags & kMarkedFirst) marks_first = true;
  if (handle && !parent) notice(*handle);  // an asynchronous connect is told
}

}  // namespace qvx

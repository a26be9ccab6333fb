#include "msg/connection.h"

#include <algorithm>
#include <system_error>

#include "msg/authenticator.h"
#include "msg/network_trace.h"
#include "msg/trace.h"

namespace qvx {
namespace {

/// What a peer may have waiting here before the caller has the connection.
constexpr size_t kMostUnread = 1 << 20;

}  // namespace

HandleTable<clsccon, Handle>& handles() { return HandleTable<clsccon, Handle>::only(); }

Handle::~Handle() {
  for (clscsendrqh* const request : requests) send_requests().remove(request);
}

Connection::Connection(std::shared_ptr<Block> block, Kind kind, uint32_t flags, void* user_pointer)
    : block(std::move(block)), kind(kind), created(tick_ms()), flags(flags), user_pointer(user_pointer) {}

Connection::~Connection() = default;

std::shared_ptr<Handle> Connection::add_handle(uint16_t id, void* pointer) {
  if (id == 0) {
    if (handles.size() == UINT16_MAX) return nullptr;
    do ++last_id_;
    while (last_id_ == 0 || handles.contains(last_id_));
    id = last_id_;
  }
  const auto handle = std::make_shared<Handle>(shared_from_this(), id, pointer ? pointer : user_pointer);
  handle->is_active = is_usable;
  handle->is_open = is_open;
  handles.emplace(id, handle);
  try {
    handle->number = qvx::handles().add(handle);
  } catch (...) {
    handles.erase(id);
    throw;
  }
  MSG_TRACE(2, "clscconinit: created con %p (%p,%u), id %d, conct %d\n", static_cast<void*>(handle->number),
            static_cast<void*>(this), created, id, int(handles.size()));
  return handle;
}

std::shared_ptr<Handle> Connection::primary() const {
  const auto found = handles.find(1);
  return found == handles.end() ? nullptr : found->second;
}

void Connection::attach(Stream new_stream) {
  stream = std::move(new_stream);
  number = block->add(*this);
  NETWORK_TRACE(1, "socket %d: opened", stream.fd());
  watch();
}

void Connection::take_back(Landing& landing) try { inbound.leave(landing); } catch (const std::bad_alloc&) {
  fail(CLSC_MEMORY);
}

void Connection::introduce() {
  is_usable = true;
  clscmsghdr message = own_message(kConnectMessage, 0);
  for (const auto& [id, handle] : handles) {
    handle->is_active = true;
    if (id != 1) continue;
    number_message(*handle, reinterpret_cast<char*>(&message));
    ++handle->sequence;
  }
  if (const Stream::Moved moved = stream.send(&message, sizeof message); moved.bytes < sizeof message) {
    send_failed(moved.error);
  }
  update_interest();
}

void Connection::number_message(const Handle& handle, char* message) const {
  auto* const header = reinterpret_cast<clscmsghdr*>(message);
  if (handle.sequence == 0) {
    header->flags |= kFirstOfHandle;
    if (marks_first || flags & CLSC_CON_MARK_FIRST) header->flags |= kMarkedFirst;
  }
  header->sequence = handle.sequence + 1;
  header->connection = handle.id;
  header->reserved2 = 0;
  header->stamp = created;
}

bool Connection::is_flooded() const { return !is_open && unread_ > kMostUnread; }

void Connection::update_interest() try { watch(); } catch (const std::system_error&) {
  fail(CLSC_NETWORK);  // the kernel has no memory to watch it
}

void Connection::watch() {
  if (number == 0) return;
  const bool wants_writing = is_connecting || !has_room;
  const bool wants_reading = kind == Kind::listener ? is_usable && !is_muted && paused_.is_never()
                                                    : is_usable && !is_muted && !is_flooded();
  if (wants_reading == watches_reading_ && wants_writing == watches_writing_) return;
  watches_reading_ = wants_reading;
  watches_writing_ = wants_writing;
  if (wants_reading || wants_writing) {
    block->poller().watch(stream.fd(), number, wants_reading, wants_writing);
  } else {
    block->poller().forget(stream.fd());
  }
}

void Connection::fail(uint32_t new_status) {
  if (!is_usable && !is_connecting) return;
  is_usable = is_connecting = false;
  has_room = true;
  status = new_status;
  update_interest();
  while (!outgoing.empty()) {
    const auto request = std::move(outgoing.front());
    outgoing.pop_front();
    complete(request, status);
  }
  for (const auto& [id, handle] : handles) notice(*handle);
}

void Handle::open() {
  is_open = true;
  notice(*this);
}

void Connection::open() {
  is_open = true;
  unread_ = 0;
  update_interest();
  const auto parent = listener.lock();
  for (const auto& [id, handle] : handles) {
    if (id == 1 || !parent) {
      handle->open();
      continue;
    }
    // Further handles that came before the caller had the first one are offered now.
    parent->pending.push_back(handle);
    if (const auto listening = parent->primary()) notice(*listening);
  }
}

void Connection::close() {
  if (number == 0) return;
  const bool tells_peer =
      is_usable && kind != Kind::listener && !(flags & CLSC_CON_SEND_THREAD) && !writer && outgoing.empty();
  if (tells_peer) {
    clscmsghdr message = own_message(kDisconnectMessage, kDisconnect);
    message.stamp = created;
    stream.send(&message, sizeof message);
  }
  fail(CLSC_NOT_ACTIVE);
  is_usable = false;
  block->poller().forget(stream.fd());
  block->remove(*this);
  number = 0;
  NETWORK_TRACE(1, "socket %d: closed", stream.fd());
  stream.shut_down();
  MSG_TRACE(2, "clsc_idisc: (%p) disconnected\n", static_cast<void*>(this));
}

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
  bool was_cut = false;
  for (auto next = outgoing.begin();
       (next = std::find_if(outgoing.begin(), outgoing.end(), is_own)) != outgoing.end();) {
    const auto request = std::move(*next);
    outgoing.erase(next);
    was_cut = was_cut || request->written > 0;
    connection.complete(request, CLSC_NOT_ACTIVE);
  }
  if (was_cut) connection.fail(CLSC_FAILED);  // the peer cannot find the next message any more
  notice(handle);
}

void end_if_collected(Handle& handle) {
  if (!handle.is_given_up || !handle.completed.empty()) return;
  forget(handle);
  handles().remove(handle.number);
}

void disconnect(Lock& lock, const std::shared_ptr<Handle>& handle) {
  if (handle->is_closing) return;
  const auto connection = handle->connection;
  quiesce(*handle);
  handle->is_closing = true;
  handle->is_active = handle->is_open = false;
  handle->messages.clear();
  if (const auto listener = connection->listener.lock()) {
    for (auto* const queue : {&listener->strangers, &listener->pending, &listener->authenticated}) {
      std::erase(*queue, handle);
    }
  }
  connection->handles.erase(handle->id);
  notice(*handle);
  // Nobody can get the further handles of a connection that no caller had.
  const bool was_offered = connection->is_open || connection->kind != Connection::Kind::answered;
  while (!was_offered && !connection->handles.empty()) {
    disconnect(lock, std::shared_ptr(connection->handles.begin()->second));
  }
  const bool is_last = connection->handles.empty();
  if (is_last) connection->close();
  // The message that another thread writes is its caller's again when this returns.
  connection->block->wait(lock, Deadline::never(), [&] { return connection->writer != handle.get(); });
  handle->is_given_up = true;
  end_if_collected(*handle);
  if (!is_last || connection->kind != Connection::Kind::listener) return;

  if (const auto authenticator = std::move(connection->authenticator)) {
    const Unlocked unlocked(lock);
    authenticator->stop();
  }
  for (auto* const queue : {&connection->strangers, &connection->pending}) {
    while (!queue->empty()) disconnect(lock, std::shared_ptr(queue->front()));
  }
}

}  // namespace qvx

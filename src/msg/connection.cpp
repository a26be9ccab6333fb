#include "msg/connection.h"

#include <new>
#include <system_error>
#include <utility>

#include "msg/listener.h"
#include "msg/network_trace.h"
#include "msg/trace.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// What a message takes: its bytes, its record, and the handle that it makes.
size_t cost(const Frame& message) {
  constexpr size_t kRecord = 32, kHandle = 1100;
  return message.size() + kRecord + (message.header().flags & kFirstOfHandle ? kHandle : 0);
}

/// Between two looks whether a local server has room in its line.
constexpr auto kLinePause = std::chrono::milliseconds(10);

}  // namespace

Connection::Connection(std::shared_ptr<Block> block, Kind kind, uint32_t flags, void* user_pointer)
    : block(std::move(block)), kind(kind), created(tick_ms()), flags(flags), user_pointer(user_pointer) {}

Connection::~Connection() = default;

/// Both sides give out numbers, so who was called has his own ones behind the first. Older peers refuse
/// 0x8000 and 0xffff, and count from 2 on either side: a client begins far from that. Servers may keep what
/// he gave up, and those of Zelk keep 32,766 at most: he uses no more numbers. 0 when all are in use.
uint16_t Connection::free_id() {
  if (last_id_ == 0) return last_id_ = 1;
  const bool was_called = kind == Kind::answered;
  const uint16_t first = was_called ? 0x8001 : 2, last = was_called ? 0xfffe : 0x7ffe;
  if (last_id_ == 1) last_id_ = was_called ? 0x8000 : 0x4000;
  for (int left = last - first; left >= 0; --left) {
    last_id_ = last_id_ == last ? first : last_id_ + 1;
    if (!handles.contains(last_id_)) return last_id_;
  }
  return 0;
}

/// The listener that hands out what the peer opens, as long as there is one.
std::shared_ptr<Listener> Connection::open_listener() const {
  const auto parent = listener.lock();
  return parent && parent->is_usable() ? parent : nullptr;
}

std::shared_ptr<Handle> Connection::add_handle(uint16_t id, void* pointer) {
  if (id == 0) id = free_id();
  if (id == 0) return nullptr;
  const auto handle = std::make_shared<Handle>(shared_from_this(), id, pointer ? pointer : user_pointer);
  handle->is_active = is_usable();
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
  stage = Stage::usable;
  clscmsghdr message = own_message(kConnectMessage, 0);
  for (const auto& [id, handle] : handles) {
    handle->is_active = true;
    if (id != 1) continue;
    number_message(*handle, reinterpret_cast<char*>(&message));
    ++handle->sequence;
  }
  const Stream::Moved moved = stream.send(&message, sizeof message);
  if (moved.error != 0) {
    send_failed(moved.error);
  } else if (moved.bytes < sizeof message) {
    fail(CLSC_LOST);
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

void Connection::keep(Handle& handle, Frame message) {
  const size_t size = cost(message);
  handle.messages.push_back(std::move(message));
  unread.add(size);
}

Frame Connection::take_first(Handle& handle) {
  Frame message = std::move(handle.messages.front());
  handle.messages.pop_front();
  unread.remove(cost(message));
  // Each change costs a system call, but who has taken all that came for him may wait for more now.
  if (!watches_reading_ && (handle.messages.empty() || unread.has_room())) update_interest();
  return message;
}

/// Until a caller has the connection, nobody gets more than a little.
bool Connection::wants_reading() {
  if (awaits_account) return false;
  if (!is_open) return unread.bytes() + unfinished_ <= Unread::kLittle;
  if (!unread.is_too_much()) return true;
  if (watches_reading_) {
    MSG_TRACE(3, "clsc_receive: (%p) %zu bytes wait, more is not read\n", static_cast<void*>(this),
              unread.bytes());
  }
  block->remind(Deadline::after(Unread::kPause));
  return false;
}

void Connection::update_interest() try { watch(); } catch (const std::system_error& failure) {
  lack(failure);  // the kernel has no memory to watch it
}

void Connection::watch() {
  if (number == 0 || !is_in_use()) return;
  if (stream.is_in_line()) block->remind(Deadline::after(kLinePause));
  const bool wants_writing = (stage == Stage::connecting && !stream.is_in_line()) || !has_room;
  const bool wants_reading = is_usable() && !is_muted && this->wants_reading();
  if (wants_reading == watches_reading_ && wants_writing == watches_writing_) return;
  if (wants_reading && !watches_reading_ && !message_deadline_.is_never()) start_message_limit();
  watches_reading_ = wants_reading;
  watches_writing_ = wants_writing;
  if (watches_reading_ || watches_writing_) {
    block->poller().watch(stream.fd(), number, watches_reading_, watches_writing_);
  } else {
    block->poller().forget(stream.fd());
  }
}

bool Connection::complain(const char* format, ...) const noexcept try {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = vformat(format, arguments);
  va_end(arguments);
  if (const auto parent = listener.lock())
    return parent->complaints.add(peer_user, text, {format, nullptr, 0});
  MSG_TRACE(0, "%s\n", text.c_str());
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

void Connection::fail(uint32_t new_status) {
  if (stage != Stage::usable && stage != Stage::connecting) return;
  stage = Stage::ended;
  has_room = true;
  status = new_status;
  update_interest();
  while (!outgoing.empty()) complete(take_out(outgoing, outgoing.begin()), status);
  for (const auto& [id, handle] : handles) notice(*handle);
}

void Connection::begin_anew() {
  watches_reading_ = watches_writing_ = false;
  waiting_senders = 0;
  if (!stream.is_still_open()) {  // daemons close all descriptors on their way into the background
    stream = Stream();
    fail(CLSC_NETWORK);
  }
  const bool was_being_read = std::exchange(is_reading_, false);
  if (!writer && outgoing.empty() && !was_being_read && !inbound.is_in_landing()) return;
  const Handle* const sender = writer.value_or(nullptr);
  writer.reset();
  leave_to_parent(inbound);
  fail(CLSC_FAILED);
  if (!sender) return;
  for (clscsendrqh* const number : sender->requests) {  // one that was being sent is in no queue
    const auto request = send_requests().find(number);
    if (request->state != SendRequest::complete) complete({request}, CLSC_FAILED);
  }
}

void Connection::take_over() {
  if (!block->poller()) throw std::bad_alloc();  // there is none before all connections have begun anew
  used_in_ = fork_depth();
  block->remind(Deadline::after({}));  // its deadlines were not looked at
  try {
    resume();
  } catch (const std::exception& failure) {  // no memory, descriptors or threads
    lack(failure);
  }
}

void Connection::resume() {
  if (peer) peer->begin_anew();
  watch();
}

void Connection::open() {
  const auto parent = open_listener();
  try {
    // Further handles that came before the caller had the first one are offered now.
    for (const auto& [id, handle] : handles) {
      if (id != 1 && parent) parent->offer(handle);
    }
  } catch (const std::bad_alloc&) {  // the connection stays as it was
    for (const auto& [id, handle] : handles) Listener::drop(*handle);
    throw;
  }
  is_open = true;
  guest.accept();
  update_interest();
  for (auto next = handles.begin(); next != handles.end();) {
    const auto handle = (next++)->second;  // turning it away takes it out
    if (handle->id == 1 || kind == Kind::outgoing) {
      handle->open();
    } else if (!parent) {
      turn_away(*handle);
    }
  }
}

void Connection::close() {
  if (number == 0) return;
  // A parent may go on with it: then its child only gives up a copy.
  const bool is_own = process == fork_depth();
  const bool tells_peer = is_own && is_usable() && kind != Kind::listener &&
                          !(flags & CLSC_CON_SEND_THREAD) && !writer && outgoing.empty();
  if (tells_peer) {
    clscmsghdr message = own_message(kDisconnectMessage, kDisconnect);
    message.stamp = created;
    stream.send(&message, sizeof message);
  }
  fail(CLSC_NOT_ACTIVE);
  stage = Stage::ended;
  if (is_in_use()) block->poller().forget(stream.fd());
  block->remove(*this);
  number = 0;
  block->changed();
  NETWORK_TRACE(1, "socket %d: closed", stream.fd());
  if (is_own) stream.shut_down(guest);
  MSG_TRACE(2, "clsc_idisc: (%p) disconnected\n", static_cast<void*>(this));
}

}  // namespace qvx

#include "msg/listener.h"

#include <algorithm>

#include "msg/authenticator.h"
#include "msg/trace.h"

namespace qvx {
namespace {

constexpr auto kAcceptPause = std::chrono::milliseconds(100);
constexpr int kMostAtOnce = 64;  ///< so that a flood of connections holds up no others

/// A limit of whole seconds passes when more than that many have.
Deadline after(std::chrono::seconds limit) {
  return limit.count() > 0 ? Deadline::after(limit + std::chrono::seconds(1)) : Deadline::never();
}

}  // namespace

std::shared_ptr<Listener> listener_of(const Handle& handle) {
  return std::dynamic_pointer_cast<Listener>(handle.connection);
}

std::shared_ptr<Listener> listener_of(clsccon* number) {
  const auto handle = handles().find(number);
  return handle ? listener_of(*handle) : nullptr;
}

Listener::Listener(std::shared_ptr<Block> block, uint32_t flags, void* user_pointer)
    : Connection(std::move(block), Kind::listener, flags, user_pointer) {}

Listener::~Listener() = default;

void Listener::open(Stream new_stream) {
  stage = Stage::usable;
  is_open = true;
  for (const auto& [id, handle] : handles) handle->is_active = handle->is_open = true;
  attach(std::move(new_stream));
  if (!(flags & CLSC_CON_AUTH_BACKGROUND)) return;
  authenticator = std::make_shared<Authenticator>(block, itself());
  authenticator->start();
}

void Listener::append(Queue& queue, Queue& entry) {
  queue.splice(queue.end(), entry);
  if (const auto listening = primary()) notice(*listening);
}

void Listener::offer(const std::shared_ptr<Handle>& handle) {
  Queue entry{handle};
  std::erase(strangers_, handle);
  append(pending_, entry);
}

std::shared_ptr<Handle> Listener::take_pending(bool with_authentication) {
  if (pending_.empty()) return nullptr;
  auto next = pending_.begin();
  if (with_authentication) {
    const auto has_begun = [](const auto& handle) { return !handle->messages.empty(); };
    next = std::find_if(next, pending_.end(), has_begun);
    if (next == pending_.end()) next = pending_.begin();
  }
  const auto handle = *next;
  pending_.erase(next);
  if (const auto listening = primary()) ++listening->taken;
  return handle;
}

void Listener::report_authenticated(Queue& entry) { append(authenticated_, entry); }

void Listener::take_authenticated(const std::shared_ptr<Handle>& handle) {
  if (std::erase(authenticated_, handle) == 0) return;
  if (const auto listening = primary()) ++listening->taken;
}

void Listener::drop(const std::shared_ptr<Handle>& handle) {
  for (Queue* const queue : {&strangers_, &pending_, &authenticated_}) std::erase(*queue, handle);
}

void Listener::turn_away(Lock& lock) {
  if (const auto ending = std::exchange(authenticator, nullptr)) {
    const Unlocked unlocked(lock);
    ending->stop();
  }
  for (Queue* const queue : {&strangers_, &pending_}) {
    while (!queue->empty()) disconnect(lock, std::shared_ptr(queue->front()));
  }
}

bool Listener::wants_reading() const { return paused_.is_never(); }

/// Takes what came in. Out of descriptors or memory, a listener pauses; it must not end for that.
void Listener::work(Lock& lock, const Poller::Event&, std::vector<char>&, Landing*) try {
  for (int i = 0; i < kMostAtOnce && is_usable(); ++i) {
    std::optional<Stream> incoming;
    std::optional<Guest> guest;
    std::optional<uid_t> user;
    bool is_trusted = true;
    {
      const Unlocked unlocked(lock);
      incoming = stream.accept();
      if (!incoming) return;
      user = user_at_the_other_end(*incoming);
      guest = Guest::admit(user);
      if (guest && terms.trusts) is_trusted = user && terms.trusts(*user);
    }
    if (!is_usable()) return;
    if (guest) {
      greet(lock, std::move(*incoming), std::move(*guest), user, is_trusted);
    } else {
      MSG_TRACE(1, "clsc_answer: (%p) User %u holds too many connections\n", static_cast<void*>(this), *user);
    }
  }
} catch (const std::exception& failure) {
  MSG_TRACE(0, "clsc_answer: (%p) Error on accept: %s\n", static_cast<void*>(this), failure.what());
  paused_ = Deadline::after(kAcceptPause);
  block->remind(paused_);
  update_interest();
}

void Listener::greet(Lock& lock, Stream incoming, Guest guest, std::optional<uid_t> user, bool is_trusted) {
  const auto connection =
      std::make_shared<Connection>(block, Kind::answered, flags & CLSC_CON_AUTH_BACKGROUND, user_pointer);
  connection->listener = itself();
  connection->guest = std::move(guest);
  connection->peer_user = user;
  connection->inbound.longest_message = is_trusted ? terms.longest_message : terms.longest_of_strangers;
  connection->message_limit = terms.message_limit;
  const auto handle = connection->add_handle(0, nullptr);
  try {
    strangers_.push_back(handle);
    connection->introduction_deadline = after(terms.introduction_limit);
    block->remind(connection->introduction_deadline);
    connection->attach(std::move(incoming));
    connection->introduce();
  } catch (...) {
    disconnect(lock, handle);
    throw;
  }
  if (!connection->is_usable()) disconnect(lock, handle);  // the peer is gone already
}

void Listener::begin_anew() {
  if (authenticator) authenticator->begin_anew();
}

void Listener::expire(Lock& lock) {
  if (paused_.passed()) {
    paused_ = Deadline::never();
    update_interest();
  }
  block->remind(paused_);
  for (const auto& handle : Queue(strangers_)) {
    const Connection& connection = *handle->connection;
    if (!connection.introduction_deadline.passed()) {
      block->remind(connection.introduction_deadline);
      continue;
    }
    MSG_TRACE(0,
              "clsc_disc_orphans: protocol exchange timed out, time limit %u sec, time since connect %u ms\n",
              unsigned(terms.introduction_limit.count()), tick_ms() - connection.created);
    disconnect(lock, handle);
  }
}

}  // namespace qvx

/*
 * Accepts connections and keeps their handles until a server answers them. work() accepts a stream
 * and greet() makes a connection of it, whose handle waits in strangers_. offer() moves the handle
 * to pending_ and gives notice, take_pending() hands it to an answering caller, and hold() keeps
 * it in at_proof_ during a proof. A handle is in one queue at most and remembers its place there,
 * so drop() needs no search. Strangers that take too long are disconnected by expire(), which also
 * ends the pause after a failed accept.
 */
#include "msg/listener.h"

#include <algorithm>

#include "msg/authenticator.h"
#include "msg/trace.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr auto kAcceptPause = std::chrono::milliseconds(100);
constexpr int kMostAtOnce = 64;  ///< so that a flood of connections holds up no others

/// A limit of whole seconds passes when more than that many have.
Deadline after(std::chrono::seconds limit) {
  // A limit of 5 gives a deadline 6 seconds away; 0 or less gives none.
  return limit.count() > 0 ? Deadline::after(limit + std::chrono::seconds(1)) : Deadline::never();
}

}  // namespace

// Null when the handle belongs to a connection that is no listener.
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

// Each thread has its own, so a notice on one thread doesn't narrow what another may take.
thread_local constinit const Listener::Told* Listener::Told::current_ = nullptr;

// The notice around this one is remembered in before_, since notices can nest in a thread. For a
// new connection sharing_ stays null.
Listener::Told::Told(const Listener& listener, const Handle& entry)
    : listener_(listener),
      sharing_(is_further(entry) ? entry.connection : nullptr),
      before_(std::exchange(current_, this)) {}

const Listener::Told* Listener::Told::of(const Listener& listener) {
  return current_ && &current_->listener_ == &listener ? current_ : nullptr;
}

// Matches the kind of entry that was told of, not that very one: any new connection, or any
// further handle of the same connection.
bool Listener::Told::covers(const Handle& entry) const {
  return is_new() ? !is_further(entry) : entry.connection == sharing_;
}

void Listener::open(Stream new_stream) {
  // Set before attach(), which may throw: clsclistentimed asks is_usable() to tell such a failure
  // from one in opening the stream.
  stage = Stage::usable;
  is_open = true;
  for (const auto& [id, handle] : handles) handle->is_active = handle->is_open = true;
  attach(std::move(new_stream));
  write_complaints();
  if (!(flags & CLSC_CON_AUTH_BACKGROUND)) return;
  authenticator = std::make_shared<Authenticator>(block);
  authenticator->start();
}

// Expects a list of exactly one handle that is in no other queue. Splicing moves the node without
// allocating, so it can't run out of memory halfway, and the iterator stays valid.
void Listener::enter(Queue& queue, Queue& entry) {
  Handle& handle = *entry.front();
  handle.queue = &queue;
  handle.place_in_queue = entry.begin();
  queue.splice(queue.end(), entry);
}

void Listener::offer(const std::shared_ptr<Handle>& handle) {
  // Allocated before the handle leaves its old queue; if memory runs out, it is still among the
  // strangers.
  Queue entry{handle};
  drop(*handle);  // until now a stranger
  enter(pending_, entry);
  if (const auto listening = primary()) notice(*listening);
}

void Listener::hold(const std::shared_ptr<Handle>& handle) {
  Queue entry{handle};
  enter(at_proof_, entry);
}

bool Listener::has_pending(const Told* told) const {
  return std::ranges::any_of(pending_, [&](const auto& entry) { return !told || told->covers(*entry); });
}

std::shared_ptr<Handle> Listener::take_pending(const Told* told, bool with_authentication) {
  const auto next_that = [&](const auto& is_wanted) {
    return std::ranges::find_if(
        pending_, [&](const auto& entry) { return (!told || told->covers(*entry)) && is_wanted(*entry); });
  };
  auto next = pending_.end();
  // Prefers a peer that has already sent something, as a proof needs its messages. If the first
  // entry has none and the second has one, the second is taken; without authentication it is the
  // first.
  if (with_authentication) next = next_that([](const Handle& entry) { return !entry.messages.empty(); });
  if (next == pending_.end()) next = next_that([](const Handle&) { return true; });
  if (next == pending_.end()) return nullptr;
  // Copied before drop() erases the queue's own pointer.
  const auto handle = *next;
  drop(*handle);
  if (const auto listening = primary()) ++listening->taken;
  return handle;
}

void Listener::drop(Handle& handle) {
  // Does nothing for a handle in no queue, so it may follow a disconnect().
  if (Queue* const queue = std::exchange(handle.queue, nullptr)) queue->erase(handle.place_in_queue);
}

void Listener::turn_away(Lock& lock) {
  // Taken out before the lock is released, so that accept_new() finds none and adds no more work
  // to one that is stopping.
  if (const auto ending = std::exchange(authenticator, nullptr)) {
    const Unlocked unlocked(lock);
    ending->stop();
  }
  // The loops end because disconnect() takes the handle out of its queue. The front is read anew
  // each time, and the copy keeps the handle alive meanwhile.
  for (Queue* const queue : {&strangers_, &pending_}) {
    while (!queue->empty()) disconnect(lock, std::shared_ptr(queue->front()));
  }
  end_proofs(lock);
}

void Listener::end_proofs(Lock& lock) {
  while (!at_proof_.empty()) disconnect(lock, std::shared_ptr(at_proof_.front()));
}

bool Listener::wants_reading() { return paused_.is_never() && !is_quiesced; }

/// Takes what came in.
void Listener::work(Lock& lock, const Poller::Event&, std::vector<char>&, Landing*) try {
  // Usability is checked again for each connection, since the lock is released in between.
  for (int i = 0; i < kMostAtOnce && is_usable(); ++i) {
    // Held in a member while the lock is released, where begin_anew() can reach and drop it.
    incoming_ = stream.accept();
    if (!incoming_) return;
    std::optional<Guest> guest;
    std::optional<uid_t> user;
    Stranger who;
    {
      const Unlocked unlocked(lock);
      user = user_at_the_other_end(*incoming_);
      who = Stranger(user, incoming_->fd());
      guest = Guest::admit(who);
    }
    Stream incoming = *std::exchange(incoming_, std::nullopt);
    // The listener may have been closed while the lock was released.
    if (!is_usable()) return;
    if (guest) {
      greet(lock, std::move(incoming), std::move(*guest), user, who);
    } else {
      MSG_TRACE(1, "clsc_answer: (%p) %s holds too many connections\n", static_cast<void*>(this),
                who.text().c_str());
    }
  }
} catch (const std::exception& failure) {
  incoming_.reset();
  lack(failure);
}

/// Out of descriptors, memory or threads, a listener pauses and tries again; it must not end for that.
void Listener::lack(const std::exception& failure) {
  // Until expire() clears this, wants_reading() is false. It is set before the complaint is made,
  // which may itself run out of memory.
  paused_ = Deadline::after(kAcceptPause);
  block->remind(paused_);
  update_interest();
  try {
    const auto listening = primary();
    complaints.add({}, format("clsc_answer: (%p) Error on conn %p: %s",
                              static_cast<void*>(listening ? listening->number : nullptr),
                              static_cast<void*>(this), failure.what()));
  } catch (const std::bad_alloc&) {
  }
}

// Where accounts are known, a connection begins with the limit for strangers, and a lookup raises
// it if the account is privileged. Without a known user the lower limit stays.
void Listener::grant_terms(Connection& connection) const {
  connection.message_limit = terms.message_limit;
  connection.most_handles = terms.most_handles;
  connection.inbound.longest_message =
      terms.knows_accounts ? terms.longest_of_strangers : terms.longest_message;
  if (!terms.knows_accounts || !connection.peer_user) return;
  // The limit is copied, so the lookup's callback needs nothing of the listener. It holds the
  // connection weakly, too, and does nothing if that is gone.
  const auto judge = [longest = terms.longest_message](Connection& connection) {
    if (connection.peer->account().is_privileged) connection.inbound.longest_message = longest;
    connection.awaits_account = false;
    connection.update_interest();
  };
  connection.awaits_account = true;
  connection.peer.emplace(*connection.peer_user, AccountLookup::Wanted::privilege,
                          [judge, waiting = connection.weak_from_this()] {
                            const auto connection = waiting.lock();
                            if (!connection) return;
                            const Lock lock = connection->block->lock();
                            judge(*connection);
                          });
  // A lookup that has already ended is judged at once, under the lock the caller holds.
  if (connection.peer->has_ended()) judge(connection);
}

void Listener::greet(Lock& lock, Stream incoming, Guest guest, std::optional<uid_t> user,
                     const Stranger& who) {
  const auto connection =
      std::make_shared<Connection>(block, Kind::answered, flags & CLSC_CON_AUTH_BACKGROUND, user_pointer);
  connection->listener = itself();
  connection->guest = std::move(guest);
  connection->unread.count_for(who);
  connection->peer_user = user;
  // Done before attach(), so the limits are in place before the first message is read.
  grant_terms(*connection);
  const auto handle = connection->add_handle(0, nullptr);
  try {
    Queue entry{handle};
    enter(strangers_, entry);
    connection->introduction_deadline = after(terms.introduction_limit);
    block->remind(connection->introduction_deadline);
    connection->attach(std::move(incoming));
    connection->introduce();
  } catch (...) {
    // The handle is in strangers_ by now and must be taken out again. The exception goes on to
    // work(), which has the listener pause.
    disconnect(lock, handle);
    throw;
  }
  if (!connection->is_usable()) disconnect(lock, handle);  // the peer is gone already
}

void Listener::begin_anew() {
  Connection::begin_anew();
  incoming_.reset();
  if (authenticator) authenticator->begin_anew();
}

/// With it come the connections that nobody has yet.
void Listener::resume() {
  Connection::resume();
  stream.take_over();
  for (const Queue* const queue : {&strangers_, &pending_}) {
    for (const auto& handle : *queue) handle->connection->use();
  }
  if (authenticator) authenticator->resume();
}

/// Looks again when an interval is over. Threads complain without the lock, so none of them can ask for that.
void Listener::write_complaints() {
  complaints.write_due();
  block->remind(std::min(complaints.due(), Deadline::after(complaint_interval)));
}

void Listener::expire(Lock& lock) {
  if (paused_.passed()) {
    // Cleared first, so that wants_reading() is true again during resume(). If that fails, lack()
    // sets a new pause.
    paused_ = Deadline::never();
    try {
      resume();
    } catch (const std::exception& failure) {
      lack(failure);
    }
  }
  block->remind(paused_);
  // Goes through a copy, because disconnect() removes handles from strangers_ during the loop.
  // Those with time left have their reminder renewed.
  for (const auto& handle : Queue(strangers_)) {
    const Connection& connection = *handle->connection;
    if (!connection.introduction_deadline.passed()) {
      block->remind(connection.introduction_deadline);
      continue;
    }
    connection.complain(
        "clsc_disc_orphans: protocol exchange timed out, time limit %u sec, time since connect %u ms",
        unsigned(terms.introduction_limit.count()), tick_ms() - connection.created);
    disconnect(lock, handle);
  }
  write_complaints();
}

}  // namespace qvx

/*
 * Hands what one shared endpoint receives to the logical endpoints of its connection, and keeps
 * the record that ties them together. A finished request reaches the callback under the shared
 * endpoint's lock; the header is read there, the id is looked up in `open`, and the message is
 * entrusted to its endpoint, which makes a receive of it under its own lock. A first message with
 * an unknown id makes a new endpoint from `model` and offers it to the acceptor. Attaching must
 * come before opening, and the counts `attached` and `active` decide when the shared endpoint is
 * retired or disconnected.
 */
#include <algorithm>
#include <map>
#include <mutex>

#include "msg/frame.h"
#include "platform/ancestors.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/modules/mux.h"

namespace qvx::zelk {
namespace {

constexpr std::string_view kMagic = "zelkMxHD";
// 8 bytes of magic, then length, sequence, id with two bytes of padding, uid and flags: 8 + 4 + 4
// + 2 + 2 + 4 + 4. Reader and writer below must agree on it.
constexpr uint32_t kOwnHeader = 28;
// With it both sides can choose ids without asking each other: number 5 is 0x0005 from the
// connecting side and 0x8005 from the accepting one.
constexpr uint16_t kAcceptedSide = 0x8000;  ///< bit of the ids that the accepting side gives out
constexpr uint16_t kMostId = 0x7ffe;

constexpr uint32_t kDisconnects = 1;  ///< flag of messages

constexpr size_t kMostAnswers = 1000;  ///< to those who are turned away, as long as the peer reads none

constexpr size_t kEndpointCost = 4170;  ///< what a new endpoint takes while nobody has it

// The pointers are weak, so that being listed here keeps no connection alive. A record takes its
// own entry out when it is destroyed.
struct Living {
  std::mutex mutex;
  std::map<uint64_t, std::weak_ptr<zelkmodMuxConn>> connections;
};

Living& living() {
  static Immortal<Living> living;
  return *living;
}

// If a thread forked while another one held this mutex, the child would get a locked copy that
// nobody in it could ever unlock.
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return living().mutex; });

/// What came for a logical endpoint.
struct Arrival {
  // The message's share of the backlog. It goes along into the `origin` of the receive, and so
  // lasts until that lets go of it.
  Backlog::Part part;
  Buffer bytes = {};
  std::string sender = {};
  uint32_t sequence = 0, uid = 0;
  uint16_t id = 0;
  bool is_first = false, is_disconnect = false;
};

/// Reads the header of a message, and takes it off when it is ours. Refused when it isn't sound.
Arrival read_message(Work& work, const zelkmodMuxConn& connection, Request& message) {
  const uint32_t size = message.moved;
  Arrival arrival{connection.backlog->add(work, size + Backlog::kMessageCost)};
  if (keeps_clsc_headers(*connection.shared)) {  // the framing has checked it
    clscmsghdr header;
    std::memcpy(&header, message.bytes(), sizeof header);
    arrival.sequence = header.sequence;
    arrival.id = header.connection;
    arrival.is_first = header.flags & kFirstOfHandle;
    if (arrival.is_first) std::memcpy(&arrival.uid, header.reserved3, sizeof arrival.uid);
    arrival.is_disconnect = header.type == kDisconnectMessage && header.flags & kDisconnect;
    arrival.bytes = std::move(message.buffer);
  } else {
    // The size is compared first, since a shorter message has no complete header to read. When a
    // check fails the id stays 0, which the test of the number below refuses.
    WireReader reader(message.bytes(), size);
    const bool is_whole = size >= kOwnHeader && reader.bytes(kMagic.size()) == kMagic;
    const uint32_t length = is_whole ? reader.number<uint32_t>() : 0;
    // The length counts the header, too: 100 bytes of payload give 128. Where more bytes came than
    // it says, the rest is cut off at the end.
    if (length >= kOwnHeader && length <= size) {
      arrival.sequence = reader.number<uint32_t>();
      arrival.id = reader.number<uint16_t>();
      reader.skip(2);
      arrival.uid = reader.number<uint32_t>();
      arrival.is_disconnect = reader.number<uint32_t>() & kDisconnects;
      arrival.is_first = arrival.sequence == 1;
    }
    // Without the side's bit the number must be within 1 to 0x7ffe. So 0x8005 passes as 5, while
    // 0x8000 gives 0 and 0xffff gives 0x7fff, and both are refused. The refusal ends in the
    // callback, which then disconnects all endpoints in `open`.
    const uint16_t number = arrival.id & ~kAcceptedSide;
    if (number == 0 || number > kMostId) {
      refuse(work, zelkretFail, "invalid receive header endp %p",
             static_cast<const void*>(connection.shared.get()));
    }
    arrival.bytes = std::move(message.buffer);
    arrival.bytes.trim(kOwnHeader, length - kOwnHeader);
  }
  arrival.sender = message.name;
  return arrival;
}

/// Runs with the logical endpoint's lock: the message becomes a receive.
void deliver(Work& work, Module& module, const std::shared_ptr<Arrival>& whole) {
  Arrival& arrival = *whole;
  Endpoint& endpoint = endpoint_of(module);
  auto& end = module.get<zelkmodMuxEndp>();
  // The action may run long after it was entrusted. An endpoint that has been detached or
  // disconnected since then drops the message.
  if (!end.connection || endpoint.is(Endpoint::kDisconnected)) return;
  if (arrival.is_disconnect) {
    end.is_disconnected = true;
    ZELK_TRACE_CODE(work, kFieldMux, 2, zelkretConnectionLost,
                    "connection closed due to client request endp %p", static_cast<const void*>(&endpoint));
    return zelkInternalDisconnectF(work, endpoint);
  }
  end.peer_sequence.store(arrival.sequence, std::memory_order_relaxed);
  // Taken over while none is known, as messages with clsc headers bring the uid only with the
  // first one.
  if (end.peer_uid == 0) {
    end.peer_uid = arrival.uid;
    zelkmodMuxUpdateAddress(work, module);
  }
  Request& request = endpoint.add_request(RequestType::receive, nullptr);
  request.buffer = std::move(arrival.bytes);
  request.moved = request.buffer.size();
  // Keeps the arrival, and with it the share of the backlog, for as long as the request refers to
  // it.
  request.origin = whole;
  put(request.name, sizeof request.name, arrival.sender);
  zelkRequestMarkPendingF(work, module, request);
  zelkRequestMarkReadyF(work, request, zelkretSuccess);
}

/// Without the message the peers would wait for each other for ever: the connection ends, for both.
void break_connection(Work& work, Module& module) {
  // A copy of the pointer, so that the record and its shared endpoint outlast the lock. The caller
  // holds the logical endpoint's lock already, which keeps to the order logical, shared.
  const auto connection = module.get<zelkmodMuxEndp>().connection;
  if (!connection) return;
  const Locked hold(work, *connection->shared);
  zelkInternalDisconnectF(work, *connection->shared);
}

// Called with the shared endpoint's lock, under which no logical endpoint's lock may be taken;
// hence an action that runs later with the right one. The arrival is behind a shared pointer
// because the receive goes on owning it after the action.
void hand_over(const zelkmodMuxMember& member, Arrival arrival) {
  member.endpoint->entrust([module = member.module, arrival = std::make_shared<Arrival>(std::move(arrival))](
                               Work& work, Endpoint& endpoint) {
    const Outcome outcome = attempt([&] { deliver(work, *module, arrival); });
    if (!outcome.code) return;
    ZELK_TRACE_CODE(work, kFieldMux, 1, outcome.code, "error during recv on endp %p",
                    static_cast<const void*>(&endpoint));
    zelkInternalDisconnectF(work, endpoint);  // at once: what comes next must not be read
    break_connection(work, *module);
  });
}

/// After a failure of the connection itself.
void zelkmodMuxConnDisconnect(zelkmodMuxConn& connection) {
  // The actions were made by `zelkmodMuxOpen`, so none has to be built in the middle of a failure.
  for (auto& [id, member] : connection.open) member.endpoint->entrust(member.ending);
}

/// Runs with the lock of the endpoint that accepts: the new one is offered to its caller.
void offer(Work& work, Module& module, const std::shared_ptr<Endpoint>& accepted,
           const std::shared_ptr<const Backlog::Part>& part) {
  // Declared outside the attempt, so that the failure path can tell whether there is a request to
  // retire.
  Request* accept = nullptr;
  const Outcome outcome = attempt([&] {
    accept = &endpoint_of(module).add_request(RequestType::accept, nullptr);
    accept->origin = part;
    zelkAcceptLinkStart(work, module, *accept, accepted);
  });
  if (!outcome.code) return;
  ZELK_TRACE_CODE(work, kFieldMux, 2, outcome.code, "failed to accept new mux connection endp %s",
                  accepted->text().c_str());
  if (accept) endpoint_of(module).retire_request(work, *accept);
  const Locked hold(work, *accepted);
  accepted->retire(work, 0);
}

void entrust_offer(Work& work, const zelkmodMuxConn& connection, std::shared_ptr<Endpoint> accepted) {
  const zelkmodMuxMember& acceptor = connection.acceptor;
  // Endpoints that wait to be accepted count against the connection's backlog like unread
  // messages. The accept request holds the part as its `origin`.
  auto part = std::make_shared<const Backlog::Part>(connection.backlog->add(work, kEndpointCost));
  acceptor.endpoint->entrust(
      [module = acceptor.module, accepted = std::move(accepted), part = std::move(part)](
          Work& work, Endpoint&) { offer(work, *module, accepted, part); });
}

/// Undoes what was set up of an endpoint that nobody knows yet: its lock can be taken under any other.
void give_up(Work& work, Endpoint& made) {
  const Locked hold(work, made);
  made.retire(work, 0);
}

/// A new logical endpoint for a connection that the peer has opened. Nobody knows it yet, so it is set up
/// without its lock.
void open_for_peer(Work& work, const zelkmodMuxConnPointer& connection, uint16_t id) {
  // Made from the model and not from the listener, whose lock can't be taken here under the shared
  // endpoint's.
  const auto made = Endpoint::copy(work, *connection->model, Site::here());
  Module& module = made->matching(work, *connection->acceptor.module);
  made->set(Endpoint::kNotHandedOut);
  made->stranger = connection->shared->stranger;
  // Stands before the `try` because a refusal here comes before anything is counted. From the next
  // step on there is an attachment to undo.
  zelkmodMuxConnAttach(work, module, connection);
  try {
    zelkmodMuxOpen(work, module, id);
    made->enter(work);  // before others take its lock: forks look at entered objects only
    entrust_offer(work, *connection, made);
  } catch (...) {
    give_up(work, *made);
    throw;
  }
}

/// Nobody accepts any more: the sender would wait for an answer for ever.
void turn_away(Work& work, const zelkmodMuxConn& connection, uint16_t id) {
  ZELK_TRACE_CODE(work, kFieldMux, 2, zelkretFail, "accept endpoint has been cleaned for endp %s",
                  connection.shared->text().c_str());
  if (connection.shared->shown_counts().pending > kMostAnswers)
    return;  // who reads none would have them pile up
  zelkmodMuxTellEnd(work, *connection.shared, id, 1, 0);
}

void zelkmodMuxCallbackRecv(Work& work, const zelkmodMuxConnPointer& connection, Request& message) {
  Arrival arrival = read_message(work, *connection, message);
  // Only clsc headers can bring an id of 0 this far; in our own it has been refused.
  if (arrival.id == 0) return;
  auto found = connection->open.find(arrival.id);
  if (found == connection->open.end()) {
    // Others are late: for an endpoint that has ended, or from one that was turned away.
    if (!arrival.is_first || connection->used.contains(arrival.id)) return;
    // Each id can be used again while its old endpoint is still held, so these are counted. Older clients of
    // the message layer use all numbers, and don't tell what they have given up.
    const uint32_t most = keeps_clsc_headers(*connection->shared) ? UINT16_MAX : kMostId;
    // `attached` and not the size of `open` is compared: a peer that opens and ends id 5 over and
    // over leaves `open` small, while each old endpoint that is still held goes on counting.
    const bool may_come = connection->acceptor.endpoint && connection->model && connection->attached < most;
    if (!may_come) return turn_away(work, *connection, arrival.id);
    open_for_peer(work, connection, arrival.id);
    // Looked up anew, since the old iterator was the end and the insertion may have rebuilt the
    // table.
    found = connection->open.find(arrival.id);
  }
  // Read before the arrival is moved away. The entry is erased only after the hand-over, which
  // still needs its member.
  const bool is_last = arrival.is_disconnect;
  hand_over(found->second, std::move(arrival));
  if (is_last) connection->open.erase(found);  // the peer may use the id again before this side is done
}

/// Runs with the listening endpoint's lock: a connection came in, and gets its first logical endpoint.
void zelkmodMuxTransferAccept(Work& work, Module& module, const std::shared_ptr<Endpoint>& shared) {
  Endpoint& listener = endpoint_of(module);
  std::shared_ptr<Endpoint> first;
  {
    const Locked hold(work, *shared);
    zelkEndpointCompleteAccept(work, *shared);
    const Outcome outcome = attempt([&] {
      if (listener.is_dying()) throw Failure(zelkretFail, "the listener has ended");
      const auto connection = std::make_shared<zelkmodMuxConn>(shared, true);
      connection->model = Endpoint::duplicate(work, listener, Site::here());
      const auto made = Endpoint::copy(work, *connection->model, Site::here());
      made->set(Endpoint::kNotHandedOut);
      made->stranger = shared->stranger;
      Module& own = made->matching(work, module);
      // Set before anything can disconnect the endpoint: a primary one that gives up while the
      // shared endpoint is connecting takes the connection along.
      own.get<zelkmodMuxEndp>().is_primary = true;
      // The shared endpoint's lock is held throughout, so no request is reported to the record
      // before its first endpoint and acceptor are in place.
      zelkmodMuxWatch(connection);
      zelkmodMuxConnAttach(work, own, connection);
      connection->acceptor = {made, &own};
      // Marks how far the setup came. When something fails before this, the shared endpoint is
      // retired directly; afterwards the new endpoint is given up.
      first = made;
      zelkmodMuxOpen(work, own, kFirstMuxId);
      made->enter(work);
      // It may have been lost before anybody listened to it.
      if (shared->is(Endpoint::kDisconnected)) zelkmodMuxConnDisconnect(*connection);
    });
    if (outcome.code) {
      ZELK_TRACE_CODE(work, kFieldMux, 1, outcome.code, "error during accept on endp %p",
                      static_cast<const void*>(&listener));
      return first ? give_up(work, *first) : shared->retire(work, 0);
    }
  }
  // Done after the block has released the shared endpoint's lock, because a failing offer takes
  // the lock of a logical endpoint. The null part means that the first endpoint isn't charged to
  // the backlog.
  offer(work, module, first, nullptr);
}

/// Called for each finished request of the shared endpoint, with its lock held.
void zelkmodMuxCallback(Work& work, const zelkmodMuxConnPointer& connection, Request& request) {
  if (request.type == RequestType::accept) {
    const zelkmodMuxMember& listener = connection->acceptor;
    if (!listener.endpoint) return;
    if (request.has_failed() && !request.endpoint.is(Endpoint::kDisconnected)) {
      // A copy, so that the stranger is named in this one trace and not in what the caller does
      // afterwards.
      Work refusal = work;
      if (request.accepted && request.accepted->stranger) refusal.stranger = &request.accepted->stranger;
      ZELK_TRACE_CODE(refusal, kFieldMux, 2, request.code, "internal accept request failed endp %p, child %p",
                      static_cast<const void*>(listener.endpoint.get()),
                      static_cast<const void*>(request.accepted.get()));
    }
    if (request.has_failed() || !request.accepted) return;
    listener.endpoint->entrust([module = listener.module, shared = request.accepted](Work& work, Endpoint&) {
      zelkmodMuxTransferAccept(work, *module, shared);
    });
    request.accepted.reset();  // until now it would have ended with the request
    return;
  }
  // With this flag a finished send is passed over, even a failed one. It would otherwise
  // disconnect the logical endpoints while messages for them can still be read.
  const bool is_read_on = connection->shared->is(Endpoint::kSendsFail);
  if (is_read_on && request.type == RequestType::send) return;
  if (request.type == RequestType::connect) {
    // The list is emptied before the answers are given, so each asker is answered once, with
    // success or with the failure.
    for (Asker& joining : std::exchange(connection->joining, {}))
      joining.answer(request.code, request.error, 0);
  }
  Outcome outcome{request.has_failed() ? request.code : 0, request.error};
  if (request.type == RequestType::receive && outcome.code) {
    ZELK_TRACE_CODE(work, kFieldMux, outcome.code == zelkretConnectionLost ? 4 : 2, outcome.code,
                    "internal receive request failed req %s", request_text(request).c_str());
  } else if (request.type == RequestType::receive) {
    outcome = attempt([&] { zelkmodMuxCallbackRecv(work, connection, request); });
    if (outcome.code) {
      ZELK_TRACE_CODE(work, kFieldMux, outcome.code == zelkretConnectionLost ? 4 : 1, outcome.code,
                      "error during recv on endp %p", static_cast<void*>(connection->shared.get()));
    }
  }
  // Reached with a failed connect, send or receive, and also with a message that couldn't be read
  // or handed on: all of these end every endpoint in `open`.
  if (outcome.code) zelkmodMuxConnDisconnect(*connection);
}

}  // namespace

zelkmodMuxConn::zelkmodMuxConn(std::shared_ptr<Endpoint> shared, bool is_accepted)
    : shared(std::move(shared)), backlog(std::make_shared<Backlog>(this->shared)), is_accepted(is_accepted) {
  // Must say `this->shared`, because the parameter of the same name has been moved from.
  this->shared->settings.taken_off = keeps_clsc_headers(*this->shared) ? 0 : kOwnHeader;
}

zelkmodMuxConn::~zelkmodMuxConn() {
  const std::lock_guard guard(living().mutex);
  living().connections.erase(identity());
}

// Null, too, for a record whose last owner has just let go but whose destructor still waits for
// the mutex: the entry is there, but can't be locked any more.
std::shared_ptr<zelkmodMuxConn> zelkmodMuxConn::find(uint64_t identity) {
  const std::lock_guard guard(living().mutex);
  const auto found = living().connections.find(identity);
  return found == living().connections.end() ? nullptr : found->second.lock();
}

uint16_t zelkmodMuxConn::new_id(const Work& work) {
  for (uint32_t tried = 0; tried < kMostId; ++tried) {
    // Runs in a circle from 1 to 0x7ffe: 1 is followed by 2, and 0x7ffe by 1. As `last_id` starts
    // at 1, the first id given out is 2, or 0x8002 on the accepting side. After 0x7ffe tries each
    // number has had its turn.
    last_id = uint16_t(last_id % kMostId + 1);
    const uint16_t id = last_id | (is_accepted ? kAcceptedSide : 0);
    if (!taken.insert(id).second) continue;
    used.insert(id);
    return id;
  }
  refuse(work, zelkretFail, "failed to find free shared connection id for endp %s", shared->text().c_str());
}

bool zelkmodMuxConn::ends_as_copy() const {
  if (process == fork_depth()) return false;
  // In a forked process, with three active endpoints and no ancestor left, an end is a real one.
  // It only gives up the copy while such an ancestor lives, while the context is dying, or when
  // this endpoint is the last active one.
  return active == 1 || shared->context().is_dying() || has_living_ancestor(process);
}

void zelkmodMuxConn::take_id(uint16_t id) {
  taken.insert(id);
  // Moves our own search past the peer's choices: after 0x8007 has been taken with `last_id` at 3,
  // the next number tried is 8.
  last_id = std::max(last_id, uint16_t(id & ~kAcceptedSide));
}

void zelkmodMuxWatch(const zelkmodMuxConnPointer& connection) {
  {
    const std::lock_guard guard(living().mutex);
    living().connections[connection->identity()] = connection;
  }
  // A strong pointer would close a ring, as the record owns the shared endpoint and that one keeps
  // the callback: neither would ever be freed.
  connection->shared->set_callback([weak = std::weak_ptr(connection)](Work& work, Request& request) {
    if (const auto connection = weak.lock()) zelkmodMuxCallback(work, connection, request);
  });
}

static void activate(zelkmodMuxEndp& end) {
  // Both attaching and opening come here; the exchange makes the endpoint count once.
  if (!std::exchange(end.is_active, true)) ++end.connection->active;
}

void zelkmodMuxConnAttach(Work& work, Module& module, const zelkmodMuxConnPointer& connection) {
  if (connection->shared->is_dying()) {
    refuse(work, zelkretFail, "mux connection is dying for endp %s", module.owner.text().c_str());
  }
  auto& end = module.get<zelkmodMuxEndp>();
  end.connection = connection;
  endpoint_of(module).carrier = connection->shared;
  ++connection->attached;
  // One that joins by share name before the connection is up is attached but not active. It
  // becomes active when it is opened.
  if (!end.is_secondary || connection->shared->is(Endpoint::kConnected)) activate(end);
}

void zelkmodMuxOpen(Work& work, Module& module, uint16_t id) {
  auto& end = module.get<zelkmodMuxEndp>();
  zelkmodMuxConn& connection = *end.connection;
  activate(end);
  end.id = id ? id : connection.new_id(work);
  if (id) connection.take_id(id);
  std::list<Action> ending;
  ending.emplace_back([](Work& work, Endpoint& endpoint) {
    ZELK_TRACE(work, kFieldMux, 4, "[mux]  Forced disconnect on endp %p",
               static_cast<const void*>(&endpoint));
    zelkInternalDisconnectF(work, endpoint);
    ZELK_TRACE(work, kFieldMux, 4, "[mux]  Completed transfer disconnect for endp %p",
               static_cast<const void*>(&endpoint));
  });
  // The entry owns the endpoint, whose data owns the connection, so both stay until the entry is
  // erased. An older entry with the same id is replaced.
  connection.open[*end.id] = {endpoint_of(module).shared(), &module, std::move(ending)};
}

void zelkmodMuxConnDisconnectEndp(Work& work, Module& module) {
  auto& end = module.get<zelkmodMuxEndp>();
  zelkmodMuxConn& connection = *end.connection;
  // The peer may have used the id again.
  const auto found = end.id ? connection.open.find(*end.id) : connection.open.end();
  // When the peer has ended id 5 and opened it again, the entry belongs to the newer endpoint and
  // must stay. Hence the comparison of modules.
  if (found != connection.open.end() && found->second.module == &module) connection.open.erase(found);
  // The exchange lets only the first call lower the count, so detaching after a disconnect doesn't
  // count the endpoint twice.
  const bool is_last = std::exchange(end.is_active, false) && --connection.active == 0;
  const bool gives_up = end.is_primary && connection.shared->is(Endpoint::kConnecting);
  if (is_last || gives_up) zelkInternalDisconnectF(work, *connection.shared);
}

void zelkmodMuxConnDetach(Work& work, Module& module) {
  auto& end = module.get<zelkmodMuxEndp>();
  // This copy is declared before the lock, and so is destroyed after it: the shared endpoint still
  // exists when it is unlocked, even if `end.connection` was the last other owner.
  const zelkmodMuxConnPointer connection = end.connection;
  if (!connection) return;
  const Locked hold(work, *connection->shared);
  const Outcome outcome = attempt([&] { connection->shared->copy_data_for(module.owner.id); });
  if (outcome.code) zelkInternalDisconnectF(work, *connection->shared);
  zelkmodMuxConnDisconnectEndp(work, module);
  if (end.id) connection->taken.erase(*end.id);
  // Without an acceptor, later first messages from the peer are turned away.
  if (connection->acceptor.endpoint.get() == &module.owner) connection->acceptor = {};
  // Comes after the disconnect above, which still needs the connection and may already have ended
  // it as the last active endpoint.
  if (--connection->attached == 0) connection->shared->retire(work, 0);
  end.connection.reset();
  endpoint_of(module).carrier.reset();
}

void zelkmodMuxTellEnd(Work& work, Endpoint& shared, uint16_t id, uint32_t sequence, uint32_t uid) {
  if (keeps_clsc_headers(shared)) return;
  // Nothing but a header, with a length of 28: the least that the reader accepts, and it leaves an
  // empty payload.
  const std::string message = zelkmodMuxHeader(0, sequence, id, uid, true);
  Request& request = shared.add_request(RequestType::send, nullptr);
  request.add_header(message);
  zelkEndpointStartSend(work, request);
}

std::string zelkmodMuxHeader(uint32_t payload, uint32_t sequence, uint16_t id, uint32_t uid,
                             bool is_disconnect) {
  WireWriter header;
  header.bytes(kMagic)
      .number<uint32_t>(payload + kOwnHeader)
      .number<uint32_t>(sequence)
      .number<uint16_t>(id)
      .zeros(2)
      .number<uint32_t>(uid)
      .number<uint32_t>(is_disconnect ? kDisconnects : 0);
  return header.take();
}

}  // namespace qvx::zelk

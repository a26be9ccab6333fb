/*
 * Keeps the endpoints and moves them from idle through connecting and connected to ended. Requests
 * of callers come in through submit, messages of peers through arrived, and news of parcels that
 * got there through delivered; what owners must learn of them is left in `events`. Outgoing
 * messages become parcels that are put to a peer, with a record that leads back to the endpoint.
 * An accepted endpoint begins as connected, but its listener hears of it only when the answer to
 * the Connect was delivered, and its data is held until the owner accepts. Methods ask for room in
 * the lists before they change state, so that they need not stop halfway.
 */
#include "zelk/ha/connections.h"

#include <algorithm>

#include "net/address.h"
#include "platform/text.h"
#include "qvx/zelk_codes.h"
#include "zelk/core/failure.h"
#include "zelk/core/packet_info.h"
#include "zelk/core/trace.h"
#include "zelk/ha/room.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {
namespace {

constexpr size_t kMostSender = 127;  ///< letters of the text that names a sender

/// Parcels that may wait for a peer when it asks for one more: it need not acknowledge any.
constexpr size_t kMostWaiting = 16384;

// A long host can cost the text its port, because the end is what gets cut.
std::string sender_text(const std::string& host, std::string_view port) {
  std::string text = "zelkha://" + host;
  text.append(":").append(port);
  if (text.size() > kMostSender) text.resize(kMostSender);
  return text;
}

std::shared_ptr<Parcel> make_parcel(const Message& message, const Record& record = {}) {
  return std::make_shared<Parcel>(PacketType::send, to_wire(message), record);
}

// `own` is 0 when this side never made an endpoint for the connect.
Message make_disconnect(EndpointId own, EndpointId its) {
  Message message;
  message.type = MessageType::disconnect;
  message.from = own;
  message.to = its;
  return message;
}

/// Names are anybody's to invent, so what comes over the network is counted by its address.
std::string address_of(const Peer& peer) {
  // Without the port, all processes on one host count as one in `shares_`.
  Address host = peer.address;
  host.port = 0;
  return net::to_text(host);
}

}  // namespace

// Leaves space for the head in front of the data, which Connections::send fills in place, so the
// data need not be copied again. `has_destination` must agree with whether the request names a
// host: send chooses the type of message by that, and the space is measured for the type.
std::string Request::for_sending(std::string_view data, bool has_destination) {
  const size_t room = head_size(has_destination ? MessageType::send_to : MessageType::send);
  std::string buffer;
  buffer.reserve(room + data.size());
  return buffer.append(room, '\0').append(data);
}

std::string Endpoint::text() const {
  return format(
      "%016llx { zelkhaEndpoint : port '%s', peer '%s:%s', srcCid %s,  dstCid %s, numSend %u, maxSend %u }",
      static_cast<unsigned long long>(id), port.c_str(), peer_host.c_str(), peer_port.c_str(),
      id_text(state == kIdle ? 0 : id).c_str(), id_text(peer_id).c_str(), unsigned(sending.size()),
      limits.most_sends);
}

// ---- What callers want

void Connections::submit(Request&& request, Millis now) {
  // For the answer that the request gets.
  make_room(events, 1);
  switch (request.type) {
    case Request::kEnter:
      return enter(request);
    case Request::kListen:
      return listen(request);
    case Request::kUnlisten:
      return unlisten(request);
    case Request::kConnect:
      return connect(request, now);
    case Request::kAccept:
      return accept(request);
    case Request::kSend:
      return send(request, now);
    case Request::kClose:
      return close(request);
  }
}

void Connections::enter(const Request& request) {
  const auto endpoint = std::make_shared<Endpoint>(request.endpoint);
  endpoint->limits = request.limits;
  endpoints_.emplace(request.endpoint, endpoint);
  finish(request, zelkretSuccess);
}

// An endpoint can hold one port, and a port one endpoint. The port is entered in `ports_` only
// when the endpoint has none, so a refused request changes nothing.
void Connections::listen(const Request& request) {
  const EndpointPtr endpoint = find(request.endpoint);
  if (!endpoint) return finish(request, zelkretConnectionInvalid);
  std::string port = request.port;
  if (!endpoint->port.empty() || !ports_.emplace(port, endpoint->id).second) {
    // Whoever is in the way, for the trace: this endpoint with its earlier port, or the other one
    // that has the wanted port.
    const EndpointPtr owner = endpoint->port.empty() ? find_port(port) : endpoint;
    ZELK_TRACE_CODE(home_.work, kFieldHaWorker, 2, zelkretAddressInUse,
                    "already tracking an endpoint %s, like this one %p",
                    owner ? owner->text().c_str() : port.c_str(), static_cast<void*>(endpoint.get()));
    return finish(request, zelkretAddressInUse);
  }
  endpoint->port = std::move(port);
  endpoint->has_published = true;
  // Zero gets the next expire past its early return, and answer_callers then finds the port.
  next_limit_ = 0;  // somebody may wait for it
  ZELK_TRACE(home_.work, kFieldHaWorker, 4, "tracking client hendp %p, hctx %s",
             static_cast<void*>(endpoint.get()), home_.outside.text().c_str());
  finish(request, zelkretSuccess);
}

void Connections::unlisten(const Request& request) {
  if (const EndpointPtr endpoint = find(request.endpoint)) {
    // The port goes first, so that no new Connect finds the listener. The flag goes last, because
    // stop_taking does nothing without it.
    ports_.erase(std::exchange(endpoint->port, {}));
    stop_taking(*endpoint);
    endpoint->has_published = false;
  }
  finish(request, zelkretSuccess);
}

// Clearing the flag keeps a second call from queueing the errand again. After unlisten there is
// nothing left to do here.
void Connections::delete_name(Endpoint& endpoint) {
  if (!endpoint.has_published) return;
  nodes_.errands.push_back({Errand::kDeleteName, {}, endpoint.port});
  endpoint.has_published = false;
}

void Connections::connect(Request& request, Millis now) {
  const EndpointPtr endpoint = find(request.endpoint);
  if (!endpoint || endpoint->state == Endpoint::kEnded)
    return reject(request, zelkretConnectionInvalid, "endpoint has been closed");
  // Nothing sets an endpoint back to idle, not even a connect that timed out, so each can be used
  // for one connect.
  if (endpoint->state != Endpoint::kIdle) return reject(request, zelkretFail, "endpoint already connected");
  if (home_.is_self(request.to.host, request.to.name))
    return reject(request, zelkretConnectionRefused, "a process can't connect to itself");
  endpoint->to = request.to;
  start_connect(*endpoint, now);
  trace_start("connect", request, *endpoint);
  // Set here and not in start_connect, which also runs again when the peer has restarted: the new
  // try keeps the request and the time limit of the first.
  endpoint->request = request.id;
  endpoint->limit = now + endpoint->limits.connect;
  next_limit_ = std::min(next_limit_, endpoint->limit);
}

// Sends a Connect, for the first time or again after the peer's restart. The state changes only
// after the parcel was put.
void Connections::start_connect(Endpoint& endpoint, Millis now) {
  Message message;
  message.type = MessageType::connect;
  message.from = endpoint.id;
  message.from_port = endpoint.port;
  message.to_port = endpoint.to.port;
  // A new number for each try lets take_connect_ack tell the answer to this one from a late answer
  // to an earlier one.
  message.cookie = ++last_cookie_;
  const auto opening = make_parcel(message);
  const auto peer = nodes_.reach(endpoint.to.host, endpoint.to.name, now);
  peer->put(opening, endpoint.id);
  endpoint.state = Endpoint::kConnecting;
  endpoint.cookie = message.cookie;
  endpoint.opening = opening;
  endpoint.use(peer);
  ZELK_TRACE(home_.work, kFieldHaUpper, 4, "initiated connect for umsg %s, endp %s",
             message_text(message).c_str(), endpoint.text().c_str());
}

void Connections::accept(const Request& request) {
  const EndpointPtr endpoint = find(request.endpoint);
  if (!endpoint) return reject(request, zelkretConnectionInvalid, "endpoint has been closed");
  // One for the answer and one for each held event: with 3 held, room for 4.
  make_room(events, 1 + endpoint->held.size());
  ZELK_TRACE(home_.work, kFieldHaWorker, 4, "completing accept req %p, hendp %s",
             reinterpret_cast<void*>(request.id), endpoint->text().c_str());
  // From here on tell passes events straight on. The held ones follow the answer in the order in
  // which they came, before anything newer.
  endpoint->is_delivering = true;
  finish(request, zelkretSuccess);
  for (Event& event : endpoint->held) events.push_back(std::move(event));
  endpoint->held = {};
  held_ -= std::exchange(endpoint->held_size, 0);
  ZELK_TRACE(home_.work, kFieldHaUpper, 4, "completed accept endp %s", endpoint->text().c_str());
}

// Sends on the connection, or to a named host and port when the request has a destination. The
// latter needs no connection, only an endpoint that has not ended.
void Connections::send(Request& request, Millis now) {
  const EndpointPtr endpoint = find(request.endpoint);
  const bool has_destination = !request.to.host.empty();
  if (!endpoint) return reject(request, zelkretConnectionClosed, "endpoint is closed hendp");
  if (endpoint->state == Endpoint::kEnded)
    return reject(request, endpoint->cause, "endpoint is closed hendp");
  if (!has_destination && endpoint->state != Endpoint::kConnected)
    return reject(request, zelkretConnectionInvalid, "endpoint is not connected hendp");
  if (home_.is_self(request.to.host, request.to.name))
    return reject(request, zelkretConnectionRefused, "a process can't send to itself");
  if (request.data.size() > kLongestMessage) return finish(request, zelkretFail);

  // Both lists get their room before the parcel is put: once the peer has it, noting it here must
  // not fail.
  make_room(endpoint->waiting, 1);
  endpoint->sending.make_room();
  Message message;
  message.type = has_destination ? MessageType::send_to : MessageType::send;
  message.from = endpoint->id;
  message.to = endpoint->peer_id;
  message.from_port = endpoint->port;
  message.to_port = request.to.port;
  // Goes into the space that for_sending left at the beginning.
  write_head(request.data, message);
  // The last two values are the time limit and the patience. With 500 for sending, a message of
  // time 1000 has until 1500; if its peer acknowledges another at 1400, limit_of extends that to
  // 1900.
  const Record record{has_destination ? Record::kSendTo : Record::kSend, endpoint->id, 0,
                      now + endpoint->limits.send, endpoint->limits.send};
  next_limit_ = std::min(next_limit_, record.limit);
  const auto parcel = std::make_shared<Parcel>(PacketType::send, std::move(request.data), record);
  (has_destination ? nodes_.reach(request.to.host, request.to.name, now) : endpoint->peer)
      ->put(parcel, endpoint->id);

  trace_start("send", request, *endpoint);

  endpoint->sending.add(parcel);
  // While there is room the caller hears of success at once, before the peer has the message.
  // Otherwise the parcel keeps the number of the request, and release_waiting answers it later.
  if (endpoint->has_room()) return finish(request, zelkretSuccess);
  parcel->record.waiting = request.id;
  endpoint->waiting.push_back(parcel);
}

// The order matters. stop_taking needs the flag that delete_name clears, and an open connect and
// waiting sends get their answers before the endpoint goes. The request is finished before remove,
// so its answer comes ahead of the Closed event. The local pointer keeps the endpoint alive after
// it has left the map.
void Connections::close(const Request& request) {
  const EndpointPtr endpoint = find(request.endpoint);
  if (!endpoint) return finish(request, zelkretConnectionInvalid);
  stop_taking(*endpoint);
  delete_name(*endpoint);
  make_room_for_end(*endpoint);
  give_up_connect(*endpoint, zelkretConnectionClosed);
  leave(*endpoint);
  finish(request, zelkretSuccess);
  remove(*endpoint);
}

// ---- What peers say

void Connections::arrived(const Nodes::PeerPtr& from, Arrival& arrival, Millis now) {
  // Declared outside the try, so that the trace of a failure can still show what was read.
  Message message;
  try {
    message = read_message(home_.work, arrival.body);
    message.sequence = arrival.number;
    ZELK_TRACE(home_.work, kFieldHaUpper, 5, "started with msg %s", message_text(message).c_str());
    switch (message.type) {
      case MessageType::send:
      case MessageType::send_to:
        return take_data(from, message, arrival);
      case MessageType::connect:
        return take_connect(from, message, now);
      case MessageType::connect_ack:
        return take_connect_ack(from, message);
      case MessageType::disconnect:
        return take_disconnect(from, message);
    }
  } catch (const Failure& failure) {
    // By type. One that can't be read has none.
    constexpr const char* kSteps[] = {"RECV", "RECV", "RECVFROM", "ACCEPT", "CONNACK", "DISCONNECT"};
    ZELK_TRACE_CODE(home_.work, kFieldHaUpper, 2, failure.code,
                    "error during %s processing for node %s, msg %s", kSteps[size_t(message.type)],
                    from->text().c_str(), message_text(message).c_str());
  }
}

// Data on a connection finds its endpoint by id, data with a destination by port.
void Connections::take_data(const Nodes::PeerPtr& from, const Message& message, Arrival& arrival) {
  const bool is_connected = message.type == MessageType::send;
  const EndpointPtr endpoint = is_connected ? find(message.to) : find_port(message.to_port);
  const auto text = [&] { return message_text(message); };
  const char* const kind = is_connected ? "recv" : "RECVFROM";
  if (!endpoint)
    refuse(home_.work, zelkretFail, "dropping %s for unknown endpoint msg %s, hctx %s", kind, text().c_str(),
           home_.outside.text().c_str());
  if (is_connected && endpoint->state == Endpoint::kEnded)
    refuse(home_.work, zelkretFail, "dropping recv on closed endpoint msg %s, hendp %s", text().c_str(),
           endpoint->text().c_str());
  // Anybody can write any id into a message, so both the peer and its endpoint must be those of
  // the connection.
  if (is_connected && (endpoint->peer != from || endpoint->peer_id != message.from))
    refuse(home_.work, zelkretFail, "message from spoofing connected node hendp %s, msg %s",
           endpoint->text().c_str(), text().c_str());

  // Comes before the body is moved out of the arrival, so that running out of memory here leaves
  // the arrival whole.
  make_room(events, 1);
  if (!endpoint->is_delivering) make_room(endpoint->held, 1);
  Event event{Event::kReceive, endpoint->id};
  event.sender = is_connected ? sender_text(endpoint->peer_host, endpoint->peer_port)
                              : sender_text(from->host, message.from_port);
  event.sequence = arrival.number;
  event.checksum = checksum(arrival.body);
  // Kept as an offset, and taken before the move, because `message.data` points into the old body.
  event.data_begins = size_t(message.data.data() - arrival.body.data());
  event.body = std::move(arrival.body);
  // Messages to a port are not held for an accept and don't count towards the limit on held data.
  if (!is_connected) return events.push_back(std::move(event));
  tell(*endpoint, std::move(event));
  limit_held();
}

void Connections::take_connect(const Nodes::PeerPtr& from, const Message& message, Millis now) {
  // Refused without an answer, since that would be one more parcel in a queue that is already
  // full.
  if (from->outgoing.waiting() >= kMostWaiting)
    refuse(home_.work, zelkretFail, "too many answers wait for node %s", from->text().c_str());
  const EndpointPtr listener = find_port(message.to_port);
  if (!listener) return wait_for_port(from, message, now);
  if (!shares_.has_room(address_of(*from), home_.most_accepted)) {
    turn_away(*from, message.from);
    refuse(home_.work, zelkretFail, "too many connections, refusing one of node %s", from->text().c_str());
  }
  // Asked for before the id exists: if memory runs out below, the Closed event must still fit.
  make_room(events, 1);
  // From here on the id is known outside, so a failure has to end in a Closed event for it.
  const EndpointId id = home_.outside.accept(listener->id);
  if (id == 0) {
    turn_away(*from, message.from);
    refuse(home_.work, zelkretFail, "hendp %p not associated with any haGroup",
           static_cast<void*>(listener.get()));
  }

  try {
    take_accepted(id, *listener, from, message, now);
  } catch (const std::bad_alloc&) {  // the Connect is taken again
    // Once the endpoint is in the map, remove undoes the rest and tells of the end itself. Before
    // that, only the event is needed.
    if (const EndpointPtr endpoint = find(id)) {
      remove(*endpoint);
    } else {
      events.push_back({Event::kClosed, id});
    }
    throw;
  }
}

/// A server that has just started publishes its port in a moment. But anybody can name ports that never come:
/// no address has more callers here than it leaves to all others.
void Connections::wait_for_port(const Nodes::PeerPtr& from, const Message& message, Millis now) {
  const auto own = std::ranges::count_if(
      callers_, [&](const Caller& caller) { return is_same_host(caller.from->address, from->address); });
  // The address's own callers count twice. With a limit of 10 and none from others, it stops at 5,
  // as 5 + 5 reaches 10; with 4 from others it stops at 3, as 7 + 3 does. After end_all the limit
  // is 0 and nobody is let in.
  if (callers_.size() + size_t(own) >= most_callers_) {
    turn_away(*from, message.from);
    refuse(home_.work, zelkretFail, "dropping Accept to unknown port '%s', node %s",
           std::string(message.to_port).c_str(), from->text().c_str());
  }
  // Keeps the message in its wire form, so that answer_callers can hand it to arrived like a new
  // one when the port has come.
  callers_.push_back(
      {from, message.from, std::string(message.to_port), to_wire(message), now + home_.timers.connect});
  next_limit_ = std::min(next_limit_, callers_.back().limit);
}

/// Ends a connect at once.
void Connections::turn_away(Peer& from, EndpointId its_endpoint) {
  from.put(make_parcel(make_disconnect(0, its_endpoint), {Record::kDisconnect}));
}

// Makes the endpoint for a Connect and sends the answer. A nonzero `listener` marks it as one that
// its owner doesn't know yet: until delivered clears it, fail and expire discard the endpoint
// without a Disconnect event.
void Connections::take_accepted(EndpointId id, const Endpoint& listener, const Nodes::PeerPtr& from,
                                const Message& message, Millis now) {
  const auto endpoint = std::make_shared<Endpoint>(id);
  // Entered first, so that take_connect finds it and can remove it if a later step runs out of
  // memory.
  endpoints_.emplace(id, endpoint);
  endpoint->state = Endpoint::kConnected;
  endpoint->limits = home_.timers;
  const uint32_t high = home_.random(), low = home_.random();
  const std::string own_part = "/" + unique_name(high, low);
  // The listener's part is cut, not the unique one, so that ports stay distinct within kMostPort.
  endpoint->port = listener.port.substr(0, kMostPort - own_part.size()) + own_part;
  ports_.emplace(endpoint->port, id);
  endpoint->use(from);
  endpoint->peer_id = message.from;
  endpoint->peer_host = from->host;
  endpoint->peer_port = message.from_port;
  std::string share = address_of(*from);
  // The endpoint notes its share only after it was taken, because remove gives back whatever is
  // noted.
  shares_.take(share);
  endpoint->share = std::move(share);
  endpoint->listener = listener.id;
  endpoint->limit = now + listener.limits.connect;
  next_limit_ = std::min(next_limit_, endpoint->limit);

  Message answer;
  answer.type = MessageType::connect_ack;
  // The ids in an answer are the other way round: `from` is the endpoint that asked and `to` the
  // new one. take_connect_ack reads them like that.
  answer.from = message.from;
  answer.to = id;
  answer.cookie = message.cookie;
  answer.from_port = endpoint->port;
  // Kept with the endpoint, so that discard can drop it and see whether sending has begun.
  endpoint->opening = make_parcel(answer, {Record::kConnectAck, id});
  from->put(endpoint->opening, id);
  ZELK_TRACE(home_.work, kFieldHaUpper, 4, "completed new hendp %s for node %s", endpoint->text().c_str(),
             from->text().c_str());
}

void Connections::take_connect_ack(const Nodes::PeerPtr& from, const Message& message) {
  const EndpointPtr endpoint = find(message.from);
  // A connect that was given up is still in the connecting state, but without its `opening`. The
  // number rules out answers to earlier tries.
  if (!endpoint || endpoint->state != Endpoint::kConnecting || endpoint->cookie != message.cookie ||
      !endpoint->opening || endpoint->peer != from) {
    ZELK_TRACE(home_.work, kFieldHaUpper, 2, "CONNACK failed to find matching msg %s, hctx %s",
               message_text(message).c_str(), home_.outside.text().c_str());
    if (from->outgoing.waiting() >= kMostWaiting) return;
    // Or the peer would keep a connection that nobody else has.
    return from->put(make_parcel(make_disconnect(message.from, message.to), {Record::kDisconnect}));
  }
  make_room(events, 1);
  endpoint->peer_host = from->host;
  endpoint->peer_port = message.from_port;
  endpoint->state = Endpoint::kConnected;
  endpoint->opening = nullptr;
  endpoint->limit = kNever;
  endpoint->peer_id = message.to;
  // The owner asked for this connection himself, so there is nothing to accept and data may go to
  // him at once.
  endpoint->is_delivering = true;
  ZELK_TRACE(home_.work, kFieldHaUpper, 4, "CONNACK completed umsg %s, hendp %s",
             message_text(message).c_str(), endpoint->text().c_str());
  finish(Event::kConnect, endpoint->id, endpoint->request, zelkretSuccess);
}

// Both the peer and its endpoint must match, or one peer could end the connections of another.
void Connections::take_disconnect(const Nodes::PeerPtr& from, const Message& message) {
  const EndpointPtr endpoint = find(message.to);
  if (!endpoint || endpoint->peer != from || endpoint->peer_id != message.from)
    refuse(home_.work, zelkretFail, "dropping Disconnect to unknown msg %s, node %s",
           message_text(message).c_str(), from->text().c_str());
  ZELK_TRACE(home_.work, kFieldHaUpper, 0, "processing DISCONNECT for hendp %s", endpoint->text().c_str());
  // The owner learns of it through a Disconnect event; an endpoint he doesn't know yet just goes
  // away. No Disconnect is sent back.
  fail(*endpoint, zelkretConnectionLost);
}

void Connections::delivered(Parcel& parcel) {
  const EndpointPtr endpoint = find(parcel.record.endpoint);
  if (!endpoint) return;
  make_room(events, 1 + endpoint->waiting.size());
  // A message that got there frees room, so sends that waited for it can be answered.
  if (parcel.record.kind != Record::kConnectAck) {
    end_send(*endpoint, parcel, zelkretSuccess);
    return release_waiting(*endpoint);
  }
  // The listener is told only now that the peer has the answer. Its id is read here, before it is
  // cleared below, which makes the endpoint an ordinary one without a time limit.
  Event event{Event::kAccept, endpoint->listener};
  event.accepted = endpoint->id;
  event.checksum = checksum(parcel.body);
  events.push_back(std::move(event));
  endpoint->listener = 0;
  endpoint->opening = nullptr;
  endpoint->limit = kNever;
}

// Only sends the message. State and events are left to the caller, and the endpoint must have a
// peer.
void Connections::disconnect(const Endpoint& endpoint) {
  const Message message = make_disconnect(endpoint.id, endpoint.peer_id);
  endpoint.peer->put(make_parcel(message, {Record::kDisconnect}), endpoint.id);
  ZELK_TRACE(home_.work, kFieldHaUpper, 0, "initiated discconnect umsg %s, endp %s",
             message_text(message).c_str(), endpoint.text().c_str());
}

// ---- Helpers

/// All that may be told of an endpoint until it has ended.
void Connections::make_room_for_end(Endpoint& endpoint) {
  // With 1 waiting and 3 being sent, that is 4 + 1 + 6 = 11 events.
  make_room(events, 4 + endpoint.waiting.size() + 2 * endpoint.sending.size());
  make_room(endpoint.held, 2);
}

/// Hands an event to the owner, when he is ready for it.
void Connections::tell(Endpoint& endpoint, Event event) {
  // fail calls this before it sets the ended state, so the Disconnect of a connection not yet
  // accepted is held too, behind the data that came before it.
  const bool is_early = endpoint.state == Endpoint::kConnected && !endpoint.is_delivering;
  // Counts the event itself as well, so that empty messages also add up towards the limit.
  const size_t size = is_early ? sizeof event + event.body.size() : 0;
  endpoint.held_size += size;
  held_ += size;
  (is_early ? endpoint.held : events).push_back(std::move(event));
}

void Connections::trace_start(const char* what, const Request& request, const Endpoint& endpoint) const {
  ZELK_TRACE(home_.work, kFieldHaWorker, 4,
             "%s started for req %p, host '%s', haName '%s', port '%s', hendp %s", what,
             reinterpret_cast<void*>(request.id), request.to.host.c_str(), request.to.name.c_str(),
             request.to.port.c_str(), endpoint.text().c_str());
}

// Traces the reason and the request, then answers with the code. The endpoint may be missing, and
// then its id stands in the trace.
void Connections::reject(const Request& request, uint32_t code, const char* reason) {
  const EndpointPtr endpoint = find(request.endpoint);
  ZELK_TRACE_CODE(home_.work, kFieldHaWorker, 2, code, "%s %s", reason,
                  endpoint ? endpoint->text().c_str() : id_text(request.endpoint).c_str());
  ZELK_TRACE_CODE(home_.work, kFieldHaWorker, 2, code, "failed during process of req %p, hctx %s",
                  reinterpret_cast<void*>(request.id), home_.outside.text().c_str());
  finish(request, code);
}

// Sends and connects have events of their own; the other requests share kDone.
void Connections::finish(const Request& request, uint32_t code) {
  const Event::Type type = request.type == Request::kSend      ? Event::kSend
                           : request.type == Request::kConnect ? Event::kConnect
                                                               : Event::kDone;
  finish(type, request.endpoint, request.id, code);
}

/// Nobody waits for a request without a number, but failures of messages are told all the same.
void Connections::finish(Event::Type type, EndpointId endpoint, RequestId request, uint32_t code) {
  // A send that was answered early has the number 0 from then on. Its later success is silent, but
  // its failure still reaches the owner.
  if (request == 0 && (code == zelkretSuccess || type != Event::kSend)) return;
  events.push_back({type, endpoint, code, request});
}

Connections::EndpointPtr Connections::find(EndpointId id) const {
  const auto found = endpoints_.find(id);
  return found == endpoints_.end() ? nullptr : found->second;
}

Connections::EndpointPtr Connections::find_port(std::string_view port) const {
  const auto found = ports_.find(port);
  // An entry whose endpoint is gone gives null, like a port that nobody has.
  return found == ports_.end() ? nullptr : find(found->second);
}

uint64_t Connections::checksum(std::string_view body) const {
  // Spares going through each body when nobody wants the checksums; the events then carry 0.
  if (!home_.work.library->wants_topic(kChecksums)) return 0;
  PacketInfo info;
  info.add_os_bytes(home_.work, body.data(), body.size());
  return info.os_checksum;
}

}  // namespace qvx::zelk::ha

#include <algorithm>

#include "qvx/zelk_codes.h"
#include "zelk/core/trace.h"
#include "zelk/ha/connections.h"
#include "zelk/ha/room.h"

// How connections, connects and messages end: in time, by their owner, or with their peer.

namespace qvx::zelk::ha {
namespace {

/// A message may wait for as long as its peer goes on taking others.
Millis limit_of(const Peer& peer, const Record& record) {
  return std::max(record.limit, peer.message_acknowledged + record.patience);
}

}  // namespace

template <class Condition>
std::vector<Connections::EndpointPtr> Connections::select(const Condition& condition) const {
  std::vector<EndpointPtr> selected;
  for (const auto& [id, endpoint] : endpoints_) {
    if (condition(*endpoint)) selected.push_back(endpoint);
  }
  return selected;
}

void Connections::ended(const Nodes::PeerPtr& peer, bool has_restarted, Millis now) {
  std::erase_if(callers_, [&](const Caller& caller) { return caller.from == peer; });
  std::vector<EndpointPtr> users;
  if (peer->users > 0) users = select([&](const Endpoint& endpoint) { return endpoint.peer == peer; });
  for (const EndpointPtr& endpoint : users) {
    if (has_restarted && endpoint->opening && endpoint->state == Endpoint::kConnecting) {
      ZELK_TRACE(home_.work, kFieldHaUpper, 3, "initiated re-connect for node %s hendp %s",
                 peer->text().c_str(), endpoint->text().c_str());
      start_connect(*endpoint, now);
    } else {
      fail(*endpoint, zelkretConnectionFailed);
    }
  }
  peer->outgoing.for_each([&](const auto& parcel) {  // messages to ports
    if (const EndpointPtr endpoint = find(parcel->record.endpoint)) {
      make_room_for_end(*endpoint);
      end_send(*endpoint, *parcel, zelkretConnectionFailed);
      release_waiting(*endpoint);
    }
  });
}

void Connections::expire(Millis now) {
  constexpr Millis kPause = 20;  // anybody can have thousands of limits end one by one
  if (now < next_limit_) return;
  answer_callers(now);
  for (const EndpointPtr& endpoint :
       select([&](const Endpoint& endpoint) { return endpoint.limit <= now; })) {
    if (endpoint->listener != 0) {
      discard(*endpoint, kTellPeer);
    } else {
      make_room(events, 1);
      give_up_connect(*endpoint, zelkretTimeout);
    }
  }

  Millis next = kNever;
  std::vector<std::shared_ptr<Parcel>> late;
  for (const Nodes::PeerPtr& peer : nodes_.all()) {
    peer->outgoing.for_each([&](const auto& parcel) {
      const Millis limit = limit_of(*peer, parcel->record);
      if (limit <= now) late.push_back(parcel);
      if (limit > now) next = std::min(next, limit);
    });
  }
  for (const auto& parcel : late) give_up_send(*parcel);
  for (const Nodes::PeerPtr& peer : nodes_.all()) peer->outgoing.forget_dropped();

  for (const auto& [id, endpoint] : endpoints_) next = std::min(next, endpoint->limit);
  for (const Caller& caller : callers_) next = std::min(next, caller.limit);
  next_limit_ = std::max(next, now + kPause);
}

/// Connects whose ports have come, or that have waited long enough.
void Connections::answer_callers(Millis now) {
  for (size_t i = 0; i < callers_.size();) {
    Caller& caller = callers_[i];
    const bool has_port = find_port(caller.port) != nullptr;
    if (!has_port && now < caller.limit) {
      ++i;
      continue;
    }
    if (has_port) {
      Arrival connect{PacketType::send, 0, caller.connect};
      arrived(caller.from, connect, now);
    } else {
      turn_away(*caller.from, caller.endpoint);
    }
    callers_.erase(callers_.begin() + ptrdiff_t(i));
  }
}

void Connections::end_all(uint32_t code) {
  for (const EndpointPtr& endpoint : select([](const Endpoint&) { return true; })) {
    if (endpoint->listener != 0) {
      discard(*endpoint, kTellPeer);
    } else {
      make_room_for_end(*endpoint);
      leave(*endpoint);
      delete_name(*endpoint);
      fail(*endpoint, code);
    }
  }
  for (const Nodes::PeerPtr& peer : nodes_.all()) peer->outgoing.forget_dropped();
  for (; !callers_.empty(); callers_.pop_back()) turn_away(*callers_.back().from, callers_.back().endpoint);
  ports_.clear();
  most_callers_ = 0;
}

/// The endpoint has had its only try. When the Connect is on its way, its answer will be a surprise.
void Connections::give_up_connect(Endpoint& endpoint, uint32_t code) {
  if (endpoint.state != Endpoint::kConnecting || !endpoint.opening) return;
  Outgoing::drop(*endpoint.opening);
  endpoint.opening = nullptr;
  endpoint.limit = kNever;
  endpoint.use(nullptr);
  finish(Event::kConnect, endpoint.id, endpoint.request, code);
}

/// A message that can't wait any longer. On a connection it takes with it all that follows: that would arrive
/// behind a gap.
void Connections::give_up_send(Parcel& parcel) {
  const Record record = parcel.record;
  const EndpointPtr endpoint = find(record.endpoint);
  if (!endpoint) {
    parcel.record = {};
    return Outgoing::drop(parcel);
  }
  make_room_for_end(*endpoint);
  if (record.kind != Record::kSendTo) disconnect(*endpoint);
  end_send(*endpoint, parcel, zelkretTimeout);
  if (record.kind == Record::kSendTo) return release_waiting(*endpoint);
  end_sends(*endpoint, zelkretConnectionLost);
  fail(*endpoint, zelkretConnectionLost);
}

/// A message has arrived, or never will as far as its sender is concerned.
void Connections::end_send(Endpoint& endpoint, Parcel& parcel, uint32_t code) {
  endpoint.sending.remove(parcel);
  tell_end(endpoint, parcel, code);
}

/// The same for all on its connection.
void Connections::end_sends(Endpoint& endpoint, uint32_t code) {
  endpoint.sending.remove_if([&](Parcel& parcel) {
    if (parcel.record.kind != Record::kSend) return false;
    tell_end(endpoint, parcel, code);
    return true;
  });
}

void Connections::tell_end(Endpoint& endpoint, Parcel& parcel, uint32_t code) {
  const Record record = std::exchange(parcel.record, {});
  if (code != zelkretSuccess) Outgoing::drop(parcel);
  if (record.waiting != 0)
    std::erase_if(endpoint.waiting, [&](const auto& waiting) { return waiting.get() == &parcel; });
  finish(Event::kSend, endpoint.id, record.waiting, code);
}

void Connections::release_waiting(Endpoint& endpoint) {
  if (!endpoint.has_room()) return;
  for (const auto& parcel : std::exchange(endpoint.waiting, {}))
    finish(Event::kSend, endpoint.id, std::exchange(parcel->record.waiting, 0), zelkretSuccess);
}

/// Ends a connection from this side. What was sent before still arrives, however long that takes.
void Connections::leave(Endpoint& endpoint) {
  if (endpoint.state == Endpoint::kConnected) disconnect(endpoint);
  for (const auto& parcel : std::exchange(endpoint.waiting, {}))
    finish(Event::kSend, endpoint.id, std::exchange(parcel->record.waiting, 0), zelkretSuccess);
  if (endpoint.state == Endpoint::kConnected) end_sends(endpoint, zelkretSuccess);
}

/// The connection is over. The endpoint stays until its owner closes it.
void Connections::fail(Endpoint& endpoint, uint32_t code) {
  if (endpoint.listener != 0) return discard(endpoint, kPeerKnows);
  if (endpoint.state == Endpoint::kEnded) return;
  make_room_for_end(endpoint);
  give_up_connect(endpoint, code);
  end_sends(endpoint, code);
  tell(endpoint, {Event::kDisconnect, endpoint.id, code});
  endpoint.state = Endpoint::kEnded;
  endpoint.cause = code;
  endpoint.use(nullptr);
}

/// Of an accepted endpoint that nobody knows yet.
void Connections::discard(Endpoint& endpoint, Farewell farewell) {
  ZELK_TRACE(home_.work, kFieldHaUpper, 4, "Discarding internal endp %s", endpoint.text().c_str());
  make_room(events, 1);
  const bool is_known_to_peer = endpoint.opening->begun != 0;
  if (farewell == kTellPeer && is_known_to_peer) disconnect(endpoint);
  Outgoing::drop(*endpoint.opening);
  remove(endpoint);
}

/// Nobody can be told any more of connections that a listener was taking.
void Connections::stop_taking(const Endpoint& listener) {
  if (!listener.has_published) return;
  for (const EndpointPtr& endpoint :
       select([&](const Endpoint& each) { return each.listener == listener.id; }))
    discard(*endpoint, kTellPeer);
}

/// What comes for owners who don't accept their connections must not fill the memory. The one with the most
/// has to go.
void Connections::limit_held() {
  if (held_ <= home_.most_held) return;
  const EndpointPtr greediest = std::ranges::max_element(endpoints_, {}, [](const auto& entry) {
                                  return entry.second->held_size;
                                })->second;
  const bool is_connected = greediest->state == Endpoint::kConnected;
  make_room_for_end(*greediest);
  if (is_connected) disconnect(*greediest);
  std::erase_if(greediest->held, [](const Event& event) { return event.type == Event::kReceive; });
  held_ -= std::exchange(greediest->held_size, 0);
  if (is_connected) fail(*greediest, zelkretConnectionLost);
}

void Connections::remove(Endpoint& endpoint) {
  held_ -= endpoint.held_size;
  if (!endpoint.share.empty()) shares_.give_back(endpoint.share);
  events.push_back({Event::kClosed, endpoint.id});
  const auto port = ports_.find(endpoint.port);
  if (port != ports_.end() && port->second == endpoint.id) ports_.erase(port);
  endpoints_.erase(endpoint.id);
}

}  // namespace qvx::zelk::ha

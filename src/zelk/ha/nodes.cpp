/*
 * Keeps the peers and the local interfaces of one node. Datagrams enter through received, which
 * finds or makes the peer, gives acknowledgements to its outgoing side and numbered packets to its
 * incoming side, and hands on what is complete. What depends on the clock happens in work, and due
 * tells when that is next needed. A peer stands in peers_, by_id_, by_name_ and the schedule at
 * once, which make and remove keep in step. Ended peers wait in ended_ until user_ has been told,
 * and requests for the daemon collect in errands.
 */
#include "zelk/ha/nodes.h"

#include <algorithm>
#include <cstdio>

#include "net/address.h"
#include "platform/last_lines.h"
#include "platform/text.h"
#include "zelk/core/failure.h"
#include "zelk/core/trace.h"
#include "zelk/ha/room.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {
namespace {

// Addresses are compared by host alone, because add_local replaces the stored address with the one
// its socket got. A whole comparison could miss the interface when it is to be removed.
bool is_same_interface(const Interface& a, const Interface& b) {
  return is_same_host(a.address, b.address) && is_same_host(a.subnet, b.subnet) &&
         is_same_host(a.mask, b.mask) && a.name == b.name && a.mac == b.mac;
}

constexpr uint32_t kMostTroubles = 200;  ///< traced in a minute

/// Two hosts with one name would take each other's connections, so one of them has to go.
[[noreturn]] void end_process(const Home& home, const PacketHeader& header, const std::string& from) {
  ZELK_TRACE(home.work, kFieldHaLower, 0,
             "SUICIDE because of node name conflict for Establish in BOOTSTRAP mode from hdr %s, myNode %s, "
             "peer '%s'",
             header_text(header).c_str(), home.outside.text().c_str(), from.c_str());
  // Writes out all buffered output first, or the reason for the end could be lost with the
  // process.
  std::fflush(nullptr);
  abort_process();
}

}  // namespace

/// Anybody can send what has to be traced, but must not fill the logs with it.
const Work& Nodes::work_for_strangers(Millis now) {
  // A new minute begins with the first call at least 60000 ms after the last one began. This only
  // chooses where to trace; trouble_with_stranger does the counting.
  if (now - troubles_began_ >= 60'000) {
    troubles_began_ = now;
    troubles_ = 0;
  }
  return troubles_ < kMostTroubles ? home_.work : silent_;
}

void Nodes::trouble_with_stranger(Millis now) {
  // Chosen before the count goes up: at 199 troubles this is still the real log, so the 200th can
  // announce the silence that begins with it.
  const Work& work = work_for_strangers(now);
  if (++troubles_ == kMostTroubles)
    ZELK_TRACE(work, kFieldHaLower, 0, "%u packets of strangers in a minute, tracing no more of them",
               troubles_);
}

void Nodes::received(std::string_view datagram, LocalId socket, const Address& from, Millis now) try {
  const auto local = std::find_if(home_.locals.begin(), home_.locals.end(),
                                  [&](const auto& known) { return known->id == socket; });
  // The socket's interface may have been dropped while the datagram was on its way.
  if (local == home_.locals.end()) return;
  const Work& work = work_for_strangers(now);
  Packet packet = read_packet(work, datagram, from);
  const PacketHeader& header = packet.header;
  // The upper half of each identifier that make creates is our instance, so a packet that carries
  // it there is our own, come back by multicast.
  if (header.from >> 32 == home_.instance) {
    ZELK_TRACE(home_.work, kFieldHaLower, 5,
               "dropping possible mcast message from self name '%s', hdr %s, localNode %s",
               home_.name.c_str(), header_text(header).c_str(), home_.outside.text().c_str());
    return;
  }

  // An Establish may come from somebody unknown and is looked up by names. Everything else must
  // carry both identifiers of a known peer.
  PeerPtr peer = header.type == PacketType::establish ? greeted(packet, from, now) : find(header);
  if (!peer) {
    if (header.type == PacketType::establish) return;
    if (!home_.is_bootstrap)
      refuse(work, zelkretFail, "message from unrecognized node '%s', hdr %s", net::to_text(from).c_str(),
             header_text(header).c_str());
    ZELK_TRACE(home_.work, kFieldHaLower, 5, "bootstrap mode dropping from node '%s', hdr %s",
               net::to_text(from).c_str(), header_text(header).c_str());
    return;
  }

  // A greeting may come before its sender knows our identifier, or name that of an earlier life.
  // Then its acknowledgement says nothing about what this peer was sent, and must not count.
  if (header.to == peer->own_id) {
    peer->hear(header, **local, from, now);
    const auto tell = [&](Parcel& parcel) { user_.delivered(parcel); };
    if (peer->outgoing.acknowledge(header.last_sequence, tell))
      message_acknowledged = peer->message_acknowledged = now;
  }
  if (header.type == PacketType::establish) packet.body = {};  // has been read, and need not wait its turn
  switch (header.type) {
    case PacketType::send:
    case PacketType::establish:
    case PacketType::interface_request:
    case PacketType::interface_update:
      // Only numbered packets enter the incoming queue; sequence 0 has no place in its order.
      if (header.sequence != 0) peer->take(packet, now);
      break;
    case PacketType::ack:
      break;
    default:
      refuse(home_.work, zelkretFail, "unrecognized message type %s from node '%s', len %u",
             packet_type_text(uint32_t(header.type)).c_str(), peer->host.c_str(), header.length);
  }
  deliver(peer, now);
  if (peer->incoming.unfinished() > 0) limit_unfinished(now);
} catch (const Failure& failure) {
  ZELK_TRACE_CODE(work_for_strangers(now), kFieldHaLower, 2, failure.code,
                  "error while processing req %s, hctx %s", net::to_text(from).c_str(),
                  home_.outside.text().c_str());
  trouble_with_stranger(now);
} catch (const std::bad_alloc&) {  // it comes again
  ZELK_TRACE_CODE(home_.work, kFieldHaLower, 2, zelkretOutOfMemory, "dropping a packet");
}

/// What can't be delivered yet takes memory for as long as its sender likes. The one with the most has to go.
void Nodes::limit_unfinished(Millis now) {
  size_t total = 0;
  PeerPtr greediest;
  // With a limit of 100 and peers holding 60, 30 and 20, the total of 110 costs the first its
  // place and leaves 50. A total above the limit means that there is at least one peer, so
  // greediest isn't null then.
  for (const PeerPtr& peer : peers_) {
    total += peer->incoming.unfinished();
    if (!greediest || peer->incoming.unfinished() > greediest->incoming.unfinished()) greediest = peer;
  }
  if (total <= home_.most_unfinished) return;
  ZELK_TRACE(home_.work, kFieldHaLower, 0, "unfinished messages of %llu bytes, giving up node %s",
             static_cast<unsigned long long>(total), greediest->text().c_str());
  end(greediest, now);
}

void Nodes::deliver(const PeerPtr& peer, Millis now) {
  // An arrival is popped only after it has been handled. If that throws, it stays first in the
  // queue, and the next call begins with it again.
  for (; Arrival* const arrival = peer->incoming.next(); peer->incoming.pop()) {
    if (arrival->type == PacketType::send) user_.arrived(peer, *arrival, now);
    if (arrival->type == PacketType::interface_request) peer->tell_interfaces();
    if (arrival->type == PacketType::interface_update && home_.is_bootstrap)
      peer->take_interfaces(arrival->body);
  }
}

/// Who sent an Establish; null when it is not for us.
Nodes::PeerPtr Nodes::greeted(const Packet& packet, const Address& from, Millis now) {
  const PacketHeader& header = packet.header;
  const Work& work = work_for_strangers(now);
  // The texts of the greeting are views, so they are copied where they have to outlive the packet.
  const Greeting greeting = read_greeting(work, packet.body);
  const int level = home_.is_bootstrap ? 5 : 2;
  const auto text = [](std::string_view view) { return std::string(view); };
  if (!iequals(greeting.cluster, home_.cluster)) {
    ZELK_TRACE(work, kFieldHaLower, level,
               "dropping establish from another cluster, peer '%s', host '%s', haName '%s', msg GUID '%s', "
               "hctx GUID '%s', hctx %s, hdr %s",
               net::to_text(from).c_str(), text(greeting.to_host).c_str(), text(greeting.to_name).c_str(),
               text(greeting.cluster).c_str(), home_.cluster.c_str(), home_.outside.text().c_str(),
               header_text(header).c_str());
    if (!home_.is_bootstrap) trouble_with_stranger(now);  // there, all hear what is for one
    return nullptr;
  }
  if (!home_.is_self(greeting.to_host, greeting.to_name)) {
    ZELK_TRACE(
        work, kFieldHaLower, level,
        "dropping establish for another node '%s', haName '%s', cluster GUID %s, hctx %s, hdr %s, peer '%s'",
        text(greeting.to_host).c_str(), text(greeting.to_name).c_str(), text(greeting.cluster).c_str(),
        home_.outside.text().c_str(), header_text(header).c_str(), net::to_text(from).c_str());
    if (!home_.is_bootstrap) trouble_with_stranger(now);  // there, all hear what is for one
    return nullptr;
  }
  // Our own greetings can't get here, as received has dropped them by their instance. The same
  // host name must therefore belong to somebody else.
  if (home_.is_bootstrap && iequals(greeting.from_host, home_.host))
    end_process(home_, header, net::to_text(from));

  PeerPtr peer = find(greeting.from_host, greeting.from_name);
  if (!peer) {
    // Must come before reach, which adds the peer whatever the number of those already there.
    if (!make_room_for_stranger(from, now)) return nullptr;
    peer = reach(text(greeting.from_host), text(greeting.from_name), now);
    // Set after reach, which clears the mark. The address lets make_room_for_one count this peer
    // against its sender.
    peer->is_stranger = true;
    peer->address = from;
    trouble_with_stranger(now);
  }
  if (peer->peer_id == header.from) return peer;
  // No connection has come about yet, so a new identifier simply replaces the old one and nobody
  // has to be told of an end.
  if (!peer->is_established) {
    peer->take_identifier(header.from);
    return peer;
  }

  // Either the peer has begun anew, or this packet is old. Whoever lives answers with our identifier.
  if (header.to != peer->own_id) {
    peer->remind(now);
    drop_lost_interfaces();
    return nullptr;
  }
  ZELK_TRACE(home_.work, kFieldHaLower, 0, "src LUID %s, host '%s', haName '%s', does not match node %s",
             id_text(header.from).c_str(), peer->host.c_str(), peer->name.c_str(), peer->text().c_str());
  // The sender knows our identifier but has a new one itself, so it has restarted. Room in ended_
  // comes first, so that the old peer isn't removed without a place to report its end from.
  make_room(ended_, 1);
  // Made while the old peer is still in by_id_, so the two can't get the same identifier. The
  // packet still names the old one, and received therefore ignores its acknowledgement for the new
  // peer.
  const PeerPtr anew = make(peer->host, peer->name, now);
  anew->take_identifier(header.from);
  anew->outgoing.take_over(peer->outgoing);
  remove(peer);
  ended_.push_back({peer, true});
  tell_ended(now);
  return anew;
}

/// Anybody can greet under any number of names, and answer or not.
bool Nodes::make_room_for_stranger(const Address& from, Millis now) {
  constexpr size_t kMostNew = 512, kMostPeers = 4096;
  const auto is_new = [](const Peer& peer) { return peer.is_stranger && !peer.is_established; };
  const auto is_any = [](const Peer&) { return true; };
  // A stranger has to pass both limits: 512 for those who never completed the greeting, and 4096
  // for peers of every kind.
  return make_room_for_one(from, kMostNew, is_new, now) && make_room_for_one(from, kMostPeers, is_any, now);
}

/// No address gets more than it leaves to all others. Who has been silent longest makes room unless somebody
/// uses him; whoever has many replaces his own. But not where the daemon has been asked about each of them.
template <class Condition>
bool Nodes::make_room_for_one(const Address& from, size_t most, const Condition& counts, Millis now) {
  size_t all = 0, own = 0;
  const PeerPtr *quietest = nullptr, *quietest_own = nullptr;
  const auto keep_quieter = [](const PeerPtr*& quietest, const PeerPtr& peer) {
    if (!quietest || peer->heard() < (*quietest)->heard()) quietest = &peer;
  };
  for (const PeerPtr& peer : peers_) {
    if (!counts(*peer)) continue;
    const bool is_own = is_same_host(peer->address, from);
    ++all;
    own += is_own;
    // Somebody here asked for this peer and still waits for its answer, so it counts but can't be
    // made to leave.
    const bool is_awaited = !peer->is_stranger && !peer->is_established;
    if (peer->users > 0 || is_awaited) continue;
    keep_quieter(quietest, peer);
    if (is_own) keep_quieter(quietest_own, peer);
  }
  // With most at 512, an address alone is stopped at 256 peers, since 256 + 256 reaches the limit.
  // Where others hold 412, it is stopped at 50, as 462 + 50 does.
  if (all + own < most) return true;
  // At a limit of 512, an address with fewer than 32 peers may displace the quietest of all; from
  // 32 on it gives up one of its own, or gets nothing if all of those are in use.
  const PeerPtr* const leaving = own < most / 16 ? quietest : quietest_own;
  if (!leaving || !home_.is_bootstrap) return false;
  end(*leaving, now);
  return true;
}

Nodes::PeerPtr Nodes::find(const PacketHeader& header) const {
  const auto found = by_id_.find(header.to);
  // Both identifiers must fit, which keeps out packets from an earlier life of the peer. A sender
  // of 0 never matches, whatever peer_id holds.
  return found != by_id_.end() && header.from != 0 && found->second->peer_id == header.from ? found->second
                                                                                            : nullptr;
}

Nodes::PeerPtr Nodes::find(std::string_view host, std::string_view name) const {
  const auto found = by_name_.find(Peer::key_of(host, name));
  return found == by_name_.end() ? nullptr : found->second;
}

Nodes::PeerPtr Nodes::reach(const std::string& host, const std::string& name, Millis now) {
  PeerPtr peer = find(host, name);
  if (!peer) peer = make(host, name, now);
  // Whoever is asked for by name is no stranger any more, which keeps him from being displaced
  // while his answer is awaited.
  peer->is_stranger = false;
  // Asks the daemon again about a known peer if could_not_monitor has cleared the mark.
  if (!peer->is_monitored) monitor(*peer);
  return peer;
}

Nodes::PeerPtr Nodes::make(const std::string& host, const std::string& name, Millis now) {
  uint64_t id;
  do {
    // Instance 0x12 and random 0xab give 0x12000000ab. The lower half is never 0, and an
    // identifier in use is drawn again.
    id = uint64_t(home_.instance) << 32 | home_.random();
  } while (uint32_t(id) == 0 || by_id_.count(id));
  const PeerPtr peer = std::make_shared<Peer>(home_, host, name, id, now);
  monitor(*peer);
  // What needs memory comes before the peer enters the lists. If a step fails, an empty place in
  // by_name_ reads as not found, and a schedule entry without a peer is cleared away by work.
  make_room(peers_, 1);
  PeerPtr& place = by_name_[peer->key];
  home_.schedule.emplace(peer->due(), id);
  by_id_.emplace(id, peer);
  peers_.push_back(peer);
  place = peer;
  ZELK_TRACE(work_for_strangers(now), kFieldHa, 0, "adding new node %s", peer->text().c_str());
  return peer;
}

/// Has the daemon tell where the peer is.
void Nodes::monitor(Peer& peer) {
  if (home_.is_bootstrap) return;
  errands.push_back({Errand::kMonitor, peer.host, peer.name});
  peer.is_monitored = true;
}

void Nodes::remove(const PeerPtr& peer) {
  ZELK_TRACE(home_.work, kFieldHa, 5, "performing final delete of node %s", peer->text().c_str());
  // The entry is found by its time, so due() must still give the time under which the peer was
  // scheduled.
  home_.schedule.erase({peer->due(), peer->own_id});
  by_id_.erase(peer->own_id);
  const auto named = by_name_.find(peer->key);
  if (named != by_name_.end() && named->second == peer)
    by_name_.erase(named);  // its next life may have begun
  std::erase(peers_, peer);
}

/// The daemon tells nothing of this peer. Strangers whom it doesn't know make room for others.
void Nodes::could_not_monitor(std::string_view host, std::string_view name) {
  const PeerPtr peer = find(host, name);
  if (!peer) return;
  peer->is_monitored = false;
  // Goes without a word to user_, unlike in end. An established stranger stays, as it can be
  // reached without the daemon's help.
  if (peer->is_stranger && !peer->is_established) remove(peer);
}

void Nodes::end(const PeerPtr& peer, Millis now) {
  // Done before anything changes: once the peer is out of the lists, ended_ is the only place here
  // that still knows of it.
  make_room(ended_, 1);
  ended_.push_back({peer, false});
  remove(ended_.back().peer);  // the argument may lie in the list
  tell_ended(now);
}

void Nodes::tell_ended(Millis now) {
  // An entry leaves only after user_ has been told. If telling throws, it remains, due returns 0,
  // and work tries again.
  for (; !ended_.empty(); ended_.pop_back())
    user_.ended(ended_.back().peer, ended_.back().has_restarted, now);
}

void Nodes::add_local(const Interface& what) {
  const auto is_it = [&](const auto& local) {
    // A lost interface doesn't count, so the same one can be added again before the old entry has
    // been dropped.
    return !local->is_lost && is_same_interface(local->what, what);
  };
  if (std::any_of(home_.locals.begin(), home_.locals.end(), is_it)) return;
  if (home_.locals.size() >= kMostInterfaces) {
    ZELK_TRACE(home_.work, kFieldHa, 2, "too many interface %u for host '%s', haName '%s'",
               unsigned(home_.locals.size()), home_.host.c_str(), home_.name.c_str());
    return;
  }
  // The sockets are opened under this number, and received finds the interface by it. Numbers
  // aren't used again after a failure.
  const LocalId id = ++last_local_;
  const auto local = std::make_shared<LocalInterface>(LocalInterface{id, what, {}});
  Errand publish{Errand::kPublish, {}, {}, {what}};
  // Both lists get their room before the sockets are opened, so that an open socket doesn't end up
  // without its entry.
  make_room(home_.locals, 1);
  make_room(errands, 1);
  auto sockets = home_.outside.open(id, what);
  if (!sockets) {
    lacks_interfaces = true;
    ZELK_TRACE(home_.work, kFieldHa, 2, "failed to create local interface 'udp://%s', %s, hctx %s",
               net::to_text(what.address).c_str(), local->description(home_.host, home_.name).c_str(),
               home_.outside.text().c_str());
    return;
  }
  local->everyone = std::move(sockets->everyone);
  // The address that the socket really got goes into our record and into what is published, or
  // others would learn the one asked for.
  local->what.address = publish.interfaces[0].address = sockets->address;
  home_.locals.push_back(local);
  ZELK_TRACE(home_.work, kFieldHa, 0, "adding interface information for inf %s",
             local->description(home_.host, home_.name).c_str());
  ZELK_TRACE(home_.work, kFieldHa, 0, "created local interface for node '%s', haName '%s', inf 'udp://%s'",
             home_.host.c_str(), home_.name.c_str(), net::to_text(local->what.address).c_str());
  for (const Address& place : local->everyone)
    ZELK_TRACE(home_.work, kFieldHa, 0,
               "created local bootstrap %s interface for node '%s', haName '%s', inf '%s://%s'",
               is_group(place) ? "multicast" : "broadcast", home_.host.c_str(), home_.name.c_str(),
               is_group(place) ? "mcast" : "udp", net::to_text(place).c_str());
  if (!home_.is_bootstrap) publish_interface(*local, std::move(publish));
  for (const PeerPtr& peer : peers_) peer->local_interfaces_changed();
}

/// Or takes that back.
void Nodes::publish_interface(const LocalInterface& local, Errand errand) {
  errands.push_back(std::move(errand));
  ZELK_TRACE(home_.work, kFieldHa, 4, "initiated interface publish for inf %s, hctx %s",
             local.description(home_.host, home_.name).c_str(), home_.outside.text().c_str());
}

void Nodes::remove_local(const Interface& what) {
  for (const auto& local : home_.locals) {
    // Only marks it; the dropping is done in one place, for interfaces lost in other ways too.
    if (is_same_interface(local->what, what)) local->is_lost = true;
  }
  drop_lost_interfaces();
}

void Nodes::drop_lost_interfaces() {
  for (;;) {
    // Searches from the start each time, because erasing makes the iterator invalid.
    const auto lost = std::ranges::find_if(home_.locals, [](const auto& local) { return local->is_lost; });
    if (lost == home_.locals.end()) return;
    lacks_interfaces = true;
    ZELK_TRACE(home_.work, kFieldHa, 0, "performing cleanup of disabled interface %s",
               (*lost)->description(home_.host, home_.name).c_str());
    // Comes before closing and erasing: if there is no memory for the errand, the interface is
    // still marked as lost and the next call takes it up again.
    if (!home_.is_bootstrap) publish_interface(**lost, {Errand::kUnpublish, {}, {}, {(*lost)->what}});
    home_.outside.close((*lost)->id);
    home_.locals.erase(lost);
    for (const PeerPtr& peer : peers_) peer->local_interfaces_changed();
  }
}

void Nodes::work(Millis now) {
  tell_ended(now);
  // At most one turn for each entry there was at the start. A peer that is due again at once can't
  // hold up the rest of the work.
  for (size_t turns = home_.schedule.size(); turns > 0 && next_due() <= now; --turns) {
    const auto found = by_id_.find(home_.schedule.begin()->second);
    if (found == by_id_.end()) {  // there was no memory for the rest of it
      home_.schedule.erase(home_.schedule.begin());
      continue;
    }
    // A copy of the pointer, which keeps the peer alive when end takes it out of the lists.
    const PeerPtr peer = found->second;
    deliver(peer, now);  // what found no memory before
    if (peer->is_dead(now)) {
      end(peer, now);
    } else {
      peer->work(now);
    }
  }
  drop_lost_interfaces();
  report_traffic(now);
}

Millis Nodes::due() const {
  // An end that user_ hasn't learned of is due at once. Otherwise it is the earlier of the next
  // peer's time and the next report.
  return ended_.empty() ? std::min(next_due(), reported_ + home_.timers.balance) : 0;
}

void Nodes::report_traffic(Millis now) {
  if (now - reported_ < home_.timers.balance) return;
  // Set before the report is built, so a failure on the way costs this report and isn't repeated
  // on each call.
  reported_ = now;
  for (const PeerPtr& peer : peers_) peer->report_traffic();
  if (home_.locals.empty()) return;
  Errand report{Errand::kReport};
  ZELK_TRACE(home_.work, kFieldHa, 4, "Interface Metrics:  node %s", home_.outside.text().c_str());
  for (const auto& local : home_.locals) {
    ZELK_TRACE(home_.work, kFieldHa, 4, "inf[%2u]  %s", unsigned(report.interfaces.size()),
               local->text().c_str());
    report.interfaces.push_back(local->what);
    // Takes the counts and resets them, so each report covers only the time since the one before.
    // Entries of traffic and interfaces belong together by index.
    report.traffic.push_back(std::exchange(local->traffic, {}));
  }
  errands.push_back(std::move(report));
}

}  // namespace qvx::zelk::ha

/*
 * Keeps up the exchange of numbered packets with one peer: greeting, sending, repeating,
 * acknowledging, and noticing when it falls silent. Events such as `hear`, `take`, `put` and
 * interface changes mostly set flags and move the peer forward in the schedule of `home_`; `work`
 * then acts on them and finds the next time to be called. What it sends goes out through
 * `transmit`, whose header carries the acknowledgement and the clock values that `hear` evaluates
 * on the other side. In bootstrap mode the peers also exchange lists of their interfaces, and
 * start again with group addresses when one goes silent or its interfaces change.
 */
#include "zelk/ha/peer.h"

#include <algorithm>

#include "net/address.h"
#include "platform/text.h"
#include "zelk/core/trace.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {
namespace {

constexpr Millis kLeastPatience = 30;  ///< a peer may be busy for so long
constexpr Millis kLeastGap = 3;        ///< one that isn't busy waits for a packet
constexpr Millis kReminded = 30000;    ///< a silent one that nothing here needs, in bootstrap mode
constexpr Sequence kMostAhead = 64;    ///< older peers drop packets that come earlier than that

// Shared, because the peer keeps weak references to some parcels: once such a reference has
// expired, the parcel is done with and another may be made.
std::shared_ptr<Parcel> make_parcel(PacketType type, std::string body = {}) {
  return std::make_shared<Parcel>(type, std::move(body));
}

PacketHeader header_of(PacketType type, uint32_t flags = 0) {
  PacketHeader header{};
  header.type = type;
  header.flags = flags;
  return header;
}

}  // namespace

// The parameters hide the members of the same names and are moved from, so the key is made from
// the members, which must be declared before it. The clocks start at `now`, or a new peer would
// count as silent from the beginning.
Peer::Peer(Home& home, std::string host, std::string name, uint64_t own_id, Millis now)
    : host(std::move(host)),
      name(std::move(name)),
      key(key_of(this->host, this->name)),
      own_id(own_id),
      outgoing(home.first_number),
      incoming(home.first_number),
      home_(home),
      created_(now),
      acknowledged_(home.first_number),
      confirmed_(home.first_number),
      heard_(now),
      known_path_heard_(now),
      silence_reported_(now) {
  use_meeting_places();
}

/// Takes something that came. When there is no memory for it the peer sends it again, but not for ever.
template <class Step>
void Peer::advance(Millis now, const Step& step) {
  // Only progress in the unbroken sequence owes an acknowledgement and ends a shortage of memory.
  // The minimum keeps the time of the first failure: after failures at 1000 and 1500 it is still
  // 1000, which `is_dead` measures from.
  const Sequence before = incoming.contiguous();
  try {
    step();
  } catch (const std::bad_alloc&) {
    lacks_memory_since_ = std::min(lacks_memory_since_, now);
    throw;
  }
  if (incoming.contiguous() == before) return;
  owes_ack_ = true;
  lacks_memory_since_ = kNever;
}

void Peer::hear(const PacketHeader& header, LocalInterface& local, const Address& from, Millis now) {
  set_due(now);
  heard_ = silence_reported_ = now;
  address = from;
  // Packets can overtake each other, so an older header must not move these numbers back.
  if (precedes(acknowledged_, header.last_sequence)) acknowledged_ = header.last_sequence;
  if (precedes(confirmed_, header.last_ack)) confirmed_ = header.last_ack;
  // If this runs out of memory, nothing below happens: the peer is not established by this packet
  // and no path is credited with it.
  advance(now, [&] { incoming.skip(header.min_ack); });
  if (!is_established) {
    is_established = true;
    ZELK_TRACE(home_.work, kFieldHaLower, 0, "ESTABLISH finished for node %s", text().c_str());
  }

  // Null when the sender's address is unknown and this interface has no bootstrap path. The peer
  // then counts as alive by `heard_`, but `known_path_heard_` stays behind, so `greet` still sends
  // reminders.
  Path* const path = paths_.by_sender(local, from);
  if (path) {
    known_path_heard_ = now;
    is_silent_ = false;
    path->heard = now;
    path->is_doubtful = false;
    path->peer_tick = header.send_time;
    path->peer_tick_came = now;
    for (Traffic* const traffic : {&path->traffic, &local.traffic}) ++traffic->received;
    if (header.echo_time != 0) {
      // Both clocks are cut to 32 bits and the difference is read as signed, so a wrap does no
      // harm: now 5 and an echo of 0xFFFFFFFB give 10. A negative result counts as 0.
      const int32_t took = std::max(0, int32_t(uint32_t(now) - header.echo_time));
      // From an average of 16, a measurement of 20 gives 20 at once, while one of 0 gives 14.
      round_trip_ = std::max(double(took), (7 * round_trip_ + took) / 8);  // quick to rise, slow to fall
      for (Traffic* const traffic : {&path->traffic, &local.traffic}) traffic->measure(uint32_t(took));
    }
  }

  if (header.flags & PacketHeader::kWantsAck) wants_ack_ = true;
  if (header.flags & PacketHeader::kInterfacesChanged) {
    // The peer sets this flag on packet after packet until it has told its interfaces. Without a
    // list there is nothing to forget, and a new start would only repeat itself.
    if (has_interfaces_) {
      starts_over_ = true;
    } else {
      ZELK_TRACE(home_.work, kFieldHaLower, 4, "ignoring PURGE for node %s", text().c_str());
    }
  }
}

void Peer::take(const Packet& packet, Millis now) {
  set_due(now);
  bool is_new = false;
  advance(now, [&] { is_new = incoming.take(packet, now); });
  if (!is_new)
    ZELK_TRACE(home_.work, kFieldHaLower, 4, "dropping potential duplicate msg %s, node %s",
               header_text(packet.header).c_str(), text().c_str());
  // The peer repeats what it believes lost, perhaps because our acknowledgement did not arrive.
  // `answer` therefore sends the next one over all usable paths.
  if (!is_new) has_repeated_ = true;
  if (incoming.has_gap()) owes_ack_ = true;  // so that the peer knows what to repeat
}

void Peer::take_identifier(uint64_t id) {
  // A known peer with a new id numbers its packets from the start again. This comes first: if it
  // throws, the old id still stands and the call can be repeated.
  if (peer_id != 0) incoming = Incoming(home_.first_number);  // the only step that needs memory
  peer_id = id;
  greets_again_ = true;  // so that it learns at once that it is known
  set_due(0);
  ZELK_TRACE(home_.work, kFieldHaLower, 4,
             "assigned new destintation node id for host '%s', haName '%s',node %s", host.c_str(),
             name.c_str(), text().c_str());
}

/// Tells of interfaces that have become reachable.
void Peer::trace_ways() {
  for (Path& path : paths_.all()) {
    // The mark is set only on usable paths, so one that is attached later is still reported, once.
    if (path.is_usable() && !std::exchange(path.is_traced, true))
      ZELK_TRACE(home_.work, kFieldHa, 0, "Interface attached inf %s", path.description(host, name).c_str());
  }
}

void Peer::start_over() {
  use_meeting_places();
  has_interfaces_ = starts_over_ = false;
  // Zero lets `ask_for_interfaces` ask at once instead of waiting for its timer.
  asked_ = 0;
}

void Peer::use_meeting_places() {
  paths_.start_over(home_.locals);
  if (home_.is_bootstrap)
    ZELK_TRACE(home_.work, kFieldHaWorker, 4, "completed bootstrap assignment maxInf %u, node %s",
               unsigned(paths_.all().size()), text().c_str());
}

void Peer::tell_interfaces() {
  std::vector<InterfaceText> list;
  for (const auto& local : home_.locals) {
    const Interface& what = local->what;
    InterfaceText entry{net::to_text(what.address), net::to_text(what.subnet), net::to_text(what.mask)};
    if (entry.fits()) list.push_back(std::move(entry));
  }
  const auto waiting = interface_update_.lock();
  // A parcel that has not been begun can still take the newer list. Once begun, its content must
  // stay as it is, so a second parcel follows.
  if (waiting && waiting->begun == 0) {  // one answer is enough for many questions
    waiting->body = to_wire(list);
    interfaces_changed_ = false;
    return;
  }
  const auto parcel = make_parcel(PacketType::interface_update, to_wire(list));
  interface_update_ = parcel;
  put(parcel);
  // The list on its way is current, so headers need no longer announce a change.
  interfaces_changed_ = false;
  ZELK_TRACE(home_.work, kFieldHaLower, 4, "sending INTERFACE UPDATE message with %u inf, node %s",
             unsigned(list.size()), text().c_str());
}

void Peer::take_interfaces(std::string_view body) {
  std::vector<Interface> list;
  const std::vector<InterfaceText> texts = read_interfaces(body);
  ZELK_TRACE(home_.work, kFieldHaLower, 4, "attempting to add %u nics for node %s", unsigned(texts.size()),
             text().c_str());
  for (const InterfaceText& entry : texts) {
    const auto address = net::parse_address(entry.address), subnet = net::parse_address(entry.subnet),
               mask = net::parse_address(entry.mask);
    // One unreadable entry costs only itself; the others are still used.
    if (address && subnet && mask && net::width(*address) != 0) {
      list.push_back({*address, *subnet, *mask, {}, {}});
    } else {
      ZELK_TRACE(home_.work, kFieldHaLower, 2,
                 "failed to update interface information for ip '%s', subnet '%s', mask '%s'",
                 entry.address.c_str(), entry.subnet.c_str(), entry.mask.c_str());
    }
  }
  // If this throws, the old paths stay and `has_interfaces_` is not set.
  paths_.replace(list, home_.locals);
  has_interfaces_ = true;
  // A start that was still pending would throw the new list away again.
  starts_over_ = false;
  trace_ways();
}

void Peer::local_interfaces_changed() {
  set_due(0);
  paths_.attach(home_.locals);
  trace_ways();
  if (!home_.is_bootstrap) return;
  interfaces_changed_ = true;
  // With no usable address left, `work` goes back to group addresses. The paths attached above
  // count already.
  if (!paths_.has_address()) {
    if (has_interfaces_)
      ZELK_TRACE(home_.work, kFieldHaLower, 0, "forcing interface purge due to loss of all comms node %s",
                 text().c_str());
    starts_over_ = true;
  }
  has_interfaces_ = false;  // the peer may have one in a subnet that is new here
  ZELK_TRACE(home_.work, kFieldHaWorker, 4, "invalidating bootstrap info node %s, hctx %s", text().c_str(),
             home_.outside.text().c_str());
}

void Peer::add_interface(const Interface& what) {
  set_due(0);
  // `add` also succeeds for a known interface, so only the count shows whether there is a new one.
  // It is then at the end.
  const size_t known = paths_.all().size();
  if (!paths_.add(what, home_.locals))
    ZELK_TRACE(home_.work, kFieldHa, 2, "too many interface %u for host '%s', haName '%s'",
               unsigned(paths_.all().size()), host.c_str(), name.c_str());
  if (paths_.all().size() > known) {
    const Path& path = paths_.all().back();
    ZELK_TRACE(home_.work, kFieldHa, 4, "creating new remote interface inf %s, node %s",
               path.description(host, name).c_str(), text().c_str());
    ZELK_TRACE(home_.work, kFieldHa, 0, "adding interface information for inf %s",
               path.description(host, name).c_str());
  }
  trace_ways();
}

void Peer::remove_interface(const Interface& what) {
  // Traced before the removal, which ends the life of what `path` points to.
  if (const Path* const path = paths_.find(what))
    ZELK_TRACE(home_.work, kFieldHa, 0, "disabling interface %s", path->description(host, name).c_str());
  paths_.remove(what);
}

void Peer::put(std::shared_ptr<Parcel> parcel, EndpointId connection) {
  set_due(0);
  outgoing.put(std::move(parcel), connection);
}

/// Takes no memory. A record that has ended is no longer in the schedule, and has nothing to do.
void Peer::set_due(Millis time) {
  if (due_ == time) return;
  // `due_` is half of the key, so it must still hold the old time here; changed earlier, the entry
  // would not be found. The key of an entry in the set cannot be changed in place, hence taking it
  // out and putting it back.
  auto entry = home_.schedule.extract({due_, own_id});
  due_ = time;
  if (!entry) return;
  entry.value().first = time;
  home_.schedule.insert(std::move(entry));
}

void Peer::work(Millis now) {
  // Comes first so that greeting and sending already use the new paths. The due time is set last
  // because it depends on what the steps before have sent.
  if (starts_over_) start_over();
  greet(now);
  if (!is_away()) talk(now);
  report(now);
  set_due(std::max(next_due(now), now));  // behind those who wait already
}

void Peer::talk(Millis now) {
  // Until the peer has answered, `send_due` has the greeting to send, and the question for
  // interfaces waits.
  if (is_established) {
    ask_for_interfaces(now);
    outgoing.fill();
  }
  send_due(now);
  // Follows the packets because each header acknowledges too: if one has just left by a path
  // without doubts, there is often nothing more to answer.
  answer(now);
  probe(now);
}

/// It gets reminders only, since they go to everyone. What it misses follows when it answers.
bool Peer::is_away() const { return home_.is_bootstrap && is_established && is_silent_; }

/// Whether a connection or a message here would be lost with it.
bool Peer::is_needed() const { return users > 0 || outgoing.is_missed(); }

/// How long an established peer may be silent. One that isn't needed may have messages for us: they would be
/// lost with our record.
Millis Peer::life() const { return home_.is_bootstrap ? home_.timers.live : kNever; }

std::string Peer::greeting() const {
  return to_wire(Greeting{home_.name, name, home_.host, host, home_.cluster});
}

void Peer::greet(Millis now) {
  if (!is_established) {
    // The cluster's id may be unknown before there are interfaces.
    if (!greeting_.expired() || home_.locals.empty()) return;
    const auto parcel = make_parcel(PacketType::establish);
    greeting_ = parcel;
    outgoing.put_first(parcel);
    ZELK_TRACE(home_.work, kFieldHaLower, 4, "sending establish message for node '%s'", text().c_str());
    return;
  }
  const bool expects_something = home_.is_bootstrap || !outgoing.in_flight().empty();
  // Measured by known paths, not by `heard_`: a peer that is heard from an unknown address still
  // needs a new start. Outside bootstrap mode silence matters only while packets are under way.
  if (!expects_something || now - known_path_heard_ < home_.timers.idle) return;
  // Done once for each silence; `hear` clears the mark when a known path is heard again.
  if (!is_silent_) {
    if (home_.is_bootstrap) start_over();  // the peer may have other addresses now, or be another process
    is_silent_ = true;
    reminder_ = kNever;
  }
  if (now < next_reminder(now)) return;
  // `kNever` means that no time has been given out yet. The first visit after the retry timer
  // fetches one and may have to wait for it; the visit at that time clears it and sends the
  // reminder.
  if (reminder_ == kNever) reminder_ = home_.reminders.next(now);
  if (now < reminder_) return;
  reminder_ = kNever;
  remind(now);
}

Millis Peer::next_reminder(Millis now) const {
  // No more reminders after 30 seconds of silence; the peer then stays until `life` is over or it
  // speaks.
  if (home_.is_bootstrap && !is_needed() && now - heard_ >= kReminded) return kNever;
  return reminder_ == kNever ? reminded_ + home_.timers.retry : reminder_;
}

void Peer::remind(Millis now) {
  if (now - reminded_ < home_.timers.ack) return;
  reminded_ = now;
  const PacketHeader header = header_of(PacketType::establish, PacketHeader::kWantsAck);
  if (!home_.is_bootstrap) {
    send_everywhere(paths_, header, greeting(), now);
    return;
  }
  // A set of its own reaches every subnet with a group address and leaves the peer's paths, doubts
  // and turn alone. The reminder has no place in `outgoing`, so nothing repeats it but `greet`.
  Paths everyone;
  everyone.start_over(home_.locals);
  send_everywhere(everyone, header, greeting(), now);
}

void Peer::ask_for_interfaces(Millis now) {
  if (!home_.is_bootstrap || has_interfaces_ || !interface_request_.expired()) return;
  if (asked_ != 0 && now - asked_ < home_.timers.interface_request) return;
  const auto parcel = make_parcel(PacketType::interface_request);
  // Goes to `outgoing` directly, since `work` sets the due time anyway, and `fill` comes right
  // after.
  outgoing.put(parcel);
  interface_request_ = parcel;
  asked_ = now;
  ZELK_TRACE(home_.work, kFieldHaLower, 4, "sending INTERFACE REQUEST to node '%s'", text().c_str());
}

/// How long a packet may stay without an answer.
Millis Peer::patience(const Outgoing::InFlight& packet) const {
  if (greets_again_ && !is_established) return home_.timers.ack;
  const Millis most = home_.timers.retry;
  if (!is_established || packet.parcel->type == PacketType::establish) return most;
  // The peer has spoken since the oldest packet left, yet it is still unconfirmed, so it is
  // probably lost and gets less patience. The address is compared, so `packet` must be the element
  // itself, not a copy.
  const bool is_awaited = &packet == &outgoing.in_flight().front() && heard_ >= packet.sent;
  const double first = is_awaited ? kLeastGap + 2 * round_trip_ : kLeastPatience + 4 * round_trip_;
  // Doubles with each try. With a round trip of 10 ms an awaited packet waits 23, 46, then 92 ms,
  // another one 70, 140, 280, up to the retry timer. `tries` must be at least 1.
  return std::min(most, Millis(first * double(1u << std::min(packet.tries - 1, 16u))));
}

/// New packets take the ways in turn, many at a time, since these leave together. Those that would get too
/// far ahead of what is under way elsewhere wait for it.
void Peer::send_due(Millis now) {
  // Two paths give runs of 32 packets, four give 16. With none free of doubts the divisor is 1,
  // and a run is 64.
  const Sequence turn = kMostAhead / Sequence(std::max<size_t>(paths_.in_turn(), 1));
  uint32_t last_way = 0;
  for (Outgoing::InFlight& packet : outgoing.in_flight()) {
    if (packet.tries == 0) {
      // Within a run a packet follows the one before it. A number divisible by the run length
      // keeps path 0, which no path has, and so takes the next in turn below.
      if (packet.path == 0 && packet.number % turn != 0) packet.path = last_way;
      const Path* way = paths_.find(packet.path);
      if (!way || !way->is_usable() || way->is_doubtful) way = paths_.for_first_try();
      if (!way) return;
      // Kept even if the packet is held back, so that the next visit does not choose again and
      // move the turn on.
      packet.path = way->id;
      // Ends the loop, since the packets behind it would be further ahead still.
      if (is_too_early(packet)) return;
    }
    if ((packet.tries == 0 || now - packet.sent >= patience(packet)) && !send(packet, now)) return;
    last_way = packet.path;
  }
}

bool Peer::is_too_early(const Outgoing::InFlight& packet) const {
  for (const Outgoing::InFlight& before : outgoing.in_flight()) {
    // Relies on `in_flight` being in ascending order; the packet itself, with a difference of 0,
    // ends the search at the latest. Number 100 must wait for 30 on another path, since 70 is too
    // far, but not for 40.
    if (packet.number - before.number < kMostAhead) return false;
    if (before.path != packet.path) return true;
  }
  return false;
}

/// False when there is no way to the peer. The packet stays due then.
bool Peer::send(Outgoing::InFlight& packet, Millis now) {
  const Parcel& parcel = *packet.parcel;
  const std::string_view body = parcel.part(packet.part);
  PacketHeader header = header_of(parcel.type);
  header.sequence = packet.number;
  if (parcel.is_fragmented()) {
    header.flags = PacketHeader::kFragment;
    header.fragment_message = parcel.fragment_message;
    header.fragment_count = uint16_t(parcel.parts);
    header.fragment_length = uint16_t(body.size());
    // Counted from 1: the first of three parts has fragment 1 and count 3.
    header.fragment = uint16_t(packet.part + 1);
  }

  if (parcel.type == PacketType::establish) {  // written anew each time: the cluster's id may have changed
    // Goes out by all usable paths, as nobody knows yet which one works; one success is enough.
    if (!send_everywhere(paths_, header, greeting(), now)) return false;
    greets_again_ = false;
  } else {
    if (packet.tries > 0) {
      if (Path* const path = paths_.find(packet.path)) {
        ++path->retries;
        // Only a path that has been silent since the packet left is doubted. If something came by
        // it later, the packet alone was lost.
        if (path->heard < packet.sent) path->is_doubtful = true;
      }
    }
    Path* path;
    // A failed `transmit` marks the local interface as lost, so that path is not chosen again and
    // the loop ends with a success or with no path left.
    do {
      path = packet.tries == 0 ? paths_.find(packet.path) : paths_.for_retry(packet.path);
      if (!path || !path->is_usable()) path = paths_.for_first_try();
      if (!path) return false;
    } while (!transmit(*path, header, body, now));
    packet.path = path->id;
  }
  // Time and tries change only after a success, so a packet that found no way is due again at the
  // next visit.
  packet.sent = now;
  ++packet.tries;
  return true;
}

bool Peer::send_everywhere(Paths& paths, const PacketHeader& header, std::string_view body, Millis now) {
  bool has_sent = false;
  for (Path& path : paths.all()) {
    if (path.is_usable() && transmit(path, header, body, now)) has_sent = true;
  }
  return has_sent;
}

void Peer::answer(Millis now) {
  const Timers& timers = home_.timers;
  // A mere wish for an acknowledgement waits for a pause in sending, since a packet that leaves
  // meanwhile carries it. New packets and gaps are answered without waiting.
  const bool was_quiet = now - sent_ >= timers.ack;
  if (has_repeated_ || (!is_established && owes_ack_)) {
    send_everywhere(paths_, header_of(PacketType::ack), {}, now);
  } else if (owes_ack_ || (wants_ack_ && was_quiet) ||
             (home_.is_bootstrap && is_established && now - sent_ >= timers.sign_of_life)) {
    send_ack(paths_.for_answer(), 0, now);
  } else {
    return;
  }
  owes_ack_ = has_repeated_ = wants_ack_ = false;
}

void Peer::send_ack(Path* path, uint32_t flags, Millis now) {
  if (path && path->is_usable()) transmit(*path, header_of(PacketType::ack, flags), {}, now);
}

/// Finds out whether doubtful paths work again.
void Peer::probe(Millis now) {
  for (Path& path : paths_.all()) {
    // `probed` is -1 before the first probe, so that one leaves at once. The answer ends the doubt
    // in `hear`.
    if (!path.is_doubtful || (path.probed >= 0 && now - path.probed < home_.timers.retry)) continue;
    path.probed = now;
    send_ack(&path, PacketHeader::kWantsAck, now);
  }
}

bool Peer::transmit(Path& path, PacketHeader header, std::string_view body, Millis now) {
  header.transmission = transmissions_++;
  header.last_sequence = incoming.contiguous();
  header.last_ack = acknowledged_;
  header.min_ack = outgoing.min_ack();
  header.send_time = uint32_t(now);
  // The time the tick has lain here is added, so that the peer measures the travel alone: tick
  // 1000 that came at 500 goes back at 520 as 1020. Zero tells it to measure nothing.
  header.echo_time = path.peer_tick ? path.peer_tick + uint32_t(now - path.peer_tick_came) : 0;
  header.to = peer_id;
  header.from = own_id;
  // Asks for an answer as long as something is unconfirmed.
  if (!outgoing.in_flight().empty()) header.flags |= PacketHeader::kWantsAck;
  if (interfaces_changed_) header.flags |= PacketHeader::kInterfacesChanged;

  const HeaderBytes bytes = to_wire(header, body.size());
  for (const Address& target : path.targets()) {
    if (home_.outside.send(path.local->id, target, {bytes.data(), bytes.size()}, body)) continue;
    // One failing target gives up the whole interface, for the other paths that share it too.
    path.local->is_lost = true;
    ZELK_TRACE(home_.work, kFieldHa, 0, "marking interface failing %s", path.description(host, name).c_str());
    ZELK_TRACE(home_.work, kFieldHaLower, 2, "failed to initiate send on interface %s, hctx %s",
               path.description(host, name).c_str(), home_.outside.text().c_str());
    return false;
  }
  // Counted once for a call, however many targets it had.
  ++path.traffic.sent;
  ++path.local->traffic.sent;
  sent_ = now;
  // On a doubtful path the header may not arrive, so the acknowledgement stays owed.
  if (!path.is_doubtful) owes_ack_ = wants_ack_ = false;  // the header says it all
  return true;
}

void Peer::report(Millis now) {
  const Timers& timers = home_.timers;
  if (const auto late = incoming.drop_older(now - timers.hold))
    ZELK_TRACE(home_.work, kFieldHaLower, 0,
               "dropping because of sequence timeout, waited %u, msg %s, node %s", timers.hold,
               header_text(*late).c_str(), text().c_str());
  // The latest of the three times counts, so the trace comes at most once in each `no_path`
  // period, and not too early for a new peer.
  if (!outgoing.is_empty() && now - std::max({created_, sent_, reported_}) > timers.no_path) {
    ZELK_TRACE(home_.work, kFieldHaLower, 0, "no valid interfaces found to node for %u ms, node %s",
               unsigned(now - sent_), text().c_str());
    reported_ = now;
  }
  if (!home_.is_bootstrap && is_established && now - silence_reported_ > timers.idle) {
    ZELK_TRACE(home_.work, kFieldHaLower, 3, "connection to node idle for %u ms, node %s",
               unsigned(now - heard_), text().c_str());
    silence_reported_ = now;
  }
}

// Gives the earliest time at which `work` has something to do. The deadlines mirror the conditions
// in the methods above, so a change to one needs the same change here, or the peer wakes too late
// or for nothing.
Millis Peer::next_due(Millis now) const {
  const Timers& timers = home_.timers;
  Millis due = kNever;
  const auto at = [&](Millis time) { due = std::min(due, time); };
  if (!is_established) {
    // Past the connect timer a peer with users lives on, so the retry timer keeps it from being
    // due at once over and over.
    at(std::max(created_ + timers.connect, now + timers.retry));
  } else if (home_.is_bootstrap) {
    at(heard_ + life());
  } else {
    // `report` wants more than `idle` to have passed, hence the extra millisecond.
    at(silence_reported_ + timers.idle + 1);
  }
  // Without a way the sending deadlines could not be met. `local_interfaces_changed` makes the
  // peer due again.
  if (!paths_.has_usable()) return due;
  if (is_away()) return std::min(due, next_reminder(now));

  for (const Outgoing::InFlight& packet : outgoing.in_flight()) {
    if (packet.tries == 0) break;  // waits for those before it
    at(packet.sent + patience(packet));
  }
  for (const Path& path : paths_.all()) {
    if (path.is_doubtful && path.is_usable()) at(path.probed + timers.retry);
  }
  if (wants_ack_) at(sent_ + timers.ack);
  if (!is_established) return due;
  // The same condition as in `greet`: first the moment silence begins, then the reminders.
  if (home_.is_bootstrap || !outgoing.in_flight().empty())
    at(is_silent_ ? next_reminder(now) : known_path_heard_ + timers.idle);
  if (home_.is_bootstrap) {
    at(sent_ + timers.sign_of_life);
    if (!has_interfaces_ && interface_request_.expired()) at(asked_ + timers.interface_request);
  }
  return due;
}

bool Peer::is_dead(Millis now) const {
  // Measured up to the last packet heard, not up to now, so it takes a peer that goes on sending.
  // Without a shortage `kNever` makes the difference negative.
  if (heard_ - lacks_memory_since_ > home_.timers.hold) {
    ZELK_TRACE(home_.work, kFieldHaLower, 0, "no memory for a packet in %u ms, giving up node %s",
               unsigned(heard_ - lacks_memory_since_), text().c_str());
    return true;
  }
  if (!is_established) {
    // Users keep a peer that has not answered yet, however long it takes.
    if (users > 0 || now - created_ <= home_.timers.connect) return false;
    ZELK_TRACE(home_.work, kFieldHaLower, 0,
               "node considered dead because incomplete establish and no clients node %s ", text().c_str());
    return true;
  }
  // Outside bootstrap mode `life` is `kNever`, so silence does not end an established peer.
  if (now - heard_ < life()) return false;
  ZELK_TRACE(home_.work, kFieldHaLower, 0,
             "bootstrap node considered dead because of idle connection time %u ms, node %s",
             unsigned(now - heard_), text().c_str());
  return true;
}

void Peer::report_traffic() {
  const bool is_traced = home_.work.library->wants(kFieldHa, 4);
  if (is_traced) ZELK_TRACE(home_.work, kFieldHa, 4, "Interface Metrics:  node %s", text().c_str());
  unsigned index = 0;
  for (Path& path : paths_.all()) {
    if (is_traced) ZELK_TRACE(home_.work, kFieldHa, 4, "inf[%2u]  %s", index++, path.text().c_str());
    // Reset whether traced or not, so that each report covers only the time since the one before.
    path.traffic = {};
  }
}

std::string Peer::text() const {
  // Each product is the bit or 0: an established peer whose interfaces are known shows 0x808.
  const uint32_t flags =
      0x8u * is_established + 0x200u * wants_ack_ + 0x800u * has_interfaces_ + 0x2000u * interfaces_changed_;
  return format(
      "%p { host '%s', haName '%s', srcLuid %s, dstLuid %s numInf %u, contigSeq %u, lastAck %u, lastValidAck "
      "%u, sendSeq [%u : %u], createTime %u, sentRegister %u, localMonitor %u, flags 0x%x }",
      static_cast<const void*>(this), host.c_str(), name.c_str(), id_text(own_id).c_str(),
      id_text(peer_id).c_str(), unsigned(paths_.all().size()), incoming.contiguous(), acknowledged_,
      confirmed_, outgoing.min_ack(), outgoing.last_number(), uint32_t(created_), uint32_t(is_monitored),
      uint32_t(!is_stranger), flags);
}

}  // namespace qvx::zelk::ha

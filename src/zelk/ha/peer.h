#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/text.h"
#include "zelk/ha/outside.h"
#include "zelk/ha/paths.h"
#include "zelk/ha/stream.h"

namespace qvx::zelk::ha {

/// One life of one other process: carries parcels there and back over whatever network works. When either
/// side begins anew, this record ends and another one takes its place.
class Peer {
 public:
  Peer(Home& home, std::string host, std::string name, uint64_t own_id, Millis now);

  /// What comes in. `hear` is for every packet, `take` for those with a number.
  void hear(const PacketHeader& header, LocalInterface& local, const Address& from, Millis now);
  void take(const Packet& packet, Millis now);

  /// The peer has a new identifier before it has ever answered. What came under the old one counts no more.
  void take_identifier(uint64_t id);

  /// The peer asks for this host's interfaces, or tells its own.
  void tell_interfaces();
  void take_interfaces(std::string_view list);

  /// Interfaces came or went, here (after `Home::locals` was changed) or there.
  void local_interfaces_changed();
  void add_interface(const Interface& what);
  void remove_interface(const Interface& what);

  /// Asks for a sign of life. Goes to everyone, where peers are found that way, for the peer may have moved.
  void remind(Millis now);

  /// See `Outgoing::put`.
  void put(std::shared_ptr<Parcel> parcel, EndpointId connection = 0);

  /// Sends what is due, and says when there is more to do.
  void work(Millis now);
  Millis due() const { return due_; }      ///< see `Home::schedule`
  Millis heard() const { return heard_; }  ///< when it last said something

  /// Whether there is no hope left, or nothing more to hope for.
  bool is_dead(Millis now) const;

  /// Traces what went over each path, and counts from 0 again.
  void report_traffic();

  std::string text() const;

  /// Capital letters make no other peer.
  static std::string key_of(std::string_view host, std::string_view name) {
    return lower(host).append(1, '\0').append(lower(name));
  }

  const std::string host, name, key;
  const uint64_t own_id;            ///< what this side calls the record
  uint64_t peer_id = 0;             ///< what the other side calls its own; 0 until that is known
  bool is_established = false;      ///< the peer has shown that it knows `own_id`
  bool is_monitored = false;        ///< the daemon has been asked about it
  bool is_stranger = false;         ///< it has greeted, and nobody here has asked for it
  Address address{};                ///< where its last packet came from
  size_t users = 0;                 ///< endpoints, see `Endpoint::use`
  Millis message_acknowledged = 0;  ///< when it last said that it has something of a message
  Outgoing outgoing;
  Incoming incoming;

 private:
  void set_due(Millis time);
  template <class Step>
  void advance(Millis now, const Step& step);
  void start_over();
  void use_meeting_places();
  void trace_ways();
  void greet(Millis now);
  void talk(Millis now);
  void ask_for_interfaces(Millis now);
  void send_due(Millis now);
  bool is_too_early(const Outgoing::InFlight& packet) const;
  void answer(Millis now);
  void probe(Millis now);
  void report(Millis now);
  Millis next_due(Millis now) const;
  Millis next_reminder(Millis now) const;

  bool is_away() const;
  bool is_needed() const;
  Millis life() const;
  std::string greeting() const;
  Millis patience(const Outgoing::InFlight& packet) const;
  bool send(Outgoing::InFlight& packet, Millis now);
  bool send_everywhere(Paths& paths, const PacketHeader& header, std::string_view body, Millis now);
  void send_ack(Path* path, uint32_t flags, Millis now);
  bool transmit(Path& path, PacketHeader header, std::string_view body, Millis now);

  Home& home_;
  Paths paths_;
  const Millis created_;
  Millis due_ = 0;
  uint32_t transmissions_ = 0;
  Sequence acknowledged_ = 0;  ///< what the peer has of ours
  Sequence confirmed_;         ///< what it knows that we have of its own
  double round_trip_ = 0;

  Millis heard_;
  Millis known_path_heard_;  ///< a peer that is heard from elsewhere may not hear us
  Millis sent_ = 0, reminded_ = 0, asked_ = 0, reported_ = 0, silence_reported_;
  Millis lacks_memory_since_ = kNever;  ///< for what comes next
  bool is_silent_ = false;
  Millis reminder_ = kNever;   ///< when it has its turn, see `Home::reminders`
  bool starts_over_ = false;   ///< with the ways to the peer
  bool greets_again_ = false;  ///< the peer has changed
  bool owes_ack_ = false;      ///< something new has come
  bool has_repeated_ = false;  ///< something came again: our Ack was lost, perhaps on a way that is dead
  bool wants_ack_ = false;     ///< the peer asks for one

  std::weak_ptr<Parcel> greeting_, interface_request_, interface_update_;  ///< outstanding while they live
  bool has_interfaces_ = false;                                            ///< of the peer, from itself
  bool interfaces_changed_ = false;  ///< here, and the peer has not asked for them since
};

}  // namespace qvx::zelk::ha

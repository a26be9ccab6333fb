#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "zelk/ha/outside.h"
#include "zelk/ha/peer.h"
#include "zelk/ha/request.h"

namespace qvx::zelk::ha {

/// All peers and all interfaces: finds out who sent a datagram, and when a peer has begun anew or is gone.
class Nodes {
 public:
  using PeerPtr = std::shared_ptr<Peer>;

  /// Who uses the peers.
  class User {
   public:
    virtual ~User() = default;
    // What throws, since there is no memory, is called again.
    virtual void arrived(const PeerPtr& from, Arrival& message, Millis now) = 0;
    virtual void delivered(Parcel& parcel) = 0;
    /// The record is gone, and nothing that it still had to send will arrive. A new one may exist already.
    virtual void ended(const PeerPtr& peer, bool has_restarted, Millis now) = 0;
  };

  Nodes(Home& home, User& user) : home_(home), user_(user) {}

  void received(std::string_view datagram, LocalId socket, const Address& from, Millis now);

  PeerPtr find(std::string_view host, std::string_view name) const;
  PeerPtr reach(const std::string& host, const std::string& name, Millis now);  ///< made when there is none
  void end(const PeerPtr& peer, Millis now);
  void could_not_monitor(std::string_view host, std::string_view name);
  const std::vector<PeerPtr>& all() const { return peers_; }

  /// The machine has this interface, or has it no longer.
  void add_local(const Interface& what);
  void remove_local(const Interface& what);
  bool lacks_interfaces = false;  ///< one failed, and may work again; whoever asks for them anew resets it

  void work(Millis now);
  Millis due() const;

  Millis message_acknowledged = 0;  ///< when a peer last said that it has something of a message

  std::vector<Errand> errands;  ///< for whoever calls

 private:
  struct Ended {
    PeerPtr peer;
    bool has_restarted;
  };

  /// When the first peer has something to do.
  Millis next_due() const { return home_.schedule.empty() ? kNever : home_.schedule.begin()->first; }
  PeerPtr make(const std::string& host, const std::string& name, Millis now);
  void monitor(Peer& peer);
  void tell_ended(Millis now);
  void remove(const PeerPtr& peer);
  PeerPtr find(const PacketHeader& header) const;
  PeerPtr greeted(const Packet& packet, const Address& from, Millis now);
  bool make_room_for_stranger(const Address& from, Millis now);
  template <class Condition>
  bool make_room_for_one(const Address& from, size_t most, const Condition& counts, Millis now);
  const Work& work_for_strangers(Millis now);
  void trouble_with_stranger(Millis now);
  void deliver(const PeerPtr& peer, Millis now);
  void limit_unfinished(Millis now);
  void publish_interface(const LocalInterface& local, Errand errand);
  void drop_lost_interfaces();
  void report_traffic(Millis now);

  Home& home_;
  User& user_;
  std::vector<PeerPtr> peers_;
  std::unordered_map<uint64_t, PeerPtr> by_id_;
  std::unordered_map<std::string, PeerPtr> by_name_;  ///< see `Peer::key_of`
  std::vector<Ended> ended_;                          ///< whose users have not all been told
  LocalId last_local_ = 0;
  Millis reported_ = 0;

  const Work silent_{LibraryContext::silent()};
  uint32_t troubles_ = 0;  ///< with strangers, in the minute that began then
  Millis troubles_began_ = 0;
};

}  // namespace qvx::zelk::ha

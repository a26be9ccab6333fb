#pragma once

#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "zelk/ha/endpoint.h"
#include "zelk/ha/nodes.h"
#include "zelk/ha/shares.h"

namespace qvx::zelk::ha {

/// The endpoints of this process and what they say to those of others. A step that finds no memory changes
/// nothing that matters when it is tried again.
class Connections final : public Nodes::User {
 public:
  explicit Connections(Home& home) : home_(home), nodes_(home, *this) {}

  Nodes& nodes() { return nodes_; }
  const Nodes& nodes() const { return nodes_; }

  void submit(Request&& request, Millis now);

  /// Ends what has reached its time limit.
  void expire(Millis now);
  Millis due() const { return next_limit_; }

  /// Ends everything with a code, and tells the peers.
  void end_all(uint32_t code);

  using EndpointPtr = std::shared_ptr<Endpoint>;
  EndpointPtr find(EndpointId id) const;
  size_t size() const { return endpoints_.size(); }

  std::vector<Event> events;  ///< for whoever calls

 private:
  /// A Connect whose port isn't there yet.
  struct Caller {
    Nodes::PeerPtr from;
    EndpointId endpoint;  ///< of the peer
    std::string port;
    std::string connect;  ///< without what came behind it, which may be long
    Millis limit;
  };

  // Requests.
  void enter(const Request& request);
  void listen(const Request& request);
  void unlisten(const Request& request);
  void connect(Request& request, Millis now);
  void accept(const Request& request);
  void send(Request& request, Millis now);
  void close(const Request& request);

  // From the nodes.
  void arrived(const Nodes::PeerPtr& from, Arrival& message, Millis now) override;
  void delivered(Parcel& parcel) override;
  void ended(const Nodes::PeerPtr& peer, bool has_restarted, Millis now) override;

  // Messages.
  void take_data(const Nodes::PeerPtr& from, const Message& message, Arrival& arrival);
  void take_connect(const Nodes::PeerPtr& from, const Message& message, Millis now);
  void wait_for_port(const Nodes::PeerPtr& from, const Message& message, Millis now);
  void turn_away(Peer& from, EndpointId its_endpoint);
  void take_accepted(EndpointId id, const Endpoint& listener, const Nodes::PeerPtr& from,
                     const Message& message, Millis now);
  void take_connect_ack(const Nodes::PeerPtr& from, const Message& message);
  void take_disconnect(const Nodes::PeerPtr& from, const Message& message);

  void start_connect(Endpoint& endpoint, Millis now);
  void disconnect(const Endpoint& endpoint);
  void delete_name(Endpoint& endpoint);

  // Ends.
  enum Farewell { kTellPeer, kPeerKnows };
  void give_up_connect(Endpoint& endpoint, uint32_t code);
  void give_up_send(Parcel& parcel);
  void end_send(Endpoint& endpoint, Parcel& parcel, uint32_t code);
  void end_sends(Endpoint& endpoint, uint32_t code);
  void answer_callers(Millis now);
  void tell_end(Endpoint& endpoint, Parcel& parcel, uint32_t code);
  void release_waiting(Endpoint& endpoint);
  void leave(Endpoint& endpoint);
  void fail(Endpoint& endpoint, uint32_t code);
  void discard(Endpoint& endpoint, Farewell farewell);
  void stop_taking(const Endpoint& listener);
  void limit_held();
  void remove(Endpoint& endpoint);

  void make_room_for_end(Endpoint& endpoint);
  void tell(Endpoint& endpoint, Event event);
  void trace_start(const char* what, const Request& request, const Endpoint& endpoint) const;
  void reject(const Request& request, uint32_t code, const char* reason);
  void finish(const Request& request, uint32_t code);
  void finish(Event::Type type, EndpointId endpoint, RequestId request, uint32_t code);

  template <class Condition>
  std::vector<EndpointPtr> select(const Condition& condition) const;
  EndpointPtr find_port(std::string_view port) const;
  uint64_t checksum(std::string_view body) const;

  Home& home_;
  Nodes nodes_;
  std::unordered_map<EndpointId, EndpointPtr> endpoints_;
  std::map<std::string, EndpointId, std::less<>> ports_;
  std::vector<Caller> callers_;
  size_t most_callers_ = 1024;
  Shares shares_;    ///< connections from each address that were accepted and are still there
  size_t held_ = 0;  ///< bytes that wait for the owners of endpoints
  uint64_t last_cookie_ = 0;
  Millis next_limit_ = kNever;  ///< nothing ends before this moment
};

}  // namespace qvx::zelk::ha

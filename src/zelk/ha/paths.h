#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zelk/ha/packet.h"
#include "zelk/ha/stream.h"

namespace qvx::zelk::ha {

// Networks between this host and a peer: its interfaces, and over which of them the next packet goes.

constexpr size_t kMostInterfaces = 16;  ///< of one host

/// An interface as the daemon, the machine or a peer describes it.
struct Interface {
  Address address{}, subnet{}, mask{};
  std::string name, mac;  ///< only of this host's own
};

/// What came and went since the last report.
struct Traffic {
  uint32_t round_trips = 0;  ///< the sum of all measured, in milliseconds
  uint32_t measured = 0;
  uint32_t sent = 0, received = 0;

  void measure(uint32_t round_trip) {
    round_trips += round_trip;
    ++measured;
  }
  double average() const;  ///< of a round trip
};

using LocalId = uint32_t;

/// An interface of this host with its sockets.
struct LocalInterface {
  LocalId id;
  Interface what;                 ///< its address is that of the socket, with its port
  std::vector<Address> everyone;  ///< groups and broadcast address, to find peers that nobody knows
  bool is_lost = false;
  Traffic traffic{};

  std::string text() const;                                                         ///< its traffic
  std::string description(const std::string& host, const std::string& name) const;  ///< and whose it is
};

/// A way to an interface of a peer.
struct Path {
  bool is_usable() const { return local && !local->is_lost; }
  const std::vector<Address>& targets() const { return is_bootstrap ? local->everyone : addresses; }

  uint32_t id = 0;
  Interface what{};
  std::vector<Address> addresses{};         ///< just one
  std::shared_ptr<LocalInterface> local{};  ///< null: no interface here is in its subnet
  bool is_bootstrap = false;                ///< leads to everyone in the subnet, not to an address
  bool is_doubtful = false;                 ///< a packet got no answer, and nothing has been heard since
  Millis heard = -1, probed = -1;
  uint32_t peer_tick = 0;  ///< the last one that came this way, 0 for none
  Millis peer_tick_came = 0;
  Traffic traffic{};
  uint32_t retries = 0;
  bool is_traced = false;  ///< that it can be used

  std::string text() const;                                                         ///< its traffic
  std::string description(const std::string& host, const std::string& name) const;  ///< and whose it is
};

class Paths {
 public:
  using Locals = std::vector<std::shared_ptr<LocalInterface>>;

  /// Adds an interface of the peer unless it is known. False when there are too many.
  bool add(const Interface& what, const Locals& locals);
  void remove(const Interface& what);
  const Path* find(const Interface& what) const;

  /// The peer's own list takes the place of all that was known.
  void replace(const std::vector<Interface>& list, const Locals& locals);

  /// Forgets the peer's interfaces and talks to everyone in each subnet.
  void start_over(const Locals& locals);

  /// After local interfaces came or went.
  void attach(const Locals& locals);

  /// The next in turn, passing over doubtful ones while there are others. Null: there is no way at all.
  Path* for_first_try();

  /// The one behind that which was tried last: a packet takes them all in turn.
  Path* for_retry(uint32_t last);

  /// The one that was heard last; the peer may know no better.
  Path* for_answer();

  /// The one that a packet came by, or null. An address says more than a subnet, where a peer can have an old
  /// and a new one.
  Path* by_sender(const LocalInterface& local, const Address& from);
  Path* find(uint32_t id);

  size_t in_turn() const;  ///< how many `for_first_try` chooses from
  bool has_usable() const;
  bool has_address() const;  ///< one that can be used, not only everyone's
  std::vector<Path>& all() { return paths_; }
  const std::vector<Path>& all() const { return paths_; }

 private:
  Paths without_paths() const;
  Path& append(const Interface& what, std::vector<Address> addresses = {});
  void attach(Path& path, const Locals& locals);

  std::vector<Path> paths_;
  uint32_t last_id_ = 0;
  size_t turn_ = 0;
};

bool is_same(const Address& a, const Address& b);
bool is_same_host(const Address& a, const Address& b);  ///< whatever the ports
constexpr bool is_group(const Address& address) { return address.address[0] >> 4 == 14; }  ///< of multicast

}  // namespace qvx::zelk::ha

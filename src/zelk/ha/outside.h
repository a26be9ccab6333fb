#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/text.h"
#include "zelk/core/settings.h"
#include "zelk/core/work.h"
#include "zelk/ha/message.h"
#include "zelk/ha/paths.h"

namespace qvx::zelk::ha {

/// What the layer asks of the world around it.
class Outside {
 public:
  struct Sockets {
    Address address;                ///< with the port that the socket got
    std::vector<Address> everyone;  ///< see LocalInterface; only in bootstrap mode
  };

  virtual ~Outside() = default;

  /// Opens the sockets of an interface of this host. Nothing when they can't be had.
  virtual std::optional<Sockets> open(LocalId local, const Interface& what) = 0;
  virtual void close(LocalId local) = 0;

  /// Sends one datagram. False when the interface is gone; whatever else may happen counts as a lost packet.
  virtual bool send(LocalId local, const Address& to, std::string_view header, std::string_view body) = 0;

  /// Makes an endpoint for a connection that comes to `listener`; 0 when that takes none.
  virtual EndpointId accept(EndpointId listener) = 0;

  virtual std::string text() const { return {}; }  ///< how traces call the layer
};

/// Keeps many from doing the same thing at once: each gets a millisecond of his own.
class Turns {
 public:
  Millis next(Millis now) { return last_ = std::max(last_ + 1, now); }

 private:
  Millis last_ = 0;
};

/// What all peers of a process share.
struct Home {
  bool is_self(std::string_view its_host, std::string_view its_name) const {
    return iequals(its_host, host) && iequals(its_name, name);
  }

  Work work;
  std::string host, name, cluster;
  bool is_bootstrap;  ///< peers are found by multicast and broadcast, not through the daemon
  Timers timers;
  Outside& outside;
  std::function<uint32_t()> random;
  uint32_t instance = random();  ///< the upper half of all identifiers that this process gives to its peers
  Sequence first_number = 0;     ///< the numbers of each stream begin behind this one, on both sides
  Paths::Locals locals{};
  Turns reminders{};                                 ///< to silent peers
  std::set<std::pair<Millis, uint64_t>> schedule{};  ///< when each peer, by its `own_id`, has something to do
  size_t most_unfinished = size_t(1) << 30;          ///< bytes that wait for missing packets of their peers
  size_t most_held = size_t(1) << 28;  ///< bytes for owners who have not accepted their connections yet
  size_t most_accepted = 32768;        ///< connections that others have made, see `Shares`
};

}  // namespace qvx::zelk::ha

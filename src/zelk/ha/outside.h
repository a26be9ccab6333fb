#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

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

/// The limits of an endpoint, fixed when it is made. Times in milliseconds.
struct EndpointLimits {
  uint32_t send = 90000, connect = 90000;
  uint32_t most_sends = 100;  ///< on their way, before callers wait
};

/// Times in milliseconds.
struct Timers {
  EndpointLimits limits() const { return {send, connect, most_sends}; }

  uint32_t retry = 1000;  ///< the longest time between two tries to send a packet
  uint32_t hold = 30000;  ///< for packets that came too early
  uint32_t send = 90000;
  uint32_t connect = 90000;
  uint32_t ack = 10;
  uint32_t sign_of_life = 1000;  ///< "haDisconnectTime": a silent node says something (bootstrap mode)
  uint32_t live = 600000;        ///< after which silence means death (bootstrap mode)
  uint32_t no_path = 5000;
  uint32_t idle = 5000;  ///< after which silence is strange
  uint32_t interface_request = 1000;
  uint32_t interface_update = 5000;  ///< between two looks at this host's own interfaces
  uint32_t balance = 5000;           ///< between two reports of the traffic
  uint32_t most_sends = 100;         ///< of an endpoint, before its callers wait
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
  Work work;
  std::string host, name, cluster;
  bool is_bootstrap;  ///< peers are found by multicast and broadcast, not through the daemon
  Timers timers;
  Outside& outside;
  std::function<uint32_t()> random;
  uint32_t instance = random();  ///< the upper half of all identifiers that this process gives to its peers
  Sequence first_number = 0;     ///< the numbers of each stream begin behind this one, on both sides
  Paths::Locals locals{};
  Turns reminders{};                         ///< to silent peers
  size_t most_unfinished = size_t(1) << 30;  ///< bytes that wait for missing packets of their peers
  size_t most_held = size_t(1) << 28;        ///< bytes for owners who have not accepted their connections yet
  size_t most_accepted = 32768;              ///< connections that others have made, see `Shares`
};

}  // namespace qvx::zelk::ha

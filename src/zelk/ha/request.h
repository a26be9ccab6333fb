#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "zelk/ha/message.h"
#include "zelk/ha/outside.h"
#include "zelk/ha/paths.h"
#include "zelk/ha/stream.h"

namespace qvx::zelk::ha {

// What goes into the core from its callers, and what comes out for them and for the daemon link.

/// A port of another process.
struct Destination {
  std::string host, name, port;
};

struct Request {
  enum Type {
    kEnter,     ///< makes the endpoint known, with its limits
    kListen,    ///< gives it a port, by which peers find it
    kUnlisten,  ///< takes that back: its name could not be published
    kConnect,   ///< to `to`
    kAccept,    ///< the owner of an accepted endpoint is ready for its events
    kSend,      ///< to `to`, or on the connection when that is empty
    kClose,
  };

  /// Whether it ends when there is no memory for it. All others wait. Whoever uses an endpoint that could not
  /// be entered learns that it isn't there.
  bool may_fail() const { return type == kEnter || type == kListen || type == kConnect || type == kSend; }

  Type type;
  EndpointId endpoint;
  RequestId id = 0;  ///< comes back with the event that ends the request; 0: nobody waits
  Destination to{};
  std::string port{};
  std::string data{};  ///< made by `for_sending`
  EndpointLimits limits{};

  /// The caller's data behind room for what the core writes before them, so that they are copied only here.
  static std::string for_sending(std::string_view data, bool has_destination);
};

struct Event {
  enum Type : uint32_t {  // as owners of endpoints know them
    kSend = 0,
    kReceive = 1,
    kConnect = 2,
    kAccept = 3,
    kDisconnect = 4,
    kClosed = 5,  ///< the last one of an endpoint
    kDone = 6,    ///< ends a request that is none of these
  };

  std::string_view data() const { return std::string_view(body).substr(data_begins); }

  Type type;
  EndpointId endpoint;
  uint32_t code = 0;        ///< zelkret
  RequestId request = 0;    ///< that ends with this; 0: it comes unasked
  EndpointId accepted = 0;  ///< the new endpoint
  std::string sender{};     ///< "zelkha://host:port"
  std::string body{};       ///< see `data`
  size_t data_begins = 0;
  uint64_t checksum = 0;
  Sequence sequence = 0;
};

/// Something for the link to the daemon.
struct Errand {
  enum Type {
    kMonitor,  ///< tell the interfaces of `host`, `name`
    kPublish,  ///< this process has `interface`
    kUnpublish,
    kReport,      ///< the traffic of this host's interfaces
    kDeleteName,  ///< of the port `name`
  };

  Type type;
  std::string host{}, name{};
  std::vector<Interface> interfaces{};
  std::vector<Traffic> traffic{};  ///< of each of them
};

}  // namespace qvx::zelk::ha

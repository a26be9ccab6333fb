#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "zelk/core/work.h"

namespace qvx::zelk::ha {

// What endpoints say to each other: the body of a Send packet, or of its fragments together.

/// The handle of an endpoint. Peers know a connection by those of its two ends.
using EndpointId = uint64_t;

enum class MessageType : uint32_t {
  send = 1,     ///< data on a connection
  send_to = 2,  ///< data to a port
  connect = 3,
  connect_ack = 4,
  disconnect = 5,
};

constexpr size_t kMostPort = 63;  ///< letters of a port's name

/// Which of the fields mean anything depends on the type.
struct Message {
  MessageType type{};
  EndpointId from = 0, to = 0;
  std::string_view from_port, to_port;
  uint64_t cookie = 0;      ///< of a Connect; comes back with its answer
  std::string_view data{};  ///< only when read
  uint32_t sequence = 0;    ///< of the packet that it came in, for traces
};

/// How many bytes stand before the data.
constexpr size_t head_size(MessageType type) { return type == MessageType::send ? 24 : 136; }

/// Writes everything that stands before the data of a Send or SendTo, for which the buffer has room.
void write_head(std::string& buffer, const Message& message);

/// A Connect, ConnectAck or Disconnect.
std::string to_wire(const Message& message);

/// The message that begins at `body`, whose views lead there. Refuses what is broken or of unknown type.
Message read_message(const Work& work, std::string_view body);

}  // namespace qvx::zelk::ha

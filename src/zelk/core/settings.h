#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace qvx::zelk {

namespace ha {

/// The limits of an endpoint of the high-availability layer, fixed when it is made. Times are in
/// milliseconds.
struct EndpointLimits {
  uint32_t send = 90000;      ///< ZELK_SEND_TIME
  uint32_t connect = 90000;   ///< ZELK_CONNECT_TIME
  uint32_t most_sends = 100;  ///< on their way, before callers wait
};

/// What the layer goes by, and the limits of its new endpoints. Times are in milliseconds.
struct Timers : EndpointLimits {
  uint32_t retry = 1000;         ///< ZELK_RETRY_TIME: the longest time between two tries to send a packet
  uint32_t hold = 30000;         ///< ZELK_HOLD_TIME: for packets that came too early
  uint32_t ack = 10;             ///< ZELK_ACK_TIME
  uint32_t sign_of_life = 1000;  ///< "haDisconnectTime": a silent node says something (bootstrap mode)
  uint32_t live = 600000;        ///< after which silence means death (bootstrap mode)
  uint32_t no_path = 5000;
  uint32_t idle = 5000;               ///< after which silence is strange
  uint32_t interface_request = 1000;  ///< ZELK_INTERFACE_REQUEST_TIME
  uint32_t interface_update = 5000;   ///< between two looks at this host's own interfaces
  uint32_t balance = 5000;            ///< between two reports of the traffic
};

}  // namespace ha

/// What the environment may set before the library starts. Times are in milliseconds.
struct Settings {
  bool debug_locks = false;           ///< ZELK_DEBUG_LOCKS
  int32_t trace_level = 2;            ///< ZELK_TRACE_LEVEL
  uint32_t field_mask = 0;            ///< ZELK_FIELD_LEVEL
  uint32_t daemon_retry_time = 5000;  ///< ZELK_DAEMON_RETRY_TIME
  ha::Timers ha;
  uint32_t wait_num = 512;           ///< ZELK_WAIT_NUM
  uint32_t wait_growth = 512;        ///< ZELK_WAIT_GROWTH
  uint32_t most_packet_infos = 100;  ///< that an endpoint keeps
};

Settings zelkReadTunables();

/// The number that a text begins with, as the C language writes them ("0x10", "010"). Nothing when there is
/// none.
std::optional<int32_t> leading_number(const std::string& text);

/// A variable's number; nothing when it is unset or holds none.
std::optional<int32_t> zelklibEnvInt(const char* name);

}  // namespace qvx::zelk

#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace qvx::zelk {

/// What the environment may set before the library starts. Times are in milliseconds.
struct Settings {
  bool debug_locks = false;                ///< ZELK_DEBUG_LOCKS
  int32_t trace_level = 2;                 ///< ZELK_TRACE_LEVEL
  uint32_t field_mask = 0;                 ///< ZELK_FIELD_LEVEL
  uint32_t hold_time = 30000;              ///< ZELK_HOLD_TIME
  uint32_t retry_time = 1000;              ///< ZELK_RETRY_TIME
  uint32_t daemon_retry_time = 5000;       ///< ZELK_DAEMON_RETRY_TIME
  uint32_t send_time = 90000;              ///< ZELK_SEND_TIME
  uint32_t connect_time = 90000;           ///< ZELK_CONNECT_TIME
  uint32_t disconnect_time = 10000;        ///< ZELK_DISCONNECT_TIME
  uint32_t acknowledge_time = 10;          ///< ZELK_ACK_TIME
  uint32_t interface_request_time = 1000;  ///< ZELK_INTERFACE_REQUEST_TIME
  uint32_t wait_num = 512;                 ///< ZELK_WAIT_NUM
  uint32_t wait_growth = 512;              ///< ZELK_WAIT_GROWTH
  uint32_t most_packet_infos = 100;        ///< that an endpoint keeps
};

Settings zelkReadTunables();

/// The number that a text begins with, as the C language writes them ("0x10", "010"). Nothing when there is
/// none.
std::optional<int32_t> leading_number(const std::string& text);

/// A variable's number; nothing when it is unset or holds none.
std::optional<int32_t> zelklibEnvInt(const char* name);

}  // namespace qvx::zelk

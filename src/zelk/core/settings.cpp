/*
 * Reads the library's settings from environment variables. A Settings object starts with its
 * defaults, and a variable replaces one when it begins with a number; ZELK_DEBUG_LOCKS counts by
 * being set at all.
 */
#include "zelk/core/settings.h"

#include <cstdlib>

#include "platform/environment.h"

namespace qvx::zelk {

std::optional<int32_t> leading_number(const std::string& text) {
  char* end = nullptr;
  const long long number = std::strtoll(text.c_str(), &end, 0);
  if (end == text.c_str()) return std::nullopt;
  // Keeps the low 32 bits, so "0xFFFFFFFF" becomes -1 here and 4294967295 again in the unsigned
  // settings.
  return int32_t(number);
}

std::optional<int32_t> zelklibEnvInt(const char* name) {
  const auto value = env(name);
  return value ? leading_number(value->substr(0, 255)) : std::nullopt;
}

Settings zelkReadTunables() {
  Settings settings;
  settings.debug_locks = env("ZELK_DEBUG_LOCKS").has_value();
  settings.trace_level = zelklibEnvInt("ZELK_TRACE_LEVEL").value_or(settings.trace_level);

  const struct {
    const char* name;
    uint32_t& value;
  } numbers[] = {
      {"ZELK_FIELD_LEVEL", settings.field_mask},
      {"ZELK_HOLD_TIME", settings.ha.hold},
      {"ZELK_RETRY_TIME", settings.ha.retry},
      {"ZELK_DAEMON_RETRY_TIME", settings.daemon_retry_time},
      {"ZELK_SEND_TIME", settings.ha.send},
      {"ZELK_CONNECT_TIME", settings.ha.connect},
      {"ZELK_ACK_TIME", settings.ha.ack},
      {"ZELK_INTERFACE_REQUEST_TIME", settings.ha.interface_request},
      {"ZELK_WAIT_NUM", settings.wait_num},
      {"ZELK_WAIT_GROWTH", settings.wait_growth},
  };
  // The default takes the same way through int32_t and comes back unchanged. "5s" gives 5, "abc"
  // leaves the default.
  for (const auto& [name, value] : numbers) value = uint32_t(zelklibEnvInt(name).value_or(int32_t(value)));
  return settings;
}

}  // namespace qvx::zelk

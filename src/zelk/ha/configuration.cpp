/*
 * Gives callers the layer's attributes as text, for reading and setting, and an endpoint's own and
 * peer address. Names are matched by their beginning: haName and haBootstrap come first, then a
 * table that ties the other names to timer fields. Whatever fits nothing goes to `refuse`, and the
 * code behind those calls relies on it not returning.
 */
#include "zelk/ha/configuration.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "platform/text.h"
#include "zelk/core/failure.h"

namespace qvx::zelk::ha {
namespace {

constexpr size_t kMostName = 255;

// Pointing at a member lets one table serve both reading and setting.
struct Number {
  const char* name;
  uint32_t Timers::*field;
};

constexpr Number kNumbers[] = {
    {"haHoldTime", &Timers::hold},
    {"haRetryTime", &Timers::retry},
    {"haSendTime", &Timers::send},
    {"haAckTime", &Timers::ack},
    {"haLiveTime", &Timers::live},
    {"haNoPathTime", &Timers::no_path},
    {"haIdleTime", &Timers::idle},
    {"haInterfaceUpdateTime", &Timers::interface_update},
    {"haInterfaceBalanceTime", &Timers::balance},
    {"haDisconnectTime", &Timers::sign_of_life},
    {"haInterfaceTime", &Timers::interface_request},
    {"haConnectTime", &Timers::connect},
    {"haNumSend", &Timers::most_sends},
};

// The first match wins, so a name that is the beginning of another would have to stand after it.
// "haRetryTimeX" still selects haRetryTime.
const Number* find_number(const std::string& name) {
  const auto found = std::find_if(std::begin(kNumbers), std::end(kNumbers),
                                  [&](const Number& number) { return name.starts_with(number.name); });
  return found == std::end(kNumbers) ? nullptr : found;
}

// Only the beginning counts, in any case: "TRUE1" is true, while "1" and an empty text are
// refused.
bool to_bool(const Work& work, const std::string& name, const std::string& value, const std::string& layer) {
  const std::string text = lower(value);
  if (!text.starts_with("true") && !text.starts_with("false"))
    refuse(work, zelkretFail, "Unrecognized value '%s' for attributes '%s', hctx %s", value.c_str(),
           name.c_str(), layer.c_str());
  return text.starts_with("true");
}

}  // namespace

// Works on a copy, so the configuration still reads back what was set. A retry of 0 becomes 10;
// timers outside this list, such as hold and ack, pass unchanged.
Timers paced(Timers timers) {
  constexpr uint32_t kShortest = 10;
  for (uint32_t* const pause :
       {&timers.retry, &timers.sign_of_life, &timers.idle, &timers.interface_request, &timers.balance})
    *pause = std::max(*pause, kShortest);
  return timers;
}

std::string attribute(const Work& work, const Configuration& configuration, const std::string& name,
                      const std::string& layer) {
  if (name.starts_with("haName")) return configuration.name;
  if (name.starts_with("haBootstrap")) return configuration.is_bootstrap ? "true" : "false";
  const Number* const number = find_number(name);
  if (!number) refuse(work, zelkretFail, "Unrecognized attribute '%s', hctx %s", name.c_str(), layer.c_str());
  // Signed, to mirror set_attribute: a stored 4294967295 reads as "-1".
  return format("%d", int32_t(configuration.timers.*number->field));
}

void set_attribute(const Work& work, Configuration& configuration, const std::string& name,
                   const std::string& value, const std::string& layer) {
  if (name.starts_with("haName")) {
    configuration.name = value.substr(0, kMostName);
  } else if (name.starts_with("haBootstrap")) {
    configuration.is_bootstrap = to_bool(work, name, value, layer);
  } else if (const Number* const number = find_number(name)) {
    char* end;
    // Stops at the first character that is no digit: "15ms" gives 15. When nothing was read, `end`
    // stays at the beginning.
    const long long read = std::strtoll(value.c_str(), &end, 10);
    if (end == value.c_str())
      refuse(work, zelkretFail, "failed to set attr '%s' to val '%s' for hctx '%s'", name.c_str(),
             value.c_str(), layer.c_str());
    // "3000000000" is cut to 2147483647, and "-1" is stored as 4294967295.
    configuration.timers.*number->field = uint32_t(std::clamp<long long>(read, INT32_MIN, INT32_MAX));
  } else {
    refuse(work, zelkretFail, "Unrecognized attribute '%s', hctx '%s'", name.c_str(), layer.c_str());
  }
}

std::string attribute(const Work& work, const std::string& own_host, const EndpointNames& endpoint,
                      const std::string& name) {
  if (name.starts_with("name")) return own_host + ":" + endpoint.port;
  if (name.starts_with("peerName")) return endpoint.peer_host + ":" + endpoint.peer_port;
  refuse(work, zelkretFail, "Unrecognized attribute '%s', hendp '%s'", name.c_str(), endpoint.port.c_str());
}

}  // namespace qvx::zelk::ha

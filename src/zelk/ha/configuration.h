#pragma once

#include <string>

#include "zelk/core/settings.h"
#include "zelk/ha/endpoint.h"
#include "zelk/ha/outside.h"

namespace qvx::zelk::ha {

/// What callers can read and set of the layer by name ("haRetryTime").
struct Configuration {
  explicit Configuration(const Settings& settings) : timers(settings.ha) {}

  std::string name;  ///< of this process among all others, once it has one
  bool is_bootstrap = false;
  Timers timers;
};

/// The timers as the core takes them: what it does again and again must not happen without a pause.
Timers paced(Timers timers);

/// An attribute as text. A name selects the first attribute that it begins with. `layer` is for traces.
std::string attribute(const Work& work, const Configuration& configuration, const std::string& name,
                      const std::string& layer = {});

/// Numbers are taken from the beginning of the text; one without digits is refused.
void set_attribute(const Work& work, Configuration& configuration, const std::string& name,
                   const std::string& value, const std::string& layer = {});

/// "name" or "peerName" of an endpoint: host and port.
std::string attribute(const Work& work, const std::string& own_host, const EndpointNames& endpoint,
                      const std::string& name);

}  // namespace qvx::zelk::ha

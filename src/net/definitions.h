#pragma once

#include <string>
#include <vector>

#include "net/net_data.h"

namespace qvx::net {

/// Which of the definitions a choice of uses needs.
struct WantedDefinitions {
  explicit WantedDefinitions(const std::vector<std::string>& uses);

  bool of_networks = false;  // the cluster's networks
  bool of_haip = false;      // highly available interconnect addresses
};

/// The networks that QVX_NETWORK_CLASS defines: "NAME:SUBNET,USE,USE;..." Subnet and uses may be missing.
InterfaceEntries development_definitions(const Context& context, std::string_view text);

/// Adds the highly available interconnect addresses that the node's registry holds and the host has. What
/// cannot be read is traced and left out.
void add_haip_definitions(const Context& context, const std::vector<std::string>& uses,
                          const InterfaceEntries& discovered, InterfaceEntries& definitions);

}  // namespace qvx::net

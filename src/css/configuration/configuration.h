#pragma once

#include <string>

#include "css/core/config_block.h"
#include "css/daemon/connection.h"

namespace qvx::css {

// What is asked of the daemon about the configuration. Calls throw Failure.

/// The configuration that is in force.
ConfigBlock fetch_configuration(Connection& daemon);

/// Puts a configuration into force. `limit` in milliseconds.
void clsssConfigPushSend(Connection& daemon, const ConfigBlock& block, uint32_t limit);

/// Asks whether the voting files can be found with a discovery string.
void check_discovery(Connection& daemon, std::string_view discovery, bool for_voting_files);

}  // namespace qvx::css

#pragma once

#include <optional>
#include <string>

#include "css/core/config_block.h"
#include "css/daemon/connection.h"
#include "qvx/clsss_config.h"

namespace qvx::css {

/// The configuration in a caller's block, which may be a copy. Nothing for null, and when its own lengths
/// lead out of a block.
std::optional<ConfigBlock> read_callers(const clssscfg* configuration);

/// As clsssConfigPush.
uint32_t push_configuration(clsssctx* context, const ConfigBlock* block, uint32_t limit, uint32_t flags = 0);

// What is asked of the daemon about the configuration. Calls throw Failure.

/// The configuration that is in force.
ConfigBlock fetch_configuration(Connection& daemon);

/// Puts a configuration into force. `limit` in milliseconds.
void clsssConfigPushSend(Connection& daemon, const ConfigBlock& block, uint32_t limit);

/// Asks whether the voting files can be found with a discovery string.
void check_discovery(Connection& daemon, std::string_view discovery, bool for_voting_files);

}  // namespace qvx::css

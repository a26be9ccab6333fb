#pragma once

#include <optional>
#include <string>

#include "css/core/config_block.h"
#include "css/core/registry_values.h"
#include "css/daemon/connection.h"

namespace qvx::css {

/// What the daemon would need to make its voting files anew. Only it knows the whole content.
struct Backup {
  std::string configuration;
  std::string leases;
};

/// Gets the backups that `flags` name (CLSSS_BACKUP_...). Throws Failure.
Backup fetch_backup(Connection& daemon, uint32_t flags);

/// Gets them and writes them to the registry. Says whether all of that worked.
bool back_up(Connection& daemon, ClusterRegistry& registry, uint32_t flags);

// What the registry's backup holds; nothing when there is none. Both throw Failure when it can't be read.

/// The settings, without any voting files.
std::optional<ConfigBlock> settings_in_registry(ClusterRegistry& registry);

std::optional<std::string> leases_in_registry(ClusterRegistry& registry);

}  // namespace qvx::css

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "profile/core/context.h"

namespace qvx::profile {

/// What is looked for.
struct Search {
  uint32_t limit = 0;  ///< milliseconds for each operation; 0: as long as answers are gathered
  uint32_t tries = 2;
  std::string service = "kiveo";
  std::optional<std::string> cluster = {};  ///< nothing: any
  std::vector<std::string> hosts = {};      ///< empty: any
  bool leaves_out_this_node = false;        ///< when no hosts are named
};

/// Ends with the context's discovery mutex held.
struct DestroyIdentifier {
  std::recursive_mutex* mutex;

  void operator()(rdsi* identifier) const {
    const std::lock_guard lock(*mutex);
    rdsi_Destroy(identifier);
  }
};
using OwnedIdentifier = std::unique_ptr<rdsi, DestroyIdentifier>;

/// A service that was found. Whoever is in the network can publish one.
struct Service {
  OwnedIdentifier identifier;
  std::string text;  ///< its URL in resource discovery
  std::string url;   ///< where it listens; empty when that isn't known
  std::string host;  ///< there
  std::string node;  ///< of a profile daemon: the one that it says it runs for
};

/// Finds services, each once. Other searches of the context go on meanwhile. Throws Failure.
std::vector<Service> find_services(const Context& context, Search search);

// What resource discovery tells of an identifier. The caller holds the context's discovery mutex.

/// A text that it gave; nothing when it has none.
std::optional<std::string> field_of(rdsi* identifier, uint32_t field);
std::string text_of(rdsi* identifier);
/// Where a service listens; empty when that isn't known.
std::string url_of(rdsi* identifier);
std::string registered_value(const Context& context, rdsi* identifier, const char* name);

/// What a result of resource discovery means here.
uint32_t status_of_discovery(uint32_t result);

}  // namespace qvx::profile

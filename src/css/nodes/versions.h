#pragma once

#include <functional>
#include <optional>
#include <string>

#include "css/core/global.h"
#include "css/nodes/node_list.h"
#include "diag/tracer.h"
#include "platform/registry/key_store.h"
#include "qvx/clsv.h"

namespace qvx::css {

/// A result of the version functions on its way to them. What there is to say has been traced.
struct VersionFailure {
  uint32_t code;
};

/// Traces why a call fails, and throws its result. These functions write to the default component.
#define CSSV_FAIL(code, ...)                                   \
  do {                                                         \
    QVX_TRACE(static_cast<clsdcid*>(nullptr), 0, __VA_ARGS__); \
    throw ::qvx::css::VersionFailure{code};                    \
  } while (0)
#define CSSV_TRACE(level, ...) QVX_TRACE(static_cast<clsdcid*>(nullptr), level, __VA_ARGS__)

// All throw VersionFailure.

std::string active_version(const KeyStore& registry);

/// Whether an upgrade is being forced.
bool is_upgrade_forced(const KeyStore& registry);

/// The version of the local node's software, from the node's own registry.
std::string local_version(const KeyStore& registry);

struct NodeVersion {
  std::string host;
  std::string version;
};
NodeVersion version_of_node(const KeyStore& registry, Global& global, const std::string& node);

/// Takes a host's name and release. Says whether to go on.
using VersionVisitor = std::function<bool(const std::string& host, uint32_t release)>;

/// The nodes that the daemon lists, by number, without `except`. `caller` begins the traces.
void visit_nodes(const KeyStore& registry, Global& global, NodeQuery query, std::optional<uint32_t> except,
                 const char* caller, const VersionVisitor& visit);

/// The hosts that the registry knows.
void visit_hosts(const KeyStore& registry, bool without_this_one, const VersionVisitor& visit);

}  // namespace qvx::css

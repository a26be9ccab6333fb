#pragma once

#include <optional>
#include <string_view>

#include "css/core/cluster_registry.h"

namespace qvx::css {

/// What a key of the cluster's registry holds. After an unexpected failure the registry is opened anew, for
/// reading only. Throws Failure: CLSSRET_REGISTRY, also for a missing key, CLSSRET_NOACCESS or
/// CLSSRET_BADARG.
KeyValue clsssReadPEGRA(ClusterRegistry& registry, const char* key);

/// The same, but nothing for a missing key.
std::optional<KeyValue> find_in_registry(ClusterRegistry& registry, const char* key);

/// Writes a key, which is made when it's missing: then the caller may write it, and all may read it. Says
/// whether that worked; `function` stands in the trace.
bool write_key(const KeyStore& store, const char* key, const KeyValue& value, const char* function);

/// The same for bytes in the cluster's registry. Throws Failure when that cannot be opened.
bool clsssSetPEGRAKeys(ClusterRegistry& registry, const char* key, std::string_view value);

}  // namespace qvx::css

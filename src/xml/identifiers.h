#pragma once

#include <string_view>

// URIs that documents carry.

/// Begins the names of the maker's own namespaces and algorithms.
#define QVX_NAMESPACE_HOST "http://xmlns.quarvex"

namespace qvx {

inline constexpr std::string_view kSignatureUri = "http://www.w3.org/2000/09/xmldsig#";

}  // namespace qvx

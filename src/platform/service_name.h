#pragma once

#include <algorithm>
#include <string_view>

namespace qvx {

/// Whether a DNS-SD service may have the name: the standard allows no control characters.
inline bool is_service_name(std::string_view name) {
  return std::none_of(name.begin(), name.end(), [](char c) { return (c >= 0 && c < ' ') || c == 0x7f; });
}

}  // namespace qvx

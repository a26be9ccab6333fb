#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qvx::profile {

struct NetworkUses {
  uint64_t bits = 0;
  bool has_unknown = false;
};

/// Reads names between commas.
NetworkUses read_uses(std::string_view names);

/// The names of uses; nothing for bits that have none.
std::optional<std::string> names_of_uses(uint64_t bits);

}  // namespace qvx::profile

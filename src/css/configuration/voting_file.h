#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "css/core/config_block.h"

namespace qvx::css {

/// Who had a node number when the registry's backup was made.
struct Lease {
  uint32_t node = 0;
  std::string name;
  bool is_taken = false;
};

/// Reads the backup of the leases. Throws WireError when it doesn't hold what it promises.
std::vector<Lease> read_leases(std::string_view backup);

struct NodeNames {
  std::string name, private_name;
};

/// What stands in a new voting file: a disk area through which the daemons of all nodes see each other.
class VotingFile {
 public:
  static constexpr uint32_t kBlocks = 41024;

  using Id = std::array<uint8_t, ConfigBlock::kIdSize>;

  enum class Filled { yes, no_part_of_it, beyond_the_end };

  static Id new_id();

  Id id = new_id();
  std::string cluster_id;                    ///< at most 33 bytes, with the terminator where it fits
  std::optional<ConfigBlock> configuration;  ///< without one: defaults, or what the environment says
  std::vector<Lease> leases;
  std::vector<std::optional<NodeNames>> nodes;  ///< by node number

  /// The size that a block must have at least.
  size_t largest_block() const;

  /// Writes the content of a block, which is at least as large as that. `purpose` is the daemon's number for
  /// what the formatting is for; some blocks are no part of it for some purposes.
  Filled fill(std::span<char> block, uint32_t number, uint32_t purpose) const;
};

}  // namespace qvx::css

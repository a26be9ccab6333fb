#pragma once

#include <span>

#include "css/core/config_block.h"

namespace qvx::css {

/// How a configuration's voting files change. Ids are texts of callers.
struct FileChange {
  std::span<const char* const> removed = {};
  std::span<const char* const> added = {};
  bool purges = false;  ///< only what is added remains
  bool may_remove_all = false;
  uint32_t profile_sequence = 0;  ///< 0: none
};

/// The configuration after a change. Throws Failure: CLSSRET_BADARG when an id is wrong, isn't there or is
/// there already, and when too few or too many would remain.
ConfigBlock change_files(const ConfigBlock& current, const FileChange& change);

}  // namespace qvx::css

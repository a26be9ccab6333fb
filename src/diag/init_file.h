#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace qvx {

/// What an initialisation file of the diagnostic service says.
struct InitFile {
  bool readable = true;                  ///< or missing
  std::optional<int32_t> logging_level;  ///< of the default component
  std::string log_levels;                ///< by component, "NAME:level;NAME:level"
  std::string trace_levels;
  std::optional<int32_t> waiting_lines;  ///< how many lines may wait for the thread
};

/// Reads a file. A missing one says nothing. Warnings about the rest go to the log.
InitFile read_init_file(const std::string& path);

}  // namespace qvx

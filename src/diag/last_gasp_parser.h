#pragma once

#include <chrono>
#include <string_view>

namespace qvx {

enum class LastGaspKind { record, other_version, no_record, malformed };

/// What was read of a last-gasp record (qvx/sclslg.h). The texts lie in the bytes that it was read from and
/// may hold anything.
struct ParsedLastGasp {
  LastGaspKind kind = LastGaspKind::no_record;
  int stage = 1;  ///< how far a malformed record could be read; 0 for a whole one

  std::string_view cluster_name, cluster_guid, host, identifier, time_stamp;  ///< only of a `record`
  std::chrono::sys_days date;
  std::string_view text;
  std::string_view extra;   ///< as much of it as is there
  size_t extra_length = 0;  ///< as the record has it
};

ParsedLastGasp parse_last_gasp(std::string_view bytes);

}  // namespace qvx

#pragma once

#include <chrono>
#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "diag/last_gasp_parser.h"

namespace qvx {

/// Which records are of interest. What is empty or absent doesn't matter; letters match in either case.
struct LastGaspFilter {
  std::string_view host = {}, cluster_name = {}, cluster_guid = {};
  std::optional<std::chrono::days> oldest = {};
};

/// Writes last-gasp records to the alert log, each one once.
class LastGaspReporter {
 public:
  struct Outcome {
    enum { reported, passed_over, no_record, malformed } kind;
    int stage;  ///< how far a malformed record could be read
  };

  Outcome take(std::string_view bytes, const LastGaspFilter& filter);

 private:
  struct Seen {
    std::string identifier, time_stamp, host;
    std::chrono::sys_days date;
  };

  /// Remembers a record for a day. Says no to one that is known.
  bool is_new(const ParsedLastGasp& record);

  std::deque<Seen> seen_;  // the oldest first
  uint32_t reported_ = 0;
};

}  // namespace qvx

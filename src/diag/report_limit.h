#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <map>
#include <set>

#include "platform/clock.h"

namespace qvx {

/// How much is reported of what comes from the network, where anybody can send without end. No host gets more
/// than half of what the others leave, and each is heard once, also when a whole cluster fails. Any user can
/// send from all addresses of this host, so they count as one.
class ReportLimit {
 public:
  static constexpr uint32_t kOfAll = 100;     // in a minute, beside the first one of each host
  static constexpr size_t kMostHosts = 1000;  // addresses of senders can be invented

  ReportLimit();

  /// Whether one more report may be caused by this sender. Counts what must go without.
  bool allows(in_addr sender);

  void add_report(in_addr sender);

  bool minute_is_over() const { return end_.passed(); }

  /// Begins a new minute. Returns how much went without a report in the last one.
  uint32_t begin_minute();

 private:
  uint32_t host_of(in_addr sender) const;

  std::set<uint32_t> own_addresses_;
  std::map<uint32_t, uint32_t> reports_;  // by host
  uint32_t all_reports_ = 0, left_out_ = 0;
  Deadline end_ = Deadline::after(std::chrono::minutes(1));
};

}  // namespace qvx

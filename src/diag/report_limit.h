#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <map>

#include "platform/clock.h"

namespace qvx {

/// How much is reported of what comes from the network, where anybody can send without end. Each host has a
/// share of its own, so one that floods this host doesn't silence another.
class ReportLimit {
 public:
  static constexpr uint32_t kOfOneHost = 20, kOfAll = 100;  // in a minute

  /// Whether one more report may be caused by this sender. Counts what must go without.
  bool allows(in_addr sender);

  void add_report(in_addr sender);

  bool minute_is_over() const { return end_.passed(); }

  /// Begins a new minute. Returns how much went without a report in the last one.
  uint32_t begin_minute();

 private:
  std::map<uint32_t, uint32_t> reports_;  // by host
  uint32_t all_reports_ = 0, left_out_ = 0;
  Deadline end_ = Deadline::after(std::chrono::minutes(1));
};

}  // namespace qvx

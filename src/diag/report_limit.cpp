#include "diag/report_limit.h"

#include "platform/interfaces.h"

namespace qvx {

bool ReportLimit::allows(in_addr sender) {
  const auto known = reports_.find(host_number(sender));
  const bool is_allowed = all_reports_ < kOfAll && (known == reports_.end() || known->second < kOfOneHost);
  if (!is_allowed) ++left_out_;
  return is_allowed;
}

void ReportLimit::add_report(in_addr sender) {
  ++reports_[host_number(sender)];
  ++all_reports_;
}

uint32_t ReportLimit::begin_minute() {
  const uint32_t left_out = left_out_;
  *this = {};
  return left_out;
}

}  // namespace qvx

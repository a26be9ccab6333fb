#include "diag/report_limit.h"

#include <system_error>

#include "platform/interfaces.h"

namespace qvx {

ReportLimit::ReportLimit() try {
  for (const Interface& interface : interfaces()) {
    for (const InterfaceAddress& address : interface.addresses) {
      if (address.family == AF_INET) own_addresses_.insert(host_number(address.ipv4()));
    }
  }
} catch (const std::system_error&) {  // for this minute each counts as a host
}

uint32_t ReportLimit::host_of(in_addr sender) const {
  const uint32_t number = host_number(sender);
  return own_addresses_.contains(number) ? INADDR_LOOPBACK : number;
}

bool ReportLimit::allows(in_addr sender) {
  const auto known = reports_.find(host_of(sender));
  const uint32_t own = known == reports_.end() ? 0 : known->second, others = all_reports_ - own;
  const bool is_allowed = own == 0 ? reports_.size() < kMostHosts : others + 2 * (own + 1) <= kOfAll;
  if (!is_allowed) ++left_out_;
  return is_allowed;
}

void ReportLimit::add_report(in_addr sender) {
  ++reports_[host_of(sender)];
  ++all_reports_;
}

uint32_t ReportLimit::begin_minute() {
  const uint32_t left_out = left_out_;
  *this = {};
  return left_out;
}

}  // namespace qvx

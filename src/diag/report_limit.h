#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <map>
#include <set>

#include "platform/clock.h"
#include "platform/socket.h"

namespace qvx {

/// How much is reported of what comes from the network, where anybody can send without end. No host gets more
/// than half of what the others leave, and each is heard once, also when a whole cluster fails. Any user can
/// send from all addresses of this host, so they count as one.
class ReportLimit {
 public:
  static constexpr uint32_t kOfAll = 100;            // in a minute, beside the first one of each host
  static constexpr size_t kMostHosts = 1000;         // addresses of senders can be invented
  static constexpr uint32_t kMostOfThisHost = 1000;  // datagrams

  ReportLimit();

  /// Whether one more report may be caused by this sender. Counts what must go without.
  bool allows(in_addr sender);

  void add_report(in_addr sender);

  /// Whether this host sends more than can be read beside what others send.
  bool is_flooded() const { return of_this_host_ > kMostOfThisHost; }

  /// Has the kernel drop what this host sends, so that it can't fill the socket's buffer.
  void shut_out_this_host(Socket& socket) const;
  static void hear_this_host(Socket& socket);

  bool minute_is_over() const { return end_.passed(); }

  /// Begins a new minute. Returns how much went without a report in the last one.
  uint32_t begin_minute();

 private:
  uint32_t host_of(in_addr sender) const;

  std::set<uint32_t> own_addresses_;
  std::map<uint32_t, uint32_t> reports_;  // by host
  uint32_t all_reports_ = 0, left_out_ = 0;
  uint32_t of_this_host_ = 0;  // datagrams
  Deadline end_ = Deadline::after(std::chrono::minutes(1));
};

}  // namespace qvx

#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <map>
#include <set>

#include "platform/clock.h"
#include "platform/socket.h"

namespace qvx {

/// How much is reported in a minute of what comes from the network, where anybody can send without end. Each
/// host has a share that is enough for a node which dies with all its processes. Addresses of senders can be
/// invented, so there is a limit for all; beyond that each is heard once. The alert log only grows, so there
/// is also a limit for a day, which comes back little by little. Any user can send from all addresses of this
/// host, so they count as one.
class ReportLimit {
 public:
  static constexpr uint32_t kOfHost = 200;
  static constexpr size_t kBytesOfAll = 4'000'000;  // of datagrams; reports are up to five times as long
  static constexpr size_t kBytesOfDay = 40'000'000;
  static constexpr size_t kMostHosts = 1000;
  static constexpr uint32_t kMostOfThisHost = 1000;  // datagrams

  ReportLimit();

  /// Whether one more report may be caused by this sender. Counts what must go without.
  bool allows(in_addr sender);

  void add_report(in_addr sender, size_t bytes);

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
  size_t bytes_ = 0;                      // reported of all
  size_t room_ = kBytesOfDay;             // for more
  uint32_t left_out_ = 0;
  uint32_t of_this_host_ = 0;  // datagrams
  Deadline end_ = Deadline::after(std::chrono::minutes(1));
};

}  // namespace qvx

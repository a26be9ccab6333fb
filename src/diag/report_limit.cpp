#include "diag/report_limit.h"

#include <linux/filter.h>
#include <netinet/ip.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstddef>
#include <system_error>
#include <vector>

#include "platform/interfaces.h"

namespace qvx {

ReportLimit::ReportLimit() try {
  for (const Interface& interface : interfaces()) {
    for (const InterfaceAddress& address : interface.addresses) {
      own_addresses_.insert(host_number(address.ip));
    }
  }
} catch (const std::system_error&) {  // for this minute each counts as a host
}

uint32_t ReportLimit::host_of(in_addr sender) const {
  const uint32_t number = host_number(sender);
  return own_addresses_.contains(number) ? INADDR_LOOPBACK : number;
}

bool ReportLimit::allows(in_addr sender) {
  of_this_host_ += host_of(sender) == INADDR_LOOPBACK;
  const auto known = reports_.find(host_of(sender));
  const bool is_allowed =
      room_ > 0 && (known == reports_.end() ? reports_.size() < kMostHosts
                                            : known->second < kOfHost && bytes_ < kBytesOfAll);
  if (!is_allowed) ++left_out_;
  return is_allowed;
}

void ReportLimit::add_report(in_addr sender, size_t bytes) {
  constexpr size_t kHead = 40;  // also the shortest one gets a time and a number in the log
  bytes += kHead;
  ++reports_[host_of(sender)];
  bytes_ += bytes;
  room_ -= std::min(room_, bytes);
}

void ReportLimit::shut_out_this_host(Socket& socket) const {
  constexpr uint32_t kSender = uint32_t(SKF_NET_OFF) + offsetof(iphdr, saddr);
  std::vector<sock_filter> program{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, kSender)};
  const auto drop = [&program](uint32_t address) {
    program.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, address, 0, 1));
    program.push_back(BPF_STMT(BPF_RET | BPF_K, 0));
  };
  for (const uint32_t address : own_addresses_) drop(address);
  program.push_back(BPF_STMT(BPF_ALU | BPF_AND | BPF_K, IN_CLASSA_NET));
  drop(IN_LOOPBACKNET << IN_CLASSA_NSHIFT);
  program.push_back(BPF_STMT(BPF_RET | BPF_K, UINT32_MAX));
  const sock_fprog filter{uint16_t(program.size()), program.data()};
  ::setsockopt(socket.fd(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter);
}

void ReportLimit::hear_this_host(Socket& socket) {
  const int unused = 0;
  ::setsockopt(socket.fd(), SOL_SOCKET, SO_DETACH_FILTER, &unused, sizeof unused);
}

uint32_t ReportLimit::begin_minute() {
  constexpr size_t kMinutesOfDay = 24 * 60;
  const uint32_t left_out = left_out_;
  const size_t room = std::min(room_ + kBytesOfDay / kMinutesOfDay, kBytesOfDay);
  *this = {};
  room_ = room;
  return left_out;
}

}  // namespace qvx

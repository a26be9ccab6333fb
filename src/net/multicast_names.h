#pragma once

#include <string>
#include <utility>

#include "net/context.h"
#include "qvx/dns_sd.h"

namespace qvx::net {

/// Asks the hosts of the local network for the addresses of a name, over DNS-SD. Arguments and results are
/// those of clsinet_GetNodeData.
uint32_t clsinet_GetDNSSDNodeData(const Context& context, slosError* error, const char* name,
                                  const uint32_t* hint, clsinet_nodedata& node);

/// What they answer to one query. Anybody on the network can answer anything.
class HostAnswers {
 public:
  HostAnswers(const Context& context, slosError* error, std::string name, clsinet_nodedata& node)
      : context_(context), error_(error), name_(std::move(name)), node_(node) {}

  /// Takes one answer; `answers` is the object.
  static void answered(DNSServiceRef, DNSServiceFlags flags, uint32_t interface, DNSServiceErrorType error,
                       const char* name, uint16_t type, uint16_t record_class, uint16_t length,
                       const void* data, uint32_t ttl, void* answers);
  void failed(DNSServiceErrorType code);

  /// The result of the query. The addresses are in the node data by now.
  uint32_t finish();

 private:
  void take(uint16_t type, uint16_t record_class, uint16_t length, const void* data);
  bool clsinetDNSSDAddAnswer(const clsinet_addr& address);
  void drop_addresses();

  const Context& context_;
  slosError* const error_;
  const std::string name_;
  clsinet_nodedata& node_;
  uint32_t count_ = 0, errors_ = 0;
  uint32_t result_ = clsretSuccess;
};

}  // namespace qvx::net

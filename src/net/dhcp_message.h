#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qvx::net {

enum class DhcpKind : uint8_t { discover = 1, offer = 2, request = 3, acknowledgement = 5, release = 7 };

/// What an offer tells, each number as it stands in the message.
struct Lease {
  uint32_t address, server, subnet_mask, time;
};

/// A message without options, as every other one begins. The leased address is 0 where there is none.
std::string dhcp_header(std::string_view identifier, uint32_t leased_address);

std::string discover_message(std::string_view identifier);
std::string request_message(std::string_view identifier, const Lease& offered);
std::string renew_message(std::string_view identifier, const Lease& leased);
std::string release_message(std::string_view identifier, const Lease& leased);

/// Reads a message of CLSDHCP_MESSAGE_SIZE bytes that someone else may have written.
class DhcpReader {
 public:
  explicit DhcpReader(std::string_view message) : message_(message) {}

  uint32_t transaction() const;
  bool is(DhcpKind kind) const;
  Lease lease() const;

 private:
  /// The first four bytes of an option; 0 for those that are missing.
  uint32_t option(uint8_t code) const;

  std::string_view message_;
};

/// Whether an offered address lies in the subnet of the local address.
bool is_local(const Lease& offered, const char* local_address);

}  // namespace qvx::net

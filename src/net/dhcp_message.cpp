#include "net/dhcp_message.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cstring>
#include <system_error>

#include "platform/random.h"
#include "platform/wire.h"
#include "qvx/clsdhcp.h"

namespace qvx::net {
namespace {

constexpr size_t kTransactionAt = 4, kOfferedAt = 16, kOptionsAt = 240, kNameSize = 64;
constexpr uint8_t kPad = 0, kSubnetMask = 1, kRequestedAddress = 50, kLeaseTime = 51, kKind = 53,
                  kServer = 54, kLargestMessage = 57, kIdentifier = 61, kEnd = 255;

uint32_t transaction_number() try { return random_number<uint32_t>(); } catch (const std::system_error&) {
  return 0;
}

/// A message to which options are added.
class Draft {
 public:
  Draft(DhcpKind kind, std::string_view identifier, uint32_t leased_address) {
    writer_.bytes(dhcp_header(identifier, leased_address).substr(0, kOptionsAt));
    writer_.number<uint8_t>(kKind).number<uint8_t>(1).number<uint8_t>(uint8_t(kind));
  }

  Draft& add(uint8_t code, uint32_t value) {
    writer_.number<uint8_t>(code).number<uint8_t>(4).number<uint32_t>(value);
    return *this;
  }

  Draft& add_largest_message() {
    writer_.number<uint8_t>(kLargestMessage).number<uint8_t>(2).number<uint16_t>(htons(2048));
    return *this;
  }

  std::string finish(std::string_view identifier) {
    writer_.number<uint8_t>(kIdentifier).number<uint8_t>(uint8_t(identifier.size() + 1)).number<uint8_t>(0);
    writer_.bytes(identifier).number<uint8_t>(kEnd);
    std::string message = writer_.take();
    message.resize(CLSDHCP_MESSAGE_SIZE);
    return message;
  }

 private:
  WireWriter writer_;
};

}  // namespace

std::string dhcp_header(std::string_view identifier, uint32_t leased_address) {
  constexpr std::string_view kMagic = "\x63\x82\x53\x63";
  constexpr uint16_t kAnswerByBroadcast = 0x8000;
  WireWriter header;
  header.number<uint8_t>(1).number<uint8_t>(1).number<uint8_t>(6).number<uint8_t>(0);
  header.number<uint32_t>(transaction_number()).number<uint16_t>(0);
  header.number<uint16_t>(htons(kAnswerByBroadcast));
  header.number<uint32_t>(leased_address).number<uint32_t>(leased_address).zeros(4 + 4 + 16);
  const std::string_view name = identifier.size() <= kNameSize ? identifier : "";
  header.bytes(name).zeros(kNameSize - name.size() + 128).bytes(kMagic);
  return header.zeros(CLSDHCP_MESSAGE_SIZE - header.size()).take();
}

std::string discover_message(std::string_view identifier) {
  return Draft(DhcpKind::discover, identifier, 0).add_largest_message().finish(identifier);
}

std::string request_message(std::string_view identifier, const Lease& offered) {
  return Draft(DhcpKind::request, identifier, 0)
      .add(kRequestedAddress, offered.address)
      .add(kServer, offered.server)
      .finish(identifier);
}

std::string renew_message(std::string_view identifier, const Lease& leased) {
  return Draft(DhcpKind::request, identifier, leased.address)
      .add(kRequestedAddress, leased.address)
      .add(kServer, leased.server)
      .finish(identifier);
}

std::string release_message(std::string_view identifier, const Lease& leased) {
  return Draft(DhcpKind::release, identifier, leased.address).add(kServer, leased.server).finish(identifier);
}

uint32_t DhcpReader::transaction() const {
  return WireReader(message_.substr(kTransactionAt)).number<uint32_t>();
}

bool DhcpReader::is(DhcpKind kind) const { return uint8_t(option(kKind)) == uint8_t(kind); }

Lease DhcpReader::lease() const {
  const uint32_t address = WireReader(message_.substr(kOfferedAt)).number<uint32_t>();
  return {address, option(kServer), option(kSubnetMask), option(kLeaseTime)};
}

uint32_t DhcpReader::option(uint8_t wanted) const {
  WireReader options(message_.substr(kOptionsAt));
  while (!options.at_end()) {
    const auto code = options.number<uint8_t>();
    if (code == kPad) continue;
    if (code == kEnd || options.at_end()) break;
    const size_t length = options.number<uint8_t>();
    const std::string_view value = options.bytes(std::min(length, options.left()));
    if (code != wanted) continue;
    uint32_t number = 0;
    std::memcpy(&number, value.data(), std::min(value.size(), sizeof number));
    return number;
  }
  return 0;
}

bool is_local(const Lease& offered, const char* local_address) {
  in_addr local;
  if (::inet_pton(AF_INET, local_address, &local) != 1) return false;
  return (offered.address & offered.subnet_mask) == (local.s_addr & offered.subnet_mask);
}

}  // namespace qvx::net

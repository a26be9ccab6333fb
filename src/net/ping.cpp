// Whether a host answers an ICMP echo request.

#include <arpa/inet.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

#include "base/exception_layer.h"
#include "net/address.h"
#include "platform/datagram.h"
#include "platform/name_lookup.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsd.h"
#include "qvx/clsicmp.h"
#include "qvx/clsk_thr.h"

using namespace qvx;

namespace {

// clsicmp_ping returns these numbers to its callers. kSilent means that the wait ended without an
// accepted reply; the values above it name the step that failed.
enum : uint32_t {
  kAnswered = 0,
  kSilent = 1,
  kNoSocket = 2,
  kUnknownHost = 4,
  kNotSent = 5,
  kWaitFailed = 6,
  kFailed = 7
};

constexpr uint8_t kEchoReply = 0, kEchoRequest = 8;
constexpr std::chrono::milliseconds kLimit{1000};

// Thrown by the steps of a ping and caught in clsicmp_ping, which records the step and returns the
// result.
struct Refusal {
  uint32_t result;
  std::string step;
};

// Keeps the low 16 bits, as the field in the message is that wide: process 70000 uses 4464.
// Requests and replies are matched by this value.
uint16_t identifier() { return uint16_t(::getpid()); }

/// The sum that is 0 over a message which holds it.
uint16_t checksum(std::string_view bytes) {
  uint32_t sum = 0;
  // Adds up 16-bit words, then folds the carries back in and inverts. The words 0xF000 and 0x2000
  // give 0x11000, folded 0x1001, inverted 0xEFFE. The request has an even length of 48 bytes, so
  // no odd byte is left over.
  for (WireReader words(bytes); !words.at_end();) sum += words.number<uint16_t>();
  while (sum >> 16) sum = (sum & 0xFFFF) + (sum >> 16);
  return uint16_t(~sum);
}

std::string echo_request() {
  constexpr size_t kChecksumAt = 2;
  WireWriter request;
  request.number<uint8_t>(kEchoRequest).number<uint8_t>(0).number<uint16_t>(0);
  request.number<uint16_t>(identifier()).number<uint16_t>(0);
  request.number<int64_t>(std::clock()).bytes(std::string(32, '\x50'));
  // The sum has to be taken while its own field is still 0, and is put in place afterwards.
  request.patch<uint16_t>(kChecksumAt, checksum(request.bytes()));
  return request.take();
}

/// Whether a datagram, with its IP header, answers a request of this process. Says why not.
bool is_answer(std::string_view datagram, const char* host) {
  // The low four bits of the first byte give the IP header's length in units of four bytes: 0x45
  // means 20. Eight more bytes must follow, so that the reads below stay within the ICMP header.
  const size_t header = datagram.empty() ? 0 : (datagram[0] & 0x0F) * size_t(4);
  if (header + 8 > datagram.size()) {
    clsdprintft(nullptr, 0, "clsicmp_pingdecode recvd too few bytes from %s", host);
    return false;
  }
  WireReader message(datagram.substr(header));
  const auto type = message.number<uint8_t>();
  if (type != kEchoReply) {
    clsdprintft(nullptr, 0, "clsicmp_pingdecode non-echo type %d recvd", type);
    return false;
  }
  // Skips the code and the checksum to reach the identifier. A raw socket also gets replies meant
  // for other processes, and the identifier tells them apart.
  message.skip(3);
  if (message.number<uint16_t>() != identifier()) {
    clsdprintft(nullptr, 0, "clsicmp_pingdecode recvd other process's packet");
    return false;
  }
  clsdprintft(nullptr, 0, "clsicmp_pingdecode recvd from %s Response type %d", host, type);
  return true;
}

struct Sender {
  Origin origin;
  Socket socket;
};

Sender sender_at(const char* source) try {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  // The source has to be an IPv4 address in digits. A null, a host name or an IPv6 address ends as
  // kNoSocket, just like a socket that can't be opened or bound.
  const bool is_address = source && ::inet_pton(AF_INET, source, &address.sin_addr) == 1;
  const std::optional<Origin> origin = is_address ? origin_at(address.sin_addr) : std::nullopt;
  if (!origin) throw Refusal{kNoSocket, "zelkEndpoint Creation failed"};
  Socket socket = Socket::open(SOCK_RAW, IPPROTO_ICMP);
  socket.bind(address);
  return {*origin, std::move(socket)};
} catch (const std::system_error&) {
  throw Refusal{kNoSocket, "zelkEndpoint Creation failed"};
}

sockaddr_in address_of(const char* host) {
  // The host passes two tests with different results: one that can't be looked up gives
  // kUnknownHost, while one that can but that parse_address doesn't read as IPv4 gives kFailed.
  if (!host || NameLookup(host, AF_INET).error != 0) throw Refusal{kUnknownHost, "zelkResolve API failed"};
  const auto record = net::parse_address(host);
  if (!record || record->type != CLSINET_IPV4) {
    clsdprintft(nullptr, 0, "clsinet_StrToAddr() Error %s ecode %d", host, int(clsretInvalidArgument));
    throw Refusal{kFailed, format("clsinet_StrToAddr %s failed with %d", host, int(clsretInvalidArgument))};
  }
  sockaddr_in address{};
  address.sin_family = AF_INET;
  std::memcpy(&address.sin_addr, record->address, sizeof address.sin_addr);
  return address;
}

uint32_t record(const Refusal& refusal, const char* function = "clsicmp_ping") {
  if (const StartedLayer layer; layer)
    clskThrRecordPrintf("clsicmp_clsk_err", nullptr, function, "", "%s", refusal.step.c_str());
  return refusal.result;
}

uint32_t ping(const char* source, const char* host) {
  const auto [origin, socket] = sender_at(source);
  const sockaddr_in destination = address_of(host);
  if (send_datagram(socket, echo_request(), destination, origin) != 0)
    throw Refusal{kNotSent, "zelkSend API failed"};

  bool is_understood = true;
  std::array<char, 1024> buffer;
  // One deadline covers the whole loop, so unrelated datagrams don't prolong the wait.
  const Deadline deadline = Deadline::after(kLimit);
  while (const auto datagram = receive_datagram(socket, buffer, deadline)) {
    const bool is_from_host = datagram->sender.sin_addr.s_addr == destination.sin_addr.s_addr;
    if (is_from_host && is_answer(datagram->bytes, host)) return kAnswered;
    // Turns false once the host itself sends something that is no answer; datagrams from others
    // don't count. That only adds an error record below, and the result is still kSilent.
    is_understood = is_understood && !is_from_host;
    if (deadline.passed()) break;  // whoever sends without a pause
  }
  if (!is_understood)
    record({kFailed, format("ICMP Ping response decode failed %d", int(kFailed))}, "clsicmp_pingdecode");
  return kSilent;
}

}  // namespace

uint32_t clsicmp_ping(const char* source, const char* destination) {
  clsdprintft(nullptr, 0, "ICMP Ping from %s to %s", source ? source : "", destination ? destination : "");
  // Empties the thread's error stack, so that what is found there afterwards belongs to this ping.
  if (const StartedLayer layer; layer) clskThrClear();
  try {
    return ping(source, destination);
  } catch (const Refusal& refusal) {
    return record(refusal);
  } catch (const std::system_error&) {
    // sender_at turns its own system errors into refusals, so one that arrives here comes from a
    // later step.
    return record({kWaitFailed, "zelkWait API failed"});
  } catch (const std::bad_alloc&) {
    return record({kFailed, "zelkContext Creation failed"});
  }
}

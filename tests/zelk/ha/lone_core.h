#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "net/address.h"
#include "platform/text.h"
#include "zelk/ha/core.h"

namespace qvx::zelk::ha {

/// The fields of a packet's header that tests set. The bytes are written here, not by the code under test.
struct HandwrittenHeader {
  uint32_t type = 0, sequence = 0, transmission = 0, last_sequence = 0, last_ack = 0, min_ack = 0,
           send_time = 0, echo_time = 0;
  uint64_t to = 0, from = 0;
  uint16_t fragment_message = 0, fragment_count = 0, fragment_length = 0, fragment = 0;
  uint32_t flags = 0;
};

inline std::string little(uint64_t value, int bytes) {
  std::string text;
  for (; bytes > 0; --bytes, value >>= 8) text += char(value);
  return text;
}

inline std::string big(uint32_t value) {
  const std::string text = little(value, 4);
  return {text.rbegin(), text.rend()};
}

inline std::string field(const std::string& text, size_t size) {
  return text + std::string(size - text.size(), '\0');
}

inline std::string packet(const HandwrittenHeader& header, const std::string& body = {}) {
  return "bLHZ1gsM" + big(0x0B200000) + big(uint32_t(80 + body.size())) + big(header.type) +
         little(header.sequence, 4) + little(header.transmission, 4) + little(header.last_sequence, 4) +
         little(header.last_ack, 4) + little(header.min_ack, 4) + little(header.send_time, 4) +
         little(header.echo_time, 4) + little(header.to, 8) + little(header.from, 8) +
         little(header.fragment_message, 2) + little(header.fragment_count, 2) +
         little(header.fragment_length, 2) + little(header.fragment, 2) + little(header.flags, 4) +
         little(0, 4) + body;
}

/// Bytes as people can compare them: "4 x 00" stands for a run.
inline std::string readable(const std::string& bytes) {
  std::string text;
  for (size_t begin = 0, end; begin < bytes.size(); begin = end) {
    end = std::min(bytes.find_first_not_of(bytes[begin], begin), bytes.size());
    const unsigned byte = uint8_t(bytes[begin]);
    text += end - begin == 1 ? format("%02x ", byte) : format("(%u x %02x) ", unsigned(end - begin), byte);
  }
  return text;
}

inline std::string establish_body(const std::string& from_host, const std::string& to_host,
                                  const std::string& cluster = "guid") {
  return field("ha", 256) + field("ha", 256) + field(from_host, 256) + field(to_host, 256) +
         field(cluster, 49) + std::string(7, '\0');
}

/// The layer of host "alpha" in bootstrap mode, with one network and a clock that stands still. The test is
/// the rest of the world.
class LoneCore final : public Outside {
 public:
  static constexpr uint64_t kInstance = 0x1111111100000000;

  LoneCore() {
    core.add_local({address("10.0.0.1"), address("10.0.0.0"), address("255.255.255.0"), "eth0", {}});
  }

  static Address address(const std::string& text) { return *net::parse_address(text); }

  std::optional<Sockets> open(LocalId, const Interface&) override {
    return Sockets{address("10.0.0.1:1000"), {address("224.0.0.251:42424")}};
  }
  void close(LocalId) override {}
  bool send(LocalId, const Address& to, std::string_view header, std::string_view body) override {
    sent.emplace_back(net::to_text(to), std::string(header).append(body));
    return true;
  }
  EndpointId accept(EndpointId) override { return has_group ? ++last_accepted_ : 0; }

  /// A packet arrives from host "beta", or another.
  void hear(const std::string& datagram, const std::string& from = "10.0.0.2:2000") {
    core.received({datagram.data(), datagram.size()}, 1, address(from), now);
  }

  void submit(Request request) { core.submit(std::move(request), now); }

  /// What goes out now.
  std::vector<std::string> take_sent() {
    while (core.due() <= now) core.tick(now);
    std::vector<std::string> packets;
    for (auto& [to, datagram] : std::exchange(sent, {})) packets.push_back(std::move(datagram));
    return packets;
  }

  /// The other host says that it knows this one, which calls their record `own`.
  void establish(uint64_t own, uint64_t other, const std::string& host = "beta") {
    hear(packet({.type = 4, .sequence = 1, .min_ack = 1, .to = own, .from = other},
                establish_body(host, "alpha")));
  }

  uint32_t numbers = 0;
  bool has_group = true;  ///< that takes connections
  Millis now = 5000;
  std::vector<std::pair<std::string, std::string>> sent;
  HaCore core{Home{Work(LibraryContext::silent()), "alpha", "ha", "guid", true, Timers(), *this,
                   [this] { return ++numbers * 0x11111111; }}};

 private:
  EndpointId last_accepted_ = 1000;
};

}  // namespace qvx::zelk::ha

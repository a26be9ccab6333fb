// Datagrams of another host, from the packet's header to the events for an endpoint's owner.

#include <algorithm>
#include <cstdlib>
#include <string>

#include "net/address.h"
#include "zelk/ha/core.h"

using namespace qvx;
using namespace qvx::zelk;
using namespace qvx::zelk::ha;

namespace {

constexpr EndpointId kListener = 1, kFirstAccepted = 2;
constexpr uint64_t kPeer = 0xbbbb000000000001;

/// Nobody guesses it, so a greeting in the name of this very host, which ends the process, doesn't come up.
const std::string kCluster = "5c0e9d4e7a1b4c3f9b8e2d6a7f1c0b93";

Address address(const char* text) { return *net::parse_address(text); }

class Host final : public Outside {
 public:
  Host() {
    core.add_local({address("10.0.0.1"), address("10.0.0.0"), address("255.255.255.0"), {}, {}});
    core.submit({Request::kEnter, kListener}, now);
    core.submit({Request::kListen, kListener, 0, {}, "p"}, now);
    PacketHeader header{};
    header.type = PacketType::establish;
    header.sequence = header.min_ack = 1;
    header.to = own;
    receive(header, to_wire(Greeting{"ha", "ha", "other", "host", kCluster}));
  }

  std::optional<Sockets> open(LocalId, const Interface&) override {
    return Sockets{address("10.0.0.1:1"), {address("224.0.0.251:42424")}};
  }
  void close(LocalId) override {}
  bool send(LocalId, const Address&, std::string_view, std::string_view) override { return true; }
  EndpointId accept(EndpointId) override { return ++last_accepted; }

  void receive(PacketHeader header, std::string_view body) {
    header.from = kPeer;
    const HeaderBytes bytes = to_wire(header, body.size());
    receive(std::string(bytes.data(), bytes.size()).append(body));
  }

  void receive(const std::string& datagram) {
    core.received(datagram, 1, address("10.0.0.2:2"), now);
    for (int ticks = 0; core.due() <= now; ++ticks) {
      if (ticks == 100) std::abort();
      core.tick(now);
    }
    for (const Event& event : core.take_events()) {
      if (event.type == Event::kAccept) core.submit({Request::kAccept, event.accepted}, now);
      if (event.type == Event::kReceive && event.data().size() > event.body.size()) std::abort();
    }
  }

  Millis now = 1000;
  uint32_t numbers = 0;
  const uint64_t own = 0x100000002;
  EndpointId last_accepted = kFirstAccepted - 1;
  HaCore core{Home{Work(LibraryContext::silent()), "host", "ha", kCluster, true, Timers(), *this,
                   [this] { return ++numbers; }}};
};

}  // namespace

/// The input is a row of packets: a byte each for type, flags, sequence number, time and length, and the
/// body. A type of 0 stands for a datagram without a sound header.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  Host host;
  Sequence sequence = 1;
  for (std::string_view rest(data, size); rest.size() >= 5;) {
    const auto byte = [&](size_t at) { return uint8_t(rest[at]); };
    PacketHeader header{};
    header.type = PacketType(byte(0) % 16);
    header.flags = byte(1) & 7;
    header.fragment_message = byte(1) >> 6;
    header.fragment = byte(1) >> 3 & 7;
    header.fragment_count = 4;
    header.sequence = byte(2) & 0x80 ? sequence + byte(2) - 0x80 : ++sequence;
    header.min_ack = byte(2) & 0x40 ? header.sequence : 0;
    header.last_sequence = byte(3) & 15;
    header.to = host.own;
    host.now += byte(3) >> 4 << (byte(3) >> 4);
    const std::string_view body = rest.substr(5, byte(4));
    header.fragment_length = uint16_t(body.size());
    if (header.type == PacketType(0)) {
      host.receive(std::string(body));
    } else {
      host.receive(header, body);
    }
    rest.remove_prefix(5 + body.size());
  }
  return 0;
}

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "qvx/clsinet_addr.h"
#include "zelk/core/work.h"

namespace qvx::zelk::ha {

// What travels between two hosts: one datagram is one packet, a header of 80 bytes and a body.

using Address = clsinet_addr;

/// A place in the stream of packets to one peer. Counts up for ever and leaves out 0, which means "none".
using Sequence = uint32_t;

constexpr Sequence following(Sequence number) { return number == UINT32_MAX ? 1 : number + 1; }

/// Whether `a` comes before `b`, also when the counter has begun anew between them.
constexpr bool precedes(Sequence a, Sequence b) { return int32_t(a - b) < 0; }

enum class PacketType : uint32_t {
  send = 1,  ///< a message, or a fragment of one
  ack = 3,
  establish = 4,
  interface_request = 7,
  interface_update = 8,
};

/// Lies in memory as it travels, but for the first five words, which are big-endian there.
struct PacketHeader {
  enum Flag : uint32_t {
    kWantsAck = 1,
    kInterfacesChanged = 2,  ///< the receiver should ask for the list of them again
    kFragment = 4,
  };

  uint32_t magic[2];
  uint32_t version;
  uint32_t length;  ///< of the whole packet
  PacketType type;
  Sequence sequence;
  uint32_t transmission;   ///< counts all packets to this peer
  Sequence last_sequence;  ///< all packets up to this one have arrived
  Sequence last_ack;       ///< what the sender knows of the receiver's last_sequence
  Sequence min_ack;        ///< nothing below is sent again
  uint32_t send_time;      ///< a millisecond tick
  uint32_t echo_time;      ///< the receiver's send_time, put forward by the time that it lay here; or 0
  uint64_t to, from;       ///< what each calls its record of the other; `to` is 0 until it is known
  uint16_t fragment_message;
  uint16_t fragment_count;
  uint16_t fragment_length;
  uint16_t fragment;  ///< counts from 1
  uint32_t flags;
  uint32_t reserved;
};
static_assert(sizeof(PacketHeader) == 80);

constexpr size_t kMostData = 10240 - sizeof(PacketHeader);  ///< in one packet

/// In one that every network carries in one piece: with the headers of IP and UDP it has 1280 bytes. Where a
/// piece of a larger one gets lost, the others stay in the receiver's kernel for half a minute, and when
/// their room is full it takes no more packets in pieces from anybody.
constexpr size_t kWholePacket = 1280 - 28;
constexpr size_t kWholeData = kWholePacket - sizeof(PacketHeader);

using HeaderBytes = std::array<char, sizeof(PacketHeader)>;

/// Fills in magic, version and length.
HeaderBytes to_wire(PacketHeader header, size_t body_size);

/// A received packet. The body lies in the datagram.
struct Packet {
  PacketHeader header;
  std::string_view body;
};

/// Refuses what is no packet, or shorter than its type needs. An unknown type passes.
Packet read_packet(const Work& work, std::string_view datagram, const Address& sender);

/// The body of an Establish.
struct Greeting {
  std::string_view from_name, to_name, from_host, to_host, cluster;
};
std::string to_wire(const Greeting& greeting);
Greeting read_greeting(const Work& work, std::string_view body);

/// An entry of the list in an InterfaceUpd.
struct InterfaceText {
  static constexpr size_t kMost = 31;  ///< letters of each text

  bool fits() const { return address.size() <= kMost && subnet.size() <= kMost && mask.size() <= kMost; }

  std::string address, subnet, mask;
};
std::string to_wire(const std::vector<InterfaceText>& interfaces);
std::vector<InterfaceText> read_interfaces(std::string_view body);

}  // namespace qvx::zelk::ha

/*
 * Translates packets between memory and the wire: the header, the greeting in an establish and the
 * list in an interface update. `read_packet` comes first on the receiving side, since its checks
 * of the body's size are what `read_greeting` and `read_interfaces` build on. What it returns, and
 * the texts of a greeting, are views into the datagram, so the buffer must stay unchanged while
 * they are in use.
 */
#include "zelk/ha/packet.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "net/address.h"
#include "platform/wire.h"
#include "zelk/core/failure.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {
namespace {

// The first letter lands in the lowest byte: "ZHLb" gives 0x624C485A. After `swap_words` on a
// little-endian machine the letters therefore travel last first, as "bLHZ".
constexpr uint32_t word_of(const char (&letters)[5]) {
  return uint32_t(letters[0]) | uint32_t(letters[1]) << 8 | uint32_t(letters[2]) << 16 |
         uint32_t(letters[3]) << 24;
}
constexpr uint32_t kMagic[2] = {word_of("ZHLb"), word_of("Msg1")};
constexpr uint32_t kVersion = 0x0B200000;

// A greeting body has 1160 - 80 = 1080 bytes. Four names and the cluster take 4 * 256 + 49 = 1073
// of them, and the other 7 are zeros.
constexpr size_t kNameSize = 256, kClusterSize = 49, kGreetingSize = 1160 - sizeof(PacketHeader);
constexpr size_t kAddressSize = InterfaceText::kMost + 1, kInterfaceSize = 3 * kAddressSize;

// Swapping twice restores the words, so the same function serves both directions. The fields
// behind `type` are left as they are.
void swap_words(PacketHeader& header) {
  for (uint32_t* const word : {&header.magic[0], &header.magic[1], &header.version, &header.length})
    *word = __builtin_bswap32(*word);
  header.type = PacketType(__builtin_bswap32(uint32_t(header.type)));
}

/// The shortest body that can hold what its type promises.
uint64_t needed(const Packet& packet) {
  if (packet.header.type == PacketType::establish) return kGreetingSize;
  if (packet.header.type != PacketType::interface_update) return 0;
  // Too short even for the count: asking for four bytes makes the caller refuse the body before
  // anything is read from it.
  if (packet.body.size() < sizeof(uint32_t)) return sizeof(uint32_t);
  // The product is taken in 64 bits, as a large count from the sender would wrap around in 32 and
  // look small. Three entries need 4 + 3 * 96 = 292 bytes.
  return sizeof(uint32_t) + kInterfaceSize * uint64_t(WireReader(packet.body).number<uint32_t>());
}

// Since fragments count from 1 and may not exceed the count, a `fragment_count` of 0 is refused as
// well.
bool is_sound_fragment(const Packet& packet) {
  const PacketHeader& header = packet.header;
  return header.fragment_length == packet.body.size() && header.fragment >= 1 &&
         header.fragment <= header.fragment_count;
}

}  // namespace

HeaderBytes to_wire(PacketHeader header, size_t body_size) {
  std::copy_n(kMagic, 2, header.magic);
  header.version = kVersion;
  header.length = uint32_t(sizeof header + body_size);
  swap_words(header);
  return std::bit_cast<HeaderBytes>(header);
}

Packet read_packet(const Work& work, std::string_view datagram, const Address& sender) {
  const auto from = [&] { return net::to_text(sender); };
  Packet packet;
  PacketHeader& header = packet.header;
  if (datagram.size() < sizeof header)
    refuse(work, zelkretFail, "partial header received, discarding len %u < hdr %u, from '%s'",
           unsigned(datagram.size()), unsigned(sizeof header), from().c_str());
  // Copied rather than cast, because the bytes of a datagram need not be aligned for a
  // `PacketHeader`.
  std::memcpy(&header, datagram.data(), sizeof header);
  swap_words(header);
  packet.body = datagram.substr(sizeof header);

  if (!std::equal(kMagic, kMagic + 2, header.magic))
    refuse(work, zelkretFail, "invalid message header hdr '%s' != expected '%s', from '%s'",
           magic_text(header.magic).c_str(), magic_text(kMagic).c_str(), from().c_str());
  if (header.length != datagram.size())
    refuse(work, zelkretFail, "invalid message length %u != hdr %u, from '%s'", unsigned(datagram.size()),
           header.length, from().c_str());
  if (header.version != kVersion)
    refuse(work, zelkretFail, "invalid message version 0x%x != version 0x%x, from '%s'", header.version,
           kVersion, from().c_str());

  const bool is_fragment = header.type == PacketType::send && header.flags & PacketHeader::kFragment;
  // The upper limit also bounds the list of an interface update: 10160 bytes hold at most 105
  // entries, so `read_interfaces` can't be made to allocate for more.
  if (packet.body.size() > kMostData || packet.body.size() < needed(packet) ||
      (is_fragment && !is_sound_fragment(packet)))
    refuse(work, zelkretFail, "invalid body of hdr %s, from '%s'", header_text(header).c_str(),
           from().c_str());
  return packet;
}

std::string to_wire(const Greeting& greeting) {
  WireWriter body;
  // Names are cut to 255 bytes, and the cluster to 48, so that a zero always ends the field;
  // `read_greeting` refuses a field without one.
  for (const std::string_view name :
       {greeting.from_name, greeting.to_name, greeting.from_host, greeting.to_host})
    body.text_field(name.substr(0, kNameSize - 1), kNameSize);
  body.text_field(greeting.cluster.substr(0, kClusterSize - 1), kClusterSize);
  return body.zeros(kGreetingSize - body.size()).take();
}

Greeting read_greeting(const Work& work, std::string_view body) {
  WireReader reader(body);
  Greeting greeting;
  const auto read = [&](std::string_view& text, size_t size) {
    text = reader.text_field(size);
    // A text as long as its whole field means that no zero was found in it.
    if (text.size() == size) refuse(work, zelkretFail, "a name in an establish has no end");
  };
  for (std::string_view* const name :
       {&greeting.from_name, &greeting.to_name, &greeting.from_host, &greeting.to_host})
    read(*name, kNameSize);
  read(greeting.cluster, kClusterSize);
  return greeting;
}

std::string to_wire(const std::vector<InterfaceText>& interfaces) {
  WireWriter body;
  body.number<uint32_t>(uint32_t(interfaces.size()));
  for (const InterfaceText& entry : interfaces) {
    // Nothing is cut here, unlike in a greeting. `InterfaceText::fits` tells whether each text
    // leaves room for its final zero in the 32 bytes.
    for (const std::string* const text : {&entry.address, &entry.subnet, &entry.mask})
      body.text_field(*text, kAddressSize);
  }
  // There is always room for one entry, and four bytes behind the last.
  return body.zeros(interfaces.empty() ? kInterfaceSize + 4 : 4).take();
}

std::vector<InterfaceText> read_interfaces(std::string_view body) {
  WireReader reader(body);
  // Takes the count as it stands, so the body must have passed `read_packet` as an interface
  // update.
  std::vector<InterfaceText> interfaces(reader.number<uint32_t>());
  for (InterfaceText& entry : interfaces) {
    for (std::string* const text : {&entry.address, &entry.subnet, &entry.mask})
      *text = reader.text_field(kAddressSize);
  }
  return interfaces;
}

}  // namespace qvx::zelk::ha

/*
 * Makes readable trace lines of packet headers, messages and identifiers. `header_text` and
 * `message_text` put theirs together from the smaller texts: `name_text` looks types up in the two
 * tables, and `id_text` writes identifiers. Nothing here keeps state, and each function returns a
 * string of its own.
 */
#include "zelk/ha/texts.h"

#include <cstring>
#include <iterator>

#include "platform/text.h"
#include "zelk/ha/message.h"
#include "zelk/ha/packet.h"

namespace qvx::zelk::ha {
namespace {

// In the order of their values. Some exist only for peers that change the type of what they received.
constexpr const char* kPacketTypes[] = {
    "zelkhaHdrTypeInvalid",      "zelkhaHdrTypeSend",         "zelkhaHdrTypeRecv",
    "zelkhaHdrTypeAck",          "zelkhaHdrTypeEstablish",    "zelkhaHdrTypeRecvEstablish",
    "zelkhaHdrTypeEstablishAck", "zelkhaHdrTypeInterfaceReq", "zelkhaHdrTypeInterfaceUpd",
    "zelkhaHdrTypeRecvInfReq",   "zelkhaHdrTypeRecvInfUpd",   "zelkhaHdrTypeMax"};
// The index is the value of the type, so a new name must go to the place of its number, with the
// names behind it still in theirs.
constexpr const char* kMessageTypes[] = {"zelkhaMsgTypeInvalid",       "zelkhaMsgTypeSend",
                                         "zelkhaMsgTypeSendTo",        "zelkhaMsgTypeConnect",
                                         "zelkhaMsgTypeConnectAck",    "zelkhaMsgTypeDisconnect",
                                         "zelkhaMsgTypeDisconnectAck", "zelkhaMsgTypeMax"};

// The length comes from the array itself, so the bound follows the table. With the 8 message
// types, 7 gives "zelkhaMsgTypeMax (7)", while 8 and more get the fallback, which still shows the
// number.
template <size_t count>
std::string name_text(const char* const (&names)[count], uint32_t value) {
  return format("%s (%u)", value < count ? names[value] : "(uknown)", value);
}

// A view needn't end with a zero, but `%s` reads up to one; hence the copy.
std::string text_of(std::string_view view) { return std::string(view); }

}  // namespace

// Zeros in front are kept: 0x100000002 gives "00000001-00000002".
std::string id_text(uint64_t id) { return format("%08x-%08x", uint32_t(id >> 32), uint32_t(id)); }

// 0x12345678 and 0x9abcdef0 give "1234-5678-9abc-def0".
std::string unique_name(uint32_t high, uint32_t low) {
  return format("%04x-%04x-%04x-%04x", high >> 16, high & 0xffff, low >> 16, low & 0xffff);
}

// Reads two words, so `words` must point to at least 8 bytes. The characters come in the order of
// memory, the numbers in that of their value, so on little-endian machines the two look reversed.
std::string magic_text(const uint32_t* words) {
  std::string text(8, '\0');
  std::memcpy(text.data(), words, text.size());
  for (char& letter : text) letter = is_printable(letter) ? letter : '.';
  return text + format(" (%08x %08x)", words[0], words[1]);
}

std::string packet_type_text(uint32_t type) { return name_text(kPacketTypes, type); }
std::string message_type_text(uint32_t type) { return name_text(kMessageTypes, type); }

// The strings made for the arguments live until `format` has returned, so their `c_str()` may be
// used here but not kept.
std::string header_text(const PacketHeader& header) {
  return format(
      "%p { len %u, seq %u, type %s, lastSeq %u, lastAck %u, minAck %u, flags 0x%x, srcLuid %s, dstLuid %s, "
      "msgId %u }",
      static_cast<const void*>(&header), header.length, header.sequence,
      packet_type_text(uint32_t(header.type)).c_str(), header.last_sequence, header.last_ack, header.min_ack,
      header.flags, id_text(header.from).c_str(), id_text(header.to).c_str(), header.transmission);
}

std::string message_text(const Message& message) {
  const std::string start = format("%p { type %s, ", static_cast<const void*>(&message),
                                   message_type_text(uint32_t(message.type)).c_str());
  const std::string from = id_text(message.from), to = id_text(message.to), cookie = id_text(message.cookie);
  const std::string from_port = text_of(message.from_port), to_port = text_of(message.to_port);
  // The message doesn't carry this length: it is one packet header, the head that belongs to the
  // type, and the data.
  const auto length = unsigned(sizeof(PacketHeader) + head_size(message.type) + message.data.size());
  switch (message.type) {
    case MessageType::send:
      return start + format("srcCid %s, dstCid %s, len %u, seqNo %u }", from.c_str(), to.c_str(), length,
                            message.sequence);
    case MessageType::send_to:
      return start + format("srcPort '%s', dstPort '%s', len %u, seqNo %u }", from_port.c_str(),
                            to_port.c_str(), length, message.sequence);
    case MessageType::connect:
      return start + format("srcPort '%s', dstPort '%s', srcCid %s, cookie %s }", from_port.c_str(),
                            to_port.c_str(), from.c_str(), cookie.c_str());
    case MessageType::connect_ack:
      return start + format("srcCid %s, dstCid %s, cookie %s port '%s' }", from.c_str(), to.c_str(),
                            cookie.c_str(), from_port.c_str());
    case MessageType::disconnect:
      return start + format("srcCid %s, dstCid %s }", from.c_str(), to.c_str());
  }
  // Reached by a type without a case above, such as 0. The line then ends right after the type.
  return start + "}";
}

}  // namespace qvx::zelk::ha

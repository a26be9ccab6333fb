/*
 * Turns the messages of endpoints into bytes and back. Each begins with its type and a data
 * offset, 8 bytes together, and goes on with fields that depend on the type. write_head() puts the
 * head of a data message into a buffer that has room for it, while to_wire() builds the other
 * messages whole. read_message() must take the fields in the order in which these two write them.
 */
#include "zelk/ha/message.h"

#include <cstring>

#include "platform/wire.h"
#include "zelk/core/failure.h"
#include "zelk/ha/packet.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {
namespace {

// 63 letters and the zero that ends them make a field of 64 bytes.
constexpr size_t kPortSize = kMostPort + 1;

WireWriter begin(const Message& message, uint32_t data_offset) {
  WireWriter head;
  head.number<uint32_t>(uint32_t(message.type)).number<uint32_t>(data_offset);
  return head;
}

void write_port(WireWriter& out, std::string_view port) {
  out.text_field(port.substr(0, kMostPort), kPortSize);
}

}  // namespace

void write_head(std::string& buffer, const Message& message) {
  // A Send has 8 bytes of type and offset and two ids of 8, so 24; a SendTo has two ports of 64
  // instead, so 136. The copy below takes this many bytes, so head_size() must match what is
  // written here.
  const size_t size = head_size(message.type);
  WireWriter head = begin(message, uint32_t(sizeof(PacketHeader) + size));
  if (message.type == MessageType::send) {
    head.number<EndpointId>(message.from).number<EndpointId>(message.to);
  } else {
    write_port(head, message.from_port);
    write_port(head, message.to_port);
  }
  std::memcpy(buffer.data(), head.bytes().data(), size);
}

std::string to_wire(const Message& message) {
  // These types carry no data, so their offset is 0 and read_message() makes no use of it.
  WireWriter out = begin(message, 0);
  if (message.type == MessageType::connect) {
    write_port(out, message.from_port);
    write_port(out, message.to_port);
    return out.number<EndpointId>(message.from).number<uint64_t>(message.cookie).take();
  }
  out.number<EndpointId>(message.from).number<EndpointId>(message.to);
  if (message.type == MessageType::connect_ack) {
    out.number<uint64_t>(message.cookie);
    write_port(out, message.from_port);
  }
  return out.take();
}

Message read_message(const Work& work, std::string_view body) try {
  WireReader reader(body);
  Message message;
  message.type = MessageType(reader.number<uint32_t>());
  const auto offset = reader.number<uint32_t>();
  const auto read_port = [&](std::string_view& port) {
    port = reader.text_field(kPortSize);
    if (port.size() == kPortSize) throw WireError("a port has no end");
  };
  switch (message.type) {
    case MessageType::send:
    case MessageType::send_to:
      if (message.type == MessageType::send) {
        message.from = reader.number<EndpointId>();
        message.to = reader.number<EndpointId>();
      } else {
        read_port(message.from_port);
        read_port(message.to_port);
      }
      // Tested first because the subtraction below is unsigned and would wrap round. For a Send,
      // an offset of sizeof(PacketHeader) + 24 skips nothing, and one of sizeof(PacketHeader) + 32
      // skips 8 bytes.
      if (offset < sizeof(PacketHeader) + reader.position()) throw WireError("data begin too early");
      reader.skip(offset - sizeof(PacketHeader) - reader.position());
      message.data = body.substr(reader.position());
      return message;
    case MessageType::connect:
      read_port(message.from_port);
      read_port(message.to_port);
      message.from = reader.number<EndpointId>();
      message.cookie = reader.number<uint64_t>();
      return message;
    case MessageType::connect_ack:
    case MessageType::disconnect:
      message.from = reader.number<EndpointId>();
      message.to = reader.number<EndpointId>();
      if (message.type == MessageType::disconnect) return message;
      message.cookie = reader.number<uint64_t>();
      read_port(message.from_port);
      return message;
  }
  // Reached by a type that no case knows, since the cast above accepts any number.
  refuse(work, zelkretFail, "unrecognized recv type msg %s",
         message_type_text(uint32_t(message.type)).c_str());
} catch (const WireError& error) {
  refuse(work, zelkretFail, "broken upper message: %s", error.what());
}

}  // namespace qvx::zelk::ha

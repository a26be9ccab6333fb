/*
 * Converts a Message to the bytes that are sent and back, and prints such bytes for debugging.
 * Encoding writes a frame of 48 bytes, a header of 92 bytes and the body, and fills in the two
 * lengths at the end, when they are known. Decoding checks the header before it reads the body,
 * and both directions walk nested containers by recursion. The read and write functions must keep
 * the same field order, since the fields carry no names.
 */
#include <algorithm>
#include <limits>

#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsc.h"
#include "resapi/message.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

// A message is the header of the message layer, a header of its own and the body: one container. Numbers have
// 32 bits, texts are their length and their bytes.

constexpr std::string_view kContainer = "Container";
constexpr std::string_view kText = "TextMessage";
constexpr std::string_view kFrameMark = "QZ";
constexpr uint8_t kVersion[4] = {11, 2, 2, 0};
constexpr size_t kFrameSize = sizeof(clscmsghdr);
constexpr size_t kTypeNameSize = 80;
// The frame has 48 bytes, followed by kind, type length, the type name field and body length: 48 +
// 4 + 4 + 80 + 4 = 140.
constexpr size_t kHeaderSize = 140;
constexpr int kDeepestNesting = 64;
static_assert(kFrameSize == 48);

/// What stands between the frame and the body.
struct Header {
  uint32_t kind;
  uint32_t type_length;
  std::string_view type_name;
  uint32_t body_length;
};

Header read_header(WireReader& reader) {
  reader.skip(kFrameSize);
  // The braces matter: a braced list is evaluated from left to right, so the fields are read in
  // the order in which they lie in the message. Arguments in parentheses would have no such order.
  return {reader.number<uint32_t>(), reader.number<uint32_t>(), reader.text_field(kTypeNameSize),
          reader.number<uint32_t>()};
}

void write_text(WireWriter& writer, std::string_view text) {
  if (text.size() > std::numeric_limits<uint32_t>::max())
    throw std::length_error("text is too long to be sent");
  writer.number<uint32_t>(uint32_t(text.size())).bytes(text);
}

// The number of attributes comes before the name of the container. Each attribute is then its key,
// the word for its type and its value, and a nested container is written in place as the value.
void write_container(WireWriter& writer, const Message& container) {
  writer.number<uint32_t>(uint32_t(container.attributes.size()));
  write_text(writer, container.name);
  for (const Attribute& attribute : container.attributes) {
    write_text(writer, attribute.key);
    if (const Message* const nested = attribute.container()) {
      write_text(writer, kContainer);
      write_container(writer, *nested);
    } else {
      write_text(writer, kText);
      write_text(writer, *attribute.text());
    }
  }
}

std::string_view read_text(WireReader& reader) { return reader.bytes(reader.number<uint32_t>()); }

Message read_container(WireReader& reader, int depth) {
  // The depth starts at 1, so 64 levels are read and the next one throws. This bounds the
  // recursion, whose depth the input decides.
  if (depth > kDeepestNesting) throw WireError("containers are nested too deeply");
  constexpr size_t kSmallestAttribute = 8;  // an empty key and an empty type
  Message container;
  const uint32_t count = reader.number<uint32_t>();
  container.name = read_text(reader);
  // The count comes from the input and is not trusted for the allocation. With 80 bytes left no
  // more than 10 attributes can follow, so 10 is the most that is reserved, even if the count is
  // in the millions.
  container.attributes.reserve(std::min<size_t>(count, reader.left() / kSmallestAttribute));
  for (uint32_t i = 0; i < count; ++i) {
    Attribute& attribute = container.attributes.emplace_back();
    attribute.key = read_text(reader);
    const std::string_view type = read_text(reader);
    if (type == kText) {
      std::get<std::string>(attribute.value) = read_text(reader);
    } else if (type == kContainer) {
      attribute.value = read_container(reader, depth + 1);
    } else {
      container.attributes.pop_back();  // attributes of other types have no value
    }
  }
  return container;
}

}  // namespace

std::string encode(const Message& message) {
  WireWriter writer;
  writer.number<uint32_t>(0).bytes(kFrameMark).number<uint16_t>(0);
  for (const uint8_t part : kVersion) writer.number<uint8_t>(part);
  // Length, mark, a zero number and version take 12 bytes, so 36 zeros complete the frame.
  writer.zeros(kFrameSize - writer.size());
  writer.number<uint32_t>(0)
      .number<uint32_t>(uint32_t(kContainer.size()))
      .text_field(kContainer, kTypeNameSize);
  writer.number<uint32_t>(0);
  write_container(writer, message);

  if (writer.size() > std::numeric_limits<uint32_t>::max()) throw std::length_error("message is too long");
  // The total stands at the very start, the body length in the last 4 bytes of the header, at 136.
  // A container without name and attributes has a body of 8 bytes, which makes the two lengths 148
  // and 8.
  writer.patch<uint32_t>(0, uint32_t(writer.size()));
  writer.patch<uint32_t>(kHeaderSize - sizeof(uint32_t), uint32_t(writer.size() - kHeaderSize));
  return writer.take();
}

Message decode(std::string_view bytes) {
  WireReader reader(bytes);
  const Header header = read_header(reader);
  if (header.kind != 0) throw WireError("fixed kind fail");
  // The body must fill the rest of the input exactly; both missing and surplus bytes are refused.
  if (header.body_length != reader.left()) throw WireError("body has another length than announced");
  if (header.type_length >= kTypeNameSize || header.type_name.substr(0, header.type_length) != kContainer) {
    throw WireError("message is not a container");
  }
  return read_container(reader, 1);
}

void clsvorelmsgDump(const clsvorel_ctx* context, const char* label, std::string_view bytes) {
  constexpr size_t kBytesPerLine = 16;
  WireReader reader(bytes);
  const auto length = reader.number<uint32_t>();
  const auto type = reader.number<uint16_t>();
  const auto flags = reader.number<uint16_t>();
  const std::string_view version = reader.bytes(sizeof kVersion);
  // The first pass reads the fields of the frame, which read_header() skips. The second starts
  // again at the first byte and stops behind the header, so the data printed below is the body
  // alone.
  reader = WireReader(bytes);
  const Header header = read_header(reader);

  clsvorelDebugMsg(context, "%s:", label);
  clsvorelDebugMsg(context, "Fixed size: %5d type %04x flags %04x vers %d.%d %d.%d", int(length), type, flags,
                   version[0], version[1], version[2], version[3]);
  clsvorelDebugMsg(context, "  kind %d, typelen %d, typenm '%s', varlen %d", int(header.kind),
                   int(header.type_length), std::string(header.type_name).c_str(), int(header.body_length));
  clsvorelDebugMsg(context, "Data:\n");
  while (!reader.at_end()) {
    std::string numbers, characters;
    for (const char byte : reader.bytes(std::min(kBytesPerLine, reader.left()))) {
      numbers += format("%02x ", uint8_t(byte));
      characters += is_printable(byte) ? byte : '.';
    }
    // A full line needs 48 characters for its numbers and is widened to 51. Shorter lines are
    // filled up to the same width, which keeps the column of characters aligned.
    numbers.resize(3 * (kBytesPerLine + 1), ' ');
    clsvorelDebugMsg(context, "%s%s", numbers.c_str(), characters.c_str());
  }
}

}  // namespace qvx::resapi

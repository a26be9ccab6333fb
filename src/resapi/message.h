#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qvx/clsvorel.h"

namespace qvx::resapi {
struct Attribute;
}

/// A request, a progress message or a reply: a named container of attributes. The daemon sees their order.
struct clsvorelmsg {
  std::string name;
  std::vector<qvx::resapi::Attribute> attributes;

  /// Sets an attribute: in its place when the key is there already, else at the end.
  void set(std::string_view key, std::string_view text);
  void set(std::string_view key, clsvorelmsg nested);

  /// Sets the attribute that stands for a flag, or that announces another one.
  void set_tag(std::string_view name);
  void set_tagged(std::string_view key, std::string_view text);

  /// The first attribute's text; null when there is none of that key, or when it is a container.
  const std::string* text(std::string_view key) const;
  bool has_tag(std::string_view name) const;
};

namespace qvx::resapi {

using Message = clsvorelmsg;

struct Attribute {
  std::string key;
  std::variant<std::string, Message> value;

  const std::string* text() const { return std::get_if<std::string>(&value); }
  const Message* container() const { return std::get_if<Message>(&value); }
};

/// The whole message as it is sent. Throws std::length_error when it is longer than a message may be.
std::string encode(const Message& message);

/// Reads a received message. Throws WireError unless it is one, whole and well-formed.
Message decode(std::string_view bytes);

/// Traces the attributes, those of nested containers after the texts.
void clsvorelmsgPrint(const clsvorel_ctx* context, const Message& message);

/// Traces the header of an encoded message and the bytes behind it.
void clsvorelmsgDump(const clsvorel_ctx* context, const char* label, std::string_view bytes);

}  // namespace qvx::resapi

#pragma once

// Messages of the resource API as a daemon reads and writes them: a header, and a container of attributes. An
// attribute is a text or another container. Numbers have 32 bits; a text is its length and its bytes.

#include <cstring>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qvx/clsc.h"

struct MessageHeader {
  clscmsghdr frame = {};
  uint32_t kind = 0;
  uint32_t type_length = 9;
  char type[80] = "Container";
  uint32_t body_length = 0;
};
static_assert(sizeof(MessageHeader) == 140);

/// Builds a container. `bytes()` is what stands in a message.
class Container {
 public:
  explicit Container(std::string_view name) : name_(text(name)) {}

  void add(std::string_view key, std::string_view value) {
    add(text(key) + text("TextMessage") + text(value));
  }
  void add(std::string_view key, const Container& value) {
    add(text(key) + text("Container") + value.bytes());
  }

  std::string bytes() const { return number(count_) + name_ + attributes_; }

  std::string message() const {
    const std::string body = bytes();
    constexpr uint8_t kVersion[4] = {11, 2, 2, 0};
    MessageHeader header;
    std::memcpy(header.frame.version, kVersion, sizeof kVersion);
    header.frame.type = 0x5a51;
    header.body_length = uint32_t(body.size());
    header.frame.length = uint32_t(sizeof header + body.size());
    return std::string(reinterpret_cast<const char*>(&header), sizeof header) + body;
  }

 private:
  static std::string number(uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }
  static std::string text(std::string_view value) { return number(uint32_t(value.size())).append(value); }

  void add(const std::string& attribute) {
    attributes_ += attribute;
    ++count_;
  }

  std::string name_, attributes_;
  uint32_t count_ = 0;
};

/// What a request holds: its name, and its attributes. Throws when it isn't whole; status queries have only
/// texts.
struct Request {
  explicit Request(std::string_view message) : rest_(message) {
    take(sizeof(MessageHeader));
    const uint32_t count = number();
    name = text();
    for (uint32_t i = 0; i < count; ++i) {
      const std::string key(text());
      if (text() != "TextMessage") throw std::runtime_error(key + " is not a text");
      attributes[key] = text();
    }
  }

  std::string name;
  std::map<std::string, std::string> attributes;

 private:
  std::string_view take(size_t size) {
    if (size > rest_.size()) throw std::runtime_error("the message is cut off");
    const std::string_view taken = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return taken;
  }
  uint32_t number() {
    uint32_t value;
    std::memcpy(&value, take(sizeof value).data(), sizeof value);
    return value;
  }
  std::string_view text() { return take(number()); }

  std::string_view rest_;
};

#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

namespace qvx::resapi_test {

// Messages as a daemon writes them, put together without the library's own code.

inline std::string number(uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }
inline std::string text(const std::string& value) { return number(uint32_t(value.size())) + value; }

using Attributes = std::initializer_list<std::string>;

inline std::string container(const std::string& name, Attributes attributes) {
  std::string bytes = number(uint32_t(attributes.size())) + text(name);
  for (const std::string& attribute : attributes) bytes += attribute;
  return bytes;
}

inline std::string attribute(const std::string& key, const std::string& value) {
  return text(key) + text("TextMessage") + text(value);
}
inline std::string nested(const std::string& key, Attributes attributes) {
  return text(key) + text("Container") + container(key, attributes);
}

/// The fields that a broken message gets wrong.
struct Header {
  uint32_t kind = 0;
  std::string type_name = "Container";
  uint32_t type_length = 9;
  int body_length_error = 0;
};

inline std::string message_of(const std::string& body, const Header& header = {}) {
  std::string type_name = header.type_name;
  type_name.resize(80);
  return number(uint32_t(140 + body.size())) + "QZ" + std::string(2, '\0') + "\x0b\x02\x02" +
         std::string(37, '\0') + number(header.kind) + number(header.type_length) + type_name +
         number(uint32_t(int(body.size()) + header.body_length_error)) + body;
}

inline std::string message(const std::string& name, Attributes attributes) {
  return message_of(container(name, attributes));
}

}  // namespace qvx::resapi_test

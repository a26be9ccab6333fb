#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

namespace qvx {

static_assert(std::endian::native == std::endian::little, "wire numbers are copied as they lie in memory");

/// Thrown when a message holds less than its own lengths promise.
class WireError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Reads numbers and texts from bytes that someone else wrote. Never looks beyond them: throws WireError
/// instead. What it returns as a view lives as long as the bytes.
class WireReader {
 public:
  explicit WireReader(std::string_view bytes) : bytes_(bytes) {}
  WireReader(const void* bytes, size_t size) : bytes_(static_cast<const char*>(bytes), size) {}

  size_t left() const { return bytes_.size() - at_; }
  size_t position() const { return at_; }
  bool at_end() const { return left() == 0; }

  /// The next number, least significant byte first.
  template <class Number>
  Number number() {
    Number value;
    std::memcpy(&value, bytes(sizeof value).data(), sizeof value);
    return value;
  }

  std::string_view bytes(uint64_t size) {
    if (size > left()) throw WireError("message ends too early");
    const std::string_view result = bytes_.substr(at_, size_t(size));
    at_ += size_t(size);
    return result;
  }

  /// A field of fixed size that holds a text: up to its first zero byte, or all of it.
  std::string_view text_field(uint64_t size) {
    const std::string_view field = bytes(size);
    return field.substr(0, field.find('\0'));
  }

  void skip(uint64_t size) { bytes(size); }

 private:
  std::string_view bytes_;
  size_t at_ = 0;
};

/// Builds a message; `bytes()` is what it holds so far.
class WireWriter {
 public:
  template <class Number>
  WireWriter& number(std::type_identity_t<Number> value) {
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }

  WireWriter& bytes(std::string_view value) {
    bytes_.append(value);
    return *this;
  }

  WireWriter& zeros(size_t count) {
    bytes_.append(count, '\0');
    return *this;
  }

  /// A field of fixed size that holds a text and ends with at least one zero byte. Throws std::length_error
  /// when the text is too long.
  WireWriter& text_field(std::string_view text, size_t size) {
    if (text.size() >= size) throw std::length_error("text is longer than its field");
    return bytes(text).zeros(size - text.size());
  }

  /// Replaces a number written earlier, for lengths that are known only at the end.
  template <class Number>
  void patch(size_t position, std::type_identity_t<Number> value) {
    if (position + sizeof value > bytes_.size()) throw std::out_of_range("nothing was written there");
    std::memcpy(bytes_.data() + position, &value, sizeof value);
  }

  size_t size() const { return bytes_.size(); }
  const std::string& bytes() const { return bytes_; }
  std::string take() { return std::move(bytes_); }

 private:
  std::string bytes_;
};

}  // namespace qvx

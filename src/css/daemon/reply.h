#pragma once

#include <cstring>
#include <memory>
#include <string_view>

#include "platform/wire.h"

namespace qvx::css {

/// A message from the daemon, read by offsets from its start. What would lie outside of it throws WireError,
/// which exported functions turn into CLSSRET_COMM. Views live as long as the message.
class Reply {
 public:
  using Release = void (*)(void* memory);

  Reply(void* memory, size_t size, Release release) : memory_(memory, release), size_(size) {}

  uint16_t type() const { return u16(4); }
  int32_t status() const { return int32_t(u32(52)); }

  uint8_t u8(uint64_t offset) const { return number<uint8_t>(offset); }
  uint16_t u16(uint64_t offset) const { return number<uint16_t>(offset); }
  uint32_t u32(uint64_t offset) const { return number<uint32_t>(offset); }

  std::string_view bytes(uint64_t offset, uint64_t length) const {
    if (offset > size_ || length > size_ - offset) throw WireError("message ends too early");
    return all().substr(offset, length);
  }

  /// Up to the first zero byte, which must be there.
  std::string_view text(uint64_t offset) const {
    const std::string_view rest = bytes(offset, offset > size_ ? 0 : size_ - offset);
    const size_t length = rest.find('\0');
    if (length == rest.npos) throw WireError("text has no end");
    return rest.substr(0, length);
  }

  std::string_view all() const { return {static_cast<const char*>(memory_.get()), size_}; }

 private:
  template <class Number>
  Number number(uint64_t offset) const {
    Number value;
    std::memcpy(&value, bytes(offset, sizeof value).data(), sizeof value);
    return value;
  }

  std::unique_ptr<void, Release> memory_;
  size_t size_;
};

}  // namespace qvx::css

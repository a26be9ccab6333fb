#pragma once

#include <cstring>
#include <memory>
#include <utility>

#include "qvx/clsc.h"

namespace qvx {

static_assert(sizeof(clscmsghdr) == 48);

constexpr uint32_t kHeaderSize = sizeof(clscmsghdr);
constexpr uint32_t kLongestMessage = 0x80000000;

/// Types of the layer's own messages.
constexpr uint16_t kConnectMessage = 1, kDisconnectMessage = 2;

/// Bits of the header's flags.
constexpr uint16_t kFirstOfHandle = 0x0001, kHandshake = 0x0002, kDisconnect = 0x0010, kMarkedFirst = 0x0100;

/// A whole message that waits for its receiver. Its memory is not cleared first.
class Frame {
 public:
  Frame() = default;
  explicit Frame(uint32_t size) : bytes_(new char[size]), size_(size) {}
  Frame(Frame&& other) noexcept : bytes_(std::move(other.bytes_)), size_(std::exchange(other.size_, 0)) {}
  Frame& operator=(Frame&& other) noexcept {
    bytes_ = std::move(other.bytes_);
    size_ = std::exchange(other.size_, 0);
    return *this;
  }

  char* data() { return bytes_.get(); }
  const char* data() const { return bytes_.get(); }
  uint32_t size() const { return size_; }
  explicit operator bool() const { return size_ > 0; }

  clscmsghdr header() const {
    clscmsghdr header;
    std::memcpy(&header, bytes_.get(), sizeof header);
    return header;
  }

 private:
  std::unique_ptr<char[]> bytes_;
  uint32_t size_ = 0;
};

/// A message of the layer itself: a header and nothing else.
inline clscmsghdr own_message(uint16_t type, uint16_t flags) {
  clscmsghdr message{};
  message.length = kHeaderSize;
  message.type = type;
  message.flags = flags;
  message.version[0] = message.version[2] = 1;
  return message;
}

}  // namespace qvx

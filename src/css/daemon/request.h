#pragma once

#include <limits>
#include <string>
#include <string_view>

#include "css/daemon/failure.h"
#include "platform/wire.h"

namespace qvx::css {

/// A message to the daemon, written in the order of its bytes. What is passed over is zero:
///
///   Request request(kPurgeLease);
///   request.u32(72).u32(flags).at(72).size(name.size() + 1).u16(80).at(80).text(name);
///
/// Sending completes the header in place, so every message is built anew.
class Request {
 public:
  static constexpr size_t kHeaderSize = 56;

  explicit Request(uint16_t type) : type_(type) {
    writer_.number<uint32_t>(0).number<uint16_t>(type).number<uint16_t>(0);
    writer_.bytes({"\x0b\x02\x01\x04", 4});  // the protocol's version
    writer_.zeros(40).number<uint32_t>(1);
  }

  uint16_t type() const { return type_; }

  /// Goes on at this offset from the start of the message.
  Request& at(size_t offset) {
    writer_.zeros(offset - writer_.size());
    return *this;
  }

  Request& u16(uint16_t value) {
    writer_.number<uint16_t>(value);
    return *this;
  }
  Request& u32(uint32_t value) {
    writer_.number<uint32_t>(value);
    return *this;
  }
  Request& u64(uint64_t value) {
    writer_.number<uint64_t>(value);
    return *this;
  }

  /// A length or an offset of 16 bits that depends on what the caller gave: CLSSRET_BADARG when it's too
  /// large.
  Request& size(size_t value) {
    if (value > std::numeric_limits<uint16_t>::max()) throw Failure(CLSSRET_BADARG);
    return u16(uint16_t(value));
  }

  Request& bytes(std::string_view value) {
    writer_.bytes(value);
    return *this;
  }
  /// A text with its zero byte.
  Request& text(std::string_view value) {
    writer_.bytes(value).zeros(1);
    return *this;
  }

  /// Tells the daemon that nobody waits for its reply.
  Request& unanswered() {
    writer_.patch<uint16_t>(50, 1);
    return *this;
  }

  size_t size() const { return writer_.size(); }

  /// The whole message.
  std::string take() {
    writer_.patch<uint32_t>(0, uint32_t(writer_.size()));
    return writer_.take();
  }

 private:
  uint16_t type_;
  WireWriter writer_;
};

}  // namespace qvx::css

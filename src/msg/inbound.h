#pragma once

#include <array>
#include <atomic>
#include <span>
#include <stdexcept>
#include <variant>
#include <vector>

#include "msg/frame.h"
#include "platform/stream.h"

namespace qvx {

struct Handle;

/// The buffer of a receiver that itself waits in the kernel: a message for its handle is read straight into
/// it.
struct Landing {
  Handle* handle;
  uint16_t id;  ///< of the handle
  char* buffer;
  uint32_t size;
  uint32_t filled = 0;
  bool done = false;  ///< the buffer holds a whole message
};

/// A peer that doesn't keep to the format. What follows could not be read in step.
class ProtocolError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Cuts the bytes of a connection into messages. Used by one thread at a time.
class Inbound {
 public:
  /// Reads once from the stream. Whole messages are appended to `complete`, or end in the landing, if one is
  /// given.
  Stream::Moved read(Stream& stream, std::span<char> buffer, Landing* landing, std::vector<Frame>& complete);

  /// How much there is of a message whose end is missing; 0 when none has begun.
  size_t unfinished() const;

  /// Whether it has begun in a receiver's buffer.
  bool is_in_landing() const { return std::holds_alternative<InReceiversBuffer>(unfinished_); }

  /// The receiver leaves in the middle of its message: what it has goes on as a frame.
  void leave(Landing& landing);

  /// What a peer may send. Another thread may raise it during a read, when the peer turns out to be
  /// privileged.
  std::atomic<uint32_t> longest_message = kLongestMessage;

 private:
  // Where the message lies whose end is missing.
  struct Start {  ///< not even its header is complete; or there is none
    Start() : size(0) {}
    std::array<char, kHeaderSize> bytes;
    size_t size;
  };
  struct Part {
    Frame frame;
    uint32_t have;
  };
  using InReceiversBuffer = Landing*;

  uint32_t checked_length(const char* message) const;
  size_t land(Landing& landing, std::span<const char> bytes);
  void cut(std::span<const char> bytes, std::vector<Frame>& complete);

  std::variant<Start, Part, InReceiversBuffer> unfinished_;
};

}  // namespace qvx

#pragma once

#include <array>
#include <span>
#include <stdexcept>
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

  /// The receiver leaves in the middle of its message: what it has goes on as a frame.
  void leave(Landing& landing);

  /// What a peer may send. Set before the first read; a listener's holds for all that it accepts.
  uint32_t longest_message = kLongestMessage;

 private:
  uint32_t checked_length(const char* message) const;
  Stream::Moved read_rest(Stream& stream, char* message, uint32_t size, uint32_t& have);
  void cut(char* bytes, size_t size, Landing* landing, std::vector<Frame>& complete);

  std::array<char, kHeaderSize> start_;  ///< of a message whose header is not complete
  size_t kept_ = 0;
  Frame frame_;  ///< a message whose end is missing
  uint32_t have_ = 0;
  Landing* landing_ = nullptr;  ///< the same in a receiver's buffer
};

}  // namespace qvx

#include "msg/inbound.h"

#include <algorithm>

#include "platform/text.h"

namespace qvx {
namespace {

bool may_land(const Landing& landing, const char* message) {
  clscmsghdr header;
  std::memcpy(&header, message, sizeof header);
  const bool is_plain = !(header.flags & (kHandshake | kDisconnect | kMarkedFirst));
  return !landing.done && is_plain && header.connection == landing.id && header.length <= landing.size;
}

}  // namespace

/// The length field of a message, of which at least that much is there.
uint32_t Inbound::checked_length(const char* message) const {
  uint32_t length;
  std::memcpy(&length, message, sizeof length);
  if (length < kHeaderSize) throw ProtocolError(format("msg not enough for header, size %u", length));
  if (length > longest_message) throw ProtocolError(format("msg size greater than max, size %u", length));
  return length;
}

Stream::Moved Inbound::read(Stream& stream, std::span<char> buffer, Landing* landing,
                            std::vector<Frame>& complete) {
  if (landing_) {
    const Stream::Moved moved =
        read_rest(stream, landing_->buffer, checked_length(landing_->buffer), landing_->filled);
    landing_->done = landing_->filled == checked_length(landing_->buffer);
    if (landing_->done) landing_ = nullptr;
    return moved;
  }
  if (frame_) {
    const Stream::Moved moved = read_rest(stream, frame_.data(), frame_.size(), have_);
    if (have_ == frame_.size()) complete.push_back(std::move(frame_));
    return moved;
  }
  if (landing && !landing->done) buffer = {landing->buffer, landing->size};
  std::copy_n(start_.begin(), kept_, buffer.begin());
  const Stream::Moved moved = stream.receive(buffer.data() + kept_, buffer.size() - kept_);
  if (moved.bytes > 0) {
    const size_t size = std::exchange(kept_, 0) + moved.bytes;
    cut(buffer.data(), size, landing, complete);
  }
  return moved;
}

Stream::Moved Inbound::read_rest(Stream& stream, char* message, uint32_t size, uint32_t& have) {
  const Stream::Moved moved = stream.receive(message + have, size - have);
  have += uint32_t(moved.bytes);
  return moved;
}

void Inbound::cut(char* bytes, size_t size, Landing* landing, std::vector<Frame>& complete) {
  for (uint32_t part; size > 0; bytes += part, size -= part) {
    const uint32_t length = size >= sizeof length ? checked_length(bytes) : kLongestMessage;
    if (size < kHeaderSize) {
      std::copy_n(bytes, size, start_.begin());
      kept_ = size;
      return;
    }
    part = uint32_t(std::min<size_t>(size, length));
    if (landing && bytes == landing->buffer && may_land(*landing, bytes)) {
      landing->filled = part;
      landing->done = part == length;
      if (!landing->done) landing_ = landing;
      continue;
    }
    Frame frame(length);
    std::copy_n(bytes, part, frame.data());
    if (part == length) {
      complete.push_back(std::move(frame));
    } else {
      frame_ = std::move(frame);
      have_ = part;
    }
  }
}

void Inbound::leave(Landing& landing) {
  if (landing_ != &landing) return;
  landing_ = nullptr;
  frame_ = Frame(checked_length(landing.buffer));
  have_ = landing.filled;
  std::copy_n(landing.buffer, have_, frame_.data());
}

}  // namespace qvx

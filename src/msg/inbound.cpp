/*
 * Turns the byte stream of a connection into whole messages, wherever the reads happen to split
 * them. What is incomplete stays in unfinished_ until the next read: some header bytes, a partly
 * filled frame, or a pointer to a receiver's own buffer. For a message in a frame or a receiver's
 * buffer, read() fetches no more than the missing end. Otherwise it fills a buffer, land() may
 * keep the first message in place, and cut() copies the rest into frames.
 */
#include "msg/inbound.h"

#include <algorithm>

#include "platform/text.h"

namespace qvx {
namespace {

/// So that a peer with long messages holds up no others.
constexpr uint32_t kMostAtOnce = 128 << 10;

bool may_land(const Landing& landing, const char* message) {
  // Copied out, as the buffer need not be aligned for a header.
  clscmsghdr header;
  std::memcpy(&header, message, sizeof header);
  const bool is_plain = !(header.flags & (kFirstOfHandle | kHandshake | kDisconnect | kMarkedFirst));
  return is_plain && header.connection == landing.id && header.length <= landing.size;
}

/// Reads on in a message of `length` bytes; true when it is complete.
bool read_rest(Stream& stream, char* message, uint32_t length, uint32_t& have, Stream::Moved& moved) {
  // Asks for no more than the missing bytes, so the next message stays in the stream. A message of
  // 300 KiB takes at least three such calls.
  moved = stream.receive(message + have, std::min(length - have, kMostAtOnce));
  have += uint32_t(moved.bytes);
  return have == length;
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
  Stream::Moved moved;
  if (auto* const in_buffer = std::get_if<InReceiversBuffer>(&unfinished_)) {
    Landing& receiver = **in_buffer;
    receiver.done =
        read_rest(stream, receiver.buffer, checked_length(receiver.buffer), receiver.filled, moved);
    if (receiver.done) unfinished_ = Start();
    return moved;
  }
  if (auto* const part = std::get_if<Part>(&unfinished_)) {
    if (read_rest(stream, part->frame.data(), part->frame.size(), part->have, moved)) {
      complete.push_back(std::move(part->frame));
      unfinished_ = Start();
    }
    return moved;
  }

  Start& start = std::get<Start>(unfinished_);
  const bool lands = landing && !landing->done;
  if (lands) buffer = {landing->buffer, landing->size};
  // The header bytes left from the last read go first, so that the new ones follow without a gap.
  // If none come, start.size still counts the old ones.
  std::copy_n(start.bytes.begin(), start.size, buffer.begin());
  moved = stream.receive(buffer.data() + start.size, buffer.size() - start.size);
  if (moved.bytes == 0) return moved;
  // Cleared before land() and cut(), which may put something else into unfinished_ and so end the
  // life of start.
  buffer = buffer.first(std::exchange(start.size, 0) + moved.bytes);
  if (lands) buffer = buffer.subspan(land(*landing, buffer));
  cut(buffer, complete);
  return moved;
}

/// Of what was read into a receiver's buffer, the first message stays there if it is for that receiver.
/// Returns how many bytes it has.
size_t Inbound::land(Landing& landing, std::span<const char> bytes) {
  if (bytes.size() < kHeaderSize) return 0;
  const uint32_t length = checked_length(bytes.data());
  if (!may_land(landing, bytes.data())) return 0;
  // Of 300 bytes read with a length of 100, the other 200 are left to cut(). With a length of 400,
  // filled is 300 and read() goes on in this buffer.
  landing.filled = uint32_t(std::min<size_t>(bytes.size(), length));
  landing.done = landing.filled == length;
  if (!landing.done) unfinished_ = &landing;
  return landing.filled;
}

void Inbound::cut(std::span<const char> bytes, std::vector<Frame>& complete) {
  while (!bytes.empty()) {
    // A bad length is reported once its four bytes are there, even if the header is still
    // incomplete.
    const uint32_t length = bytes.size() < sizeof length ? 0 : checked_length(bytes.data());
    if (bytes.size() < kHeaderSize) {
      Start& start = unfinished_.emplace<Start>();
      std::copy(bytes.begin(), bytes.end(), start.bytes.begin());
      start.size = bytes.size();
      return;
    }
    Frame frame(length);
    const auto have = uint32_t(std::min<size_t>(bytes.size(), length));
    std::copy_n(bytes.begin(), have, frame.data());
    if (have == length) {
      complete.push_back(std::move(frame));
    } else {
      unfinished_ = Part{std::move(frame), have};
    }
    bytes = bytes.subspan(have);
  }
}

size_t Inbound::unfinished() const {
  if (const auto* const in_buffer = std::get_if<InReceiversBuffer>(&unfinished_)) return (*in_buffer)->filled;
  if (const auto* const part = std::get_if<Part>(&unfinished_)) return part->have;
  return std::get<Start>(unfinished_).size;
}

void Inbound::leave(Landing& landing) {
  const auto* const in_buffer = std::get_if<InReceiversBuffer>(&unfinished_);
  if (!in_buffer || *in_buffer != &landing) return;
  // Cleared before the frame is allocated: should that throw, no pointer to the leaving receiver
  // remains.
  unfinished_ = Start();
  Part part{Frame(checked_length(landing.buffer)), landing.filled};
  std::copy_n(landing.buffer, part.have, part.frame.data());
  unfinished_ = std::move(part);
}

}  // namespace qvx

#pragma once

#include <string>

#include "msg/frame.h"
#include "platform/poller.h"
#include "platform/stream.h"
#include "platform/wire.h"

namespace qvx {

/// A message as it lies on the wire, with a body as its length says, if that is sensible.
inline std::string frame(uint32_t length, uint16_t type, uint16_t flags, uint16_t connection = 1) {
  clscmsghdr header{};
  header.length = length;
  header.type = type;
  header.flags = flags;
  header.connection = connection;
  std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
  if (length > bytes.size() && length < 10'000) bytes.resize(length, 'b');
  return bytes;
}

inline Stream connect_to(const std::string& address) {
  bool is_pending;
  return Stream::connect(*Endpoint::parse(address), Deadline::never(), is_pending);
}

/// Waits until the other side has closed.
inline void read_to_the_end(Stream& stream) {
  char rest[200];
  Poller poller;
  Poller::Event events[1];
  poller.watch(stream.fd(), 1, true, false);
  for (Stream::Moved moved{0, EAGAIN}; moved.error == EAGAIN || moved.bytes > 0;) {
    poller.wait(events, Deadline::never());
    moved = stream.receive(rest, sizeof rest);
  }
}

/// A peer that writes its messages by hand, and so can say what it likes.
class HandwritingPeer {
 public:
  explicit HandwritingPeer(const std::string& address) : stream_(connect_to(address)) {
    poller_.watch(stream_.fd(), 1, true, false);
    give(1, 1);
    take();
  }

  /// The next message; empty when the server has gone.
  std::string take() {
    std::string bytes = read(kHeaderSize);
    if (!bytes.empty()) bytes += read(WireReader(bytes).number<uint32_t>() - bytes.size());
    return bytes;
  }

  void give(uint16_t type, uint16_t flags, const std::string& body = {}) {
    write(frame(uint32_t(kHeaderSize + body.size()), type, flags).replace(kHeaderSize, body.size(), body));
  }

  /// How much of it the server takes before it lets the rest wait.
  size_t offer(std::string_view bytes) {
    Poller poller;
    poller.watch(stream_.fd(), 1, false, true);
    Poller::Event events[1];
    size_t taken = 0;
    while (taken < bytes.size() && poller.wait(events, Deadline::after(std::chrono::milliseconds(200))) > 0) {
      const Stream::Moved moved = stream_.send(bytes.data() + taken, bytes.size() - taken);
      if (moved.error != 0 && moved.error != EAGAIN) break;
      taken += moved.bytes;
    }
    return taken;
  }

  /// Says whether the server takes it.
  bool write(std::string_view bytes) {
    Poller poller;
    poller.watch(stream_.fd(), 1, false, true);
    while (!bytes.empty()) {
      Poller::Event events[1];
      poller.wait(events, Deadline::never());
      const Stream::Moved moved = stream_.send(bytes.data(), bytes.size());
      if (moved.error != 0 && moved.error != EAGAIN) return false;
      bytes.remove_prefix(moved.bytes);
    }
    return true;
  }

 private:
  std::string read(size_t size) {
    std::string bytes(size, '\0');
    for (size_t have = 0; have < size;) {
      const Stream::Moved moved = stream_.receive(bytes.data() + have, size - have);
      if (moved.bytes == 0 && moved.error != EAGAIN) return {};
      have += moved.bytes;
      Poller::Event events[1];
      if (moved.bytes == 0) poller_.wait(events, Deadline::never());
    }
    return bytes;
  }

  Stream stream_;
  Poller poller_;
};

}  // namespace qvx

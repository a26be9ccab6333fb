#pragma once

#include <initializer_list>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/socket.h"
#include "zelk/ha/packet.h"

namespace qvx::zelk::ha {

/// A socket for packets. Full ones to the same place go through the kernel together, on both sides: each
/// alone would cost as much there as one that is many times as large.
class PacketSocket {
 public:
  explicit PacketSocket(Socket socket);

  int fd() const { return socket_.fd(); }

  /// False when the network is gone; that may also be said of the next packet. A full one may stay here until
  /// `flush`, since others mostly follow.
  bool send(const sockaddr_in& to, std::string_view header, std::string_view body);
  void flush();

  /// Packets that came together.
  struct Received {
    sockaddr_in sender{};
    std::string_view packets{};
    size_t each = 0;  ///< bytes; the last one may have fewer
  };

  /// What is there, in `buffer`. Nothing when `packets` is null.
  Received receive(std::vector<char>& buffer);

 private:
  static constexpr size_t kMost = 48;  ///< packets that leave together; the kernel takes less than 64 KiB

  bool send_together(std::string_view packets);
  void send_alone(std::initializer_list<std::string_view> packet, const sockaddr_in& to);

  Socket socket_;
  std::unique_ptr<char[]> kept_{new char[kMost * kWholePacket]};
  size_t kept_size_ = 0;
  sockaddr_in kept_for_{};
  bool may_leave_together_ = true;
  bool is_network_gone_ = false;
};

}  // namespace qvx::zelk::ha

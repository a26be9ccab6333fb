#pragma once

#include "platform/error.h"
#include "zelk/transport/ip.h"

namespace qvx::zelk {

/// Datagrams over an IPv4 socket.
class DatagramLine : public Line {
 public:
  explicit DatagramLine(Socket socket) : socket_(std::move(socket)) {
    constexpr int kRoom = 4 << 20;  // what several peers send at once while the reader is busy
    socket_.make_room(kRoom);
  }

  int fd() const override { return socket_.fd(); }
  void bind(const OsAddress& address) override { socket_.bind(address.ip); }
  int connect(const OsAddress& address) override { return socket_.connect(address.ip); }

  /// When the line's own peer is gone, the kernel says so once, in place of the next send to whomever.
  Moved send(Pieces pieces, const OsAddress* to) override {
    if (!to) return socket_.send(pieces);
    const Moved moved = socket_.send_to(to->ip, pieces);
    return moved.error == ECONNREFUSED ? socket_.send_to(to->ip, pieces) : moved;
  }
  Moved receive(Pieces pieces) override { return socket_.receive_from(sender_, pieces); }
  OsAddress sender() const override { return {sender_, {}}; }

  /// The port and the groups are free at once.
  void shut_down(const Guest&) override { socket_ = Socket(); }

  OsAddress local_address() const override { return {socket_.local_address(), {}}; }
  OsAddress peer_address() const override { return {socket_.peer_address(), {}}; }

  uint32_t option(const char* name) const override { return socket_option(socket_, name); }
  void set_option(const char* name, uint32_t value) override { set_socket_option(socket_, name, value); }

  // There are no connections to wait for.
  void listen() override {}
  int finish_connect() override { return 0; }
  std::unique_ptr<Line> accept() override { throw_system_error("accept", EOPNOTSUPP); }

 protected:
  Socket socket_;
  sockaddr_in sender_{};
};

}  // namespace qvx::zelk

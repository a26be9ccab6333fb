#pragma once

#include <sys/types.h>

#include <utility>

#include "platform/farewell.h"
#include "platform/lasting_fd.h"
#include "platform/pieces.h"

namespace qvx {

/// Owns the socket of a connection or a listener. A peer on this host can send descriptors along with his
/// bytes. Nobody asks for them, but whoever closes the last copy of one may have to wait for hours.
/// Linux 6.16 refuses them for us; on an older kernel they stay unread, and who sent them has lost his
/// connection.
class PeerSocket {
 public:
  PeerSocket() = default;
  explicit PeerSocket(UniqueFd tcp) : socket_(std::move(tcp)) {}
  PeerSocket(PeerSocket&&) = default;
  PeerSocket& operator=(PeerSocket&& other) noexcept {
    close();
    socket_ = std::move(other.socket_);
    may_get_descriptors_ = other.may_get_descriptors_;
    return *this;
  }
  ~PeerSocket() { close(); }

  /// A new local stream socket, or none, with the reason in errno.
  static PeerSocket open_locally(int flags = 0);

  /// Takes over a local socket, if it is one.
  static PeerSocket local(UniqueFd socket);

  /// Like recv.
  ssize_t receive(Pieces pieces) const { return receiver()(get(), pieces); }

  /// Ends the connection (see `end_connection`).
  void shut_down(const Guest& guest) const { end_connection(get(), receiver(), guest); }

  /// No when somebody else has closed the descriptor.
  bool is_still_open() const { return socket_.is_still_open(); }

  int get() const { return socket_.get(); }
  explicit operator bool() const { return bool(socket_); }

 private:
  Receive receiver() const { return may_get_descriptors_ ? receive_bytes_only : receive_pieces; }
  void close() noexcept;

  LastingFd socket_;
  bool may_get_descriptors_ = false;
};

}  // namespace qvx

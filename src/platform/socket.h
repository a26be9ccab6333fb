#pragma once

#include <netinet/in.h>

#include <optional>

#include "platform/guest.h"
#include "platform/lasting_fd.h"
#include "platform/pieces.h"

namespace qvx {

/// An IPv4 socket that never waits. What the kernel refuses is a std::system_error, unless a function returns
/// errno.
class Socket {
 public:
  /// What a transfer did. `error` is 0, EAGAIN when nothing could be moved now, or why the socket is broken.
  struct Moved {
    size_t bytes = 0;
    int error = 0;
  };

  Socket() = default;  ///< none

  /// `type`: SOCK_STREAM, SOCK_DGRAM or SOCK_RAW.
  static Socket open(int type, int protocol = 0);

  void bind(const sockaddr_in& address);
  void listen(int most_waiting);

  /// 0, or errno: EINPROGRESS when the socket becomes writable at the end, and `outcome_of_connect` tells
  /// how it went.
  int connect(const sockaddr_in& address);

  /// The next connection; nothing when there is none now.
  std::optional<Socket> accept();

  Moved send(const void* bytes, size_t size);
  Moved send(Pieces pieces);
  Moved receive(void* bytes, size_t size);
  Moved receive(Pieces pieces);

  // Datagrams, each with its other end. One that did not fit is gone: EMSGSIZE.
  Moved send_to(const sockaddr_in& to, Pieces pieces);
  Moved receive_from(sockaddr_in& sender, Pieces pieces);

  /// Receives what is sent to a multicast group over the interface with that address, and sends to groups
  /// over it. With 0 the routes choose.
  void join(in_addr group, in_addr interface);

  /// Asks for room for what nobody has read yet. The kernel gives less to those without privileges.
  void make_room(int bytes);

  /// Ends a connection for both sides (see `end_connection`); the descriptor stays until the object goes.
  void shut_down(const Guest& guest);

  int option(int level, int name) const;
  void set_option(int level, int name, int value);

  sockaddr_in local_address() const;
  sockaddr_in peer_address() const;

  int fd() const { return fd_.get(); }

 private:
  explicit Socket(UniqueFd fd) : fd_(std::move(fd)) {}

  LastingFd fd_;
};

}  // namespace qvx

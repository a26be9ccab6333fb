#pragma once

#include "platform/socket.h"

namespace qvx {

/// IPv4 datagrams with their headers, as they travel. Only privileged programs may have one. What the kernel
/// refuses is a std::system_error, or an errno in what a transfer did.
class RawIp {
 public:
  using Moved = Socket::Moved;

  RawIp();

  /// From now on receives what comes for this address of the host; 0 for whatever comes.
  void bind(in_addr address);

  /// ENOBUFS when there is no room now.
  Moved send(Pieces pieces, in_addr to);
  Moved receive(Pieces pieces);

  void close() { sender_ = Socket(), receiver_.reset(); }

  int fd() const { return receiver_.get(); }

  // What goes out has this socket's options.
  Socket& sender() { return sender_; }
  const Socket& sender() const { return sender_; }

 private:
  Socket sender_;       // the kernel lets such a socket send only
  LastingFd receiver_;  // and hands whole datagrams to those that watch its interfaces
};

}  // namespace qvx

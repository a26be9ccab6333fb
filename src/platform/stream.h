#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>

#include "platform/clock.h"
#include "platform/endpoint.h"
#include "platform/listening.h"
#include "platform/local_socket.h"
#include "platform/peer_socket.h"
#include "platform/pieces.h"

struct addrinfo;

namespace qvx {

/// A byte stream between two processes, or the place where such streams come in. No call waits, unless it
/// says so. Functions without a result of their own throw std::system_error when the kernel refuses.
class Stream {
 public:
  /// What a transfer did. `error` is 0, EAGAIN when nothing could be moved now, or why the stream is broken.
  /// After a receive, no bytes and no error are the end of the stream.
  struct Moved {
    size_t bytes = 0;
    int error = 0;
  };

  Stream() = default;

  /// Starts to connect. When that `is_pending`, the stream becomes writable at the end, and finish_connect
  /// tells how it went. A local server whose line is full is waited for, until the deadline; when that has
  /// passed already, the stream `is_in_line`.
  static Stream connect(const Endpoint& to, Deadline deadline, bool& is_pending);
  static Stream listen(const Endpoint& at);

  Stream(Stream&&) = default;
  Stream& operator=(Stream&& other);
  ~Stream() = default;

  /// The next stream that came in; nothing when there is none.
  std::optional<Stream> accept();

  /// How a pending connect went: 0, or errno. After a failure the next address of the host is tried: when
  /// that `is_pending`, the stream has another descriptor and has to be waited for again.
  int finish_connect(bool& is_pending);

  /// The kernel doesn't tell when there is room: finish_connect has to be called from time to time.
  bool is_in_line() const { return is_in_line_; }

  Moved send(const void* bytes, size_t size);
  Moved send(Pieces pieces);
  Moved receive(void* bytes, size_t size);
  Moved receive(Pieces pieces);

  /// Ends the stream for both sides (see `end_connection`); the descriptor stays until the object goes.
  void shut_down(const Guest& guest = {});

  /// A forked process accepts streams from its parent's listener from now on (see `Listening`).
  void take_over() {
    if (listening_) listening_->take_over();
  }

  Endpoint local_end() const;
  Endpoint peers_end() const;

  bool is_still_open() const { return fd_.is_still_open(); }
  int fd() const { return fd_.get(); }
  explicit operator bool() const { return bool(fd_); }

 private:
  Stream(PeerSocket fd, Endpoint endpoint) : fd_(std::move(fd)), endpoint_(std::move(endpoint)) {}

  /// Lets large messages go out in few pieces: each stop costs both ends a switch.
  static void set_local_room(int fd);
  static Stream connect_locally(const Endpoint& to, Deadline deadline, bool& is_pending);
  int connect_locally_again(bool& is_pending);
  static Stream listen_locally(const Endpoint& at);
  int connect_to_next(bool& is_pending);

  PeerSocket fd_;
  std::shared_ptr<const addrinfo> untried_;  ///< further addresses of the host
  Endpoint endpoint_;                        ///< of a local stream: the kernel knows its encoded name only
  std::unique_ptr<Listening> listening_;     ///< of a local listener,
  SocketFile socket_file_;                   ///< and so is this
  bool is_in_line_ = false;
};

}  // namespace qvx

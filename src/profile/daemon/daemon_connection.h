#pragma once

#include <memory>

#include "platform/clock.h"
#include "profile/daemon/message.h"

namespace qvx::profile {

/// Where messages go to and come from: a connected endpoint that belongs to the caller. Calls throw Failure.
class MessageChannel {
 public:
  MessageChannel(const Context& context, uint64_t endpoint) : context_(context), endpoint_(endpoint) {}

  void send(Message& message, uint32_t half);
  /// Returns what a failure that the message reports means.
  uint32_t receive(Message& message, uint32_t half);
  void send_http_failure(const char* status);

 private:
  struct Piece {
    uint32_t result;  ///< of communication
    std::string sender, bytes;
  };

  uint32_t send(std::string_view bytes, const char* message, bool is_body);
  Piece receive_piece(size_t longest);

  const Context& context_;
  const uint64_t endpoint_;
};

/// A connection to a daemon.
class DaemonConnection {
 public:
  /// Throws Failure: CLSKIVEO_NO_DAEMON, unless memory was short. `flags` are those of clskiveom_connect.
  /// With a deadline no address is tried after it, and no wait is longer than the time until then.
  DaemonConnection(const Context& context, const char* url, const std::shared_ptr<Profile>& profile,
                   uint32_t flags, Deadline deadline = Deadline::never());
  DaemonConnection(const DaemonConnection&) = delete;
  ~DaemonConnection();

  uint64_t endpoint() const { return endpoint_; }

  /// Gives both objects to the caller.
  void release(uint64_t& endpoint, uint64_t& address);

 private:
  DaemonConnection(const Context& context, Deadline deadline) : context_(context), deadline_(deadline) {}
  uint32_t connect(const std::string& url, const std::string& scheme, uint32_t level);
  void close();

  const Context& context_;
  const Deadline deadline_;
  uint64_t endpoint_ = 0, address_ = 0;
  std::string tried_host_;  ///< the last address that was tried, or a name that the resolver doesn't know
};

/// Sends a request to a daemon and receives the reply, again while the daemon asks for it: for so many
/// milliseconds, or 0 for minutes. Throws Failure.
void exchange(Message& message, const char* url, const std::shared_ptr<Profile>& profile, uint32_t limit = 0);

}  // namespace qvx::profile

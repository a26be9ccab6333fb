#pragma once

#include <memory>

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
  uint32_t send(std::string_view bytes, const char* what);
  /// Receives the next piece; empty for a client that left without a request.
  std::string receive_piece(size_t longest);

  const Context& context_;
  const uint64_t endpoint_;
};

/// A connection to a daemon.
class DaemonConnection {
 public:
  /// Throws Failure: CLSKIVEO_NO_DAEMON, unless memory was short. `flags` are those of clskiveom_connect.
  DaemonConnection(const Context& context, const char* url, const std::shared_ptr<Profile>& profile,
                   uint32_t flags, bool is_patient = true);
  DaemonConnection(const DaemonConnection&) = delete;
  ~DaemonConnection();

  uint64_t endpoint() const { return endpoint_; }

  /// Gives both objects to the caller.
  void release(uint64_t& endpoint, uint64_t& address);

 private:
  DaemonConnection(const Context& context, bool is_patient) : context_(context), is_patient_(is_patient) {}
  uint32_t connect(const std::string& url, const std::string& scheme);
  void close();

  const Context& context_;
  const bool is_patient_;
  uint64_t endpoint_ = 0, address_ = 0;
  std::string tried_host_;  ///< the last address that was tried, or a name that the resolver doesn't know
};

/// Sends a request to a daemon and receives the reply, again while the daemon asks for it and the caller is
/// patient. Throws Failure.
void exchange(Message& message, const char* url, const std::shared_ptr<Profile>& profile,
              bool is_patient = true);

}  // namespace qvx::profile

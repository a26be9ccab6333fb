#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "css/daemon/inbox.h"
#include "css/daemon/link.h"
#include "css/daemon/request.h"

namespace qvx::css {

/// The end of a time limit in milliseconds, as callers give it: 0xffffffff is none.
Deadline deadline_after(uint32_t limit);

/// The time was up while another request was still under way.
struct NotSent : Failure {
  NotSent() : Failure(CLSSRET_NOMSG) {}
};

/// A connection to the daemon: requests with their replies, and events that come unasked. Any number of
/// threads may use it. One of those who wait reads for all, so a wait for events holds up no request.
class Connection {  // clsssconn
 public:
  explicit Connection(std::unique_ptr<Link> link) : link_(std::move(link)) {}

  /// Sends a request and waits for its reply, one request after the other. Throws Failure: CLSSRET_NOMSG when
  /// the time is up (NotSent when its turn had not come), CLSSRET_SHUTDOWN when the daemon ends meanwhile.
  Reply call(Request request, Deadline deadline = Deadline::never()) {
    const uint16_t type = request.type();
    return call(request.take(), type, deadline);
  }
  /// The same for a whole message and a reply of another type. CLSSRET_COMM when the daemon answers with the
  /// usual one. When neither has come in time, the connection ends.
  Reply call(std::string message, uint16_t reply_type, Deadline deadline);  // clsssServerRPC

  /// Waits on for the reply of a request that was given up, the only one so far. Throws Failure.
  Reply late_reply(uint16_t type);

  /// Sends a request that gets no reply.
  void send(Request request) { link_->send(request.take()); }

  /// The oldest event of a type that has come, or the next one. Nothing when the time is up or `wake` was
  /// called. With a deadline that has passed it only looks at what is there. Throws Failure.
  std::optional<Reply> receive(uint16_t type, Deadline deadline);  // clsssRecvMsg
  /// The same for an event of any type.
  std::optional<Reply> receive_any(Deadline deadline);

  /// Ends a `receive` of another thread, or else the next one.
  void wake();

  /// Ends all waits, now and later, with CLSSRET_COMM.
  void close();

 private:
  struct Wanted {
    std::optional<uint16_t> type;
    bool is_event;

    int shown() const { return type.value_or(0); }
  };
  class Turn;

  std::optional<Reply> wait_for(Wanted wanted, Deadline deadline);
  bool fits(Wanted wanted, const Reply& message) const;
  std::optional<Reply> take(Wanted wanted);
  std::optional<Reply> read(Wanted wanted, std::unique_lock<std::mutex>& lock, Deadline deadline);
  void trace(const LinkFailure& failure, Wanted wanted);
  void trace(const char* function, const char* what, const Reply& message);
  bool is_for_nobody(const Reply& message);
  void end_waits(bool& why);

  const std::unique_ptr<Link> link_;

  std::mutex mutex_;
  std::condition_variable changed_;  ///< one of the following
  Inbox kept_;                       ///< messages that another thread read than the one that wants them
  std::unordered_map<uint16_t, uint32_t> late_;  ///< how many replies nobody waits for any more, by type
  bool is_reading_ = false;                      ///< a thread waits at the link
  bool is_calling_ = false;                      ///< a request waits for its reply
  uint16_t awaited_ = 0;                         ///< the type of that reply
  uint16_t usual_ = 0;                           ///< the type with which the daemon answers such a request
  bool has_other_reply_ = false;                 ///< it has done so, and another one is awaited
  bool is_woken_ = false;
  bool is_lost_ = false;
  uint32_t shutdowns_ = 0;  ///< how often the daemon has said that it ends
};

}  // namespace qvx::css

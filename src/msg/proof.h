#pragma once

#include <memory>
#include <string>

#include "msg/connection.h"
#include "msg/handshake.h"

namespace qvx {

/// The handshake over one connection, up to the status that its caller gets. Used without the block's lock,
/// by one thread at a time.
class Proof {
 public:
  /// `user_size` is that of the caller's buffer for the peer's name, 0 when there is none.
  Proof(std::shared_ptr<Handle> handle, clscauthfn authorise, uint32_t user_size);

  /// Asks who is at the other end, which a peer that is challenged has to prove. The block hears when it is
  /// known, and the handshake starts then. With the lock held.
  void look_up_peer();
  void begin_anew() {  ///< in a forked process
    if (peer_) peer_->begin_anew();
  }
  bool is_ready() const { return !peer_ || peer_->has_ended(); }

  // Each step says whether the handshake goes on; when it does not, `status` is the outcome.

  bool start(const char* repository, Deadline deadline);
  bool take(std::string_view message);

  /// The carrier failed, or the limit is over.
  void end(uint32_t code) { finish(code); }

  Deadline deadline() const { return handshake_.deadline(); }
  uint32_t status() const { return status_; }
  uint32_t verdict() const { return handshake_.verdict(); }
  const std::string& user() const { return handshake_.peer_user(); }

 private:
  bool send(std::string& message);
  bool decide();
  bool finish(uint32_t code);
  void trace_timeout() const;

  std::shared_ptr<Handle> handle_;
  const ConnectionEnds connection_;
  clscauthfn authorise_;
  uint32_t user_size_;
  std::optional<AccountLookup> peer_;
  slosError error_{};
  Handshake handshake_;
  uint32_t status_ = CLSC_DONE;
  std::vector<Clock::time_point> steps_{Clock::now()};  ///< the beginning, and the end of each step
  DateStamp started_at_ = local_now();
};

}  // namespace qvx

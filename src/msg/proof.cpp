/*
 * Runs the handshake over one connection and turns its result into the caller's status.
 * `look_up_peer` comes first, under the block's lock; once `is_ready` holds, `start` begins, and
 * `take` gets each message of the peer until a step returns false. Outgoing messages come back
 * through `send`, which takes the block's lock itself, so `start` and `take` must run without it.
 * What ends the handshake goes through `finish`, where the first failure stays.
 */
#include "msg/proof.h"

#include "msg/send.h"
#include "msg/trace.h"

namespace qvx {

Proof::Proof(std::shared_ptr<Handle> handle, clscauthfn authorise, uint32_t user_size)
    : handle_(std::move(handle)),
      connection_(handle_->connection->stream.fd()),
      authorise_(authorise),
      user_size_(user_size),
      handshake_([this](std::string& message) { return send(message); }) {}

bool Proof::send(std::string& message) {
  auto* const header = reinterpret_cast<clscmsghdr*>(message.data());
  header->flags = kHandshake;
  const Connection& connection = *handle_->connection;
  Lock lock = connection.block->lock();
  // A connection that sends asynchronously gets a deadline of no length here instead of the
  // handshake's.
  const bool may_wait = !(connection.flags & CLSC_CON_ASYNC_SEND);
  return send_message(lock, *handle_, message.data(), uint32_t(message.size()),
                      may_wait ? deadline() : Deadline::after({})) == CLSC_DONE;
}

void Proof::look_up_peer() {
  const Connection& connection = *handle_->connection;
  // Without a known user `peer_` stays empty: `is_ready` holds at once and `start` expects
  // kUnknownPeer.
  if (!connection.peer_user) return;
  if (connection.peer) {  // its listener has asked
    peer_ = connection.peer;
    return;
  }
  // The lookup may outlast the block, so it holds the block weakly and does nothing once that is
  // gone.
  peer_.emplace(*connection.peer_user, AccountLookup::Wanted::name,
                [waiting = std::weak_ptr(connection.block)] {
                  const auto block = waiting.lock();
                  if (!block) return;
                  const Lock lock = block->lock();
                  block->changed();
                });
}

bool Proof::start(const char* repository, Deadline deadline) {
  handshake_.expect(
      peer_ ? peer_->account() : Account{handle_->connection->peer_user.value_or(Handshake::kUnknownPeer)},
      connection_);
  const uint32_t code = handshake_.start(&error_, repository, deadline);
  steps_.push_back(Clock::now());
  return code == clsaretSUCC || finish(code);
}

bool Proof::take(std::string_view message) {
  const uint32_t code = handshake_.take(&error_, message);
  // Noted before `decide`, so the time spent in `authorise_` counts towards the next message.
  steps_.push_back(Clock::now());
  if (code == clsaretAUTHORIZE) return decide();
  return code == clsaretSUCC || finish(code);
}

bool Proof::decide() {
  const std::string& user = handshake_.peer_user();
  // The terminating null needs room as well: a name of 30 characters fits into 31 bytes, not into
  // 30. One that doesn't fit is refused without asking `authorise_`.
  const bool fits = user_size_ == 0 || user.size() < user_size_;
  if (!fits) {
    status_ = CLSC_NAME_TOO_LONG;
  } else if (!handshake_.peer_is_itself() ||
             (authorise_ && authorise_(handle_->user_pointer, user.c_str()) == 0)) {
    handle_->connection->complain("Rejected connect from user %s",
                                  user.empty() ? "unknown user" : user.c_str());
    status_ = CLSC_NOT_AUTHORISED;
  }
  // The handshake hears of a refusal too. `status_` is set by then, so `finish` keeps that reason.
  const uint32_t code = handshake_.decide(status_ == CLSC_DONE);
  return code == clsaretSUCC || finish(code);
}

void Proof::trace_timeout() const {
  const auto between = [](Clock::time_point from, Clock::time_point to) {
    return unsigned(std::chrono::duration_cast<std::chrono::milliseconds>(to - from).count());
  };
  const bool has_line = handle_->connection->complain(
      "Authorization failed (%p), timed out, start %02d:%02d:%02d.%03d, duration %u",
      static_cast<void*>(handle_->number), started_at_.hour, started_at_.minute, started_at_.second,
      started_at_.millisecond, between(steps_[0], Clock::now()));
  if (!has_line) return;
  if (steps_.size() > 1) MSG_TRACE(0, "Authorization prepare time: %u ms\n", between(steps_[0], steps_[1]));
  // Shows two messages at most. With four entries, i = 2 gives message 1 from steps_[1] to
  // steps_[2], and i = 3 gives message 2 from steps_[2] to steps_[3].
  for (size_t i = 2; i < std::min<size_t>(steps_.size(), 4); ++i) {
    MSG_TRACE(0, "Authorization message %d: %u ms\n", int(i) - 1, between(steps_[i - 1], steps_[i]));
  }
}

/// Turns the handshake's result into the status; a refusal of this side stands whatever the peer answered.
bool Proof::finish(uint32_t code) {
  if (status_ != CLSC_DONE) return false;
  status_ = CLSC_FAILED;
  switch (code) {
    case clsaretSUCC:
    case clsaretAUTH:
      status_ = CLSC_DONE;
      break;
    case clsaretPROTERR:
      handle_->connection->complain("Authorization failed, protocol error");
      break;
    case clsaretNETFAIL:
      handle_->connection->complain("Authorization failed, network error");
      status_ = CLSC_NETWORK;
      break;
    case clsaretREJECT:
      handle_->connection->complain("Connect not authorized for %s: %s",
                                    user().empty() ? "unknown user" : user().c_str(),
                                    clsacode2reason(int32_t(verdict())));
      status_ = CLSC_NOT_AUTHORISED;
      break;
    case clsaretTIMEOUT:
      trace_timeout();
      status_ = CLSC_TIMEOUT;
      break;
    case clsaretOSD:
      handle_->connection->complain("Authentication OSD error, op: %s\n loc: %s\n info: %s\ndep: %u",
                                    error_.operation, error_.location, error_.other, error_.oserr);
      break;
    default:
      handle_->connection->complain("Authentication failed, rc %d", int(code));
  }
  // False after a success too: the handshake is over either way, and `status_` tells which it was.
  return false;
}

}  // namespace qvx

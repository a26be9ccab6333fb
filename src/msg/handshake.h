#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "osd/local_challenge.h"
#include "platform/clock.h"
#include "platform/connection_ends.h"
#include "platform/guest.h"
#include "qvx/clsa.h"

namespace qvx {

/// One side of the exchange that proves accounts, without the carrier: it is given the peer's messages and
/// hands out its own. Results are those of `qvx/clsa.h`; a failure is kept and ends the exchange.
class Handshake {
 public:
  enum class State { idle, start_sent, awaiting_response, awaiting_decision, awaiting_result };

  /// Sends a whole message, whose header it may still fill; says whether that worked.
  using Send = std::function<bool(std::string& message)>;

  explicit Handshake(Send send) : send_(std::move(send)) {}

  /// For a carrier that knows its connection and who is at the other end, before the start. Only challenges
  /// for this connection, of this account or of root, are answered from now on: the peer could hand on one
  /// that somebody else gave it. Nobody is asked for names any more. The descriptor of this side's own
  /// challenge counts as that account's, too.
  void expect(Account peer, ConnectionEnds connection) {
    peer_ = std::move(peer);
    connection_ = std::move(connection);
  }

  /// What to expect when the kernel doesn't know who it is, as on other hosts.
  static constexpr uid_t kUnknownPeer = uid_t(-1);

  /// Whether nobody else has answered this side's challenge for the expected peer.
  bool peer_is_itself() const { return !answered_by_ || !peer_ || *answered_by_ == peer_->number; }

  /// Sends the start message. With a `directory` the peer is challenged. The deadline is that of the whole
  /// exchange.
  uint32_t start(slosError* error, const char* directory, Deadline deadline);

  /// What callers mean by a limit: 0 is none.
  static Deadline limit(uint32_t seconds) {
    return seconds ? Deadline::after(std::chrono::seconds(seconds)) : Deadline::never();
  }

  /// Acts on one message of the peer, which is `message.size()` bytes long by its own header too. Doesn't
  /// wait: an honest peer has answered the challenge before it says so.
  uint32_t take(slosError* error, std::string_view message);

  /// Sends this side's decision on the peer.
  uint32_t decide(bool authorised);

  /// Keeps a failure of the carrier, or of the caller, as the outcome. Answers `code`.
  uint32_t fail(uint32_t code);

  State state() const { return state_; }
  uint32_t last_error() const { return last_error_; }
  Deadline deadline() const { return deadline_; }

  /// The account that answered this side's challenge; empty before, or when there was none.
  const std::string& peer_user() const { return peer_user_; }

  /// What the peer's result says of this side.
  uint32_t verdict() const { return verdict_; }

 private:
  struct PeerMessage;

  std::optional<uid_t> asker() const;
  uint32_t take_start(slosError* error, const PeerMessage& message);
  uint32_t take_response(slosError* error);
  uint32_t take_result(const PeerMessage& message);
  bool send_result(uint32_t reason);

  Send send_;
  State state_ = State::idle;
  uint32_t last_error_ = clsaretSUCC;
  Deadline deadline_ = Deadline::never();
  Guest place_;                                // that of the challenge among the descriptors
  std::unique_ptr<LocalChallenge> challenge_;  // null when this side sent none, or it has been answered
  uint32_t own_number_ = 0;
  ConnectionEnds connection_;
  std::optional<Account> peer_;
  std::optional<uid_t> answered_by_;
  std::string peer_user_;
  uint32_t verdict_ = 0;
};

}  // namespace qvx

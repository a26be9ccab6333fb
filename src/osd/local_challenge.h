#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "platform/account_lookup.h"
#include "platform/clock.h"
#include "platform/connection_ends.h"
#include "platform/local_socket.h"
#include "platform/peer_socket.h"
#include "qvx/slos.h"

namespace qvx {

/// The place where a process on this host proves its account: a local socket that takes one client.
/// Nobody finds it but who is told the text. Failures are told in the caller's error record.
class LocalChallenge {
 public:
  static constexpr size_t kTextSize = 512;     ///< longest text with its terminating zero
  static constexpr size_t kUserNameSize = 80;  ///< the same for the user's name

  /// Opens the place. Null when that fails. Only who is asked on this connection answers.
  static std::unique_ptr<LocalChallenge> prepare(slosError* error, const char* name,
                                                 const ConnectionEnds& connection = {});

  /// What the prover must be told.
  const std::string& text() const { return text_; }

  /// Waits for the answer; true when it is there. After a time-out it may be asked again. Asks for the name
  /// of who answered, unless that is who is `expected`.
  bool check(slosError* error, Deadline deadline, const Account* expected = nullptr);

  /// The account that answered, and what it said. Somebody else than was expected has a number for a name.
  uid_t user_number() const { return user_number_; }
  const std::string& user() const { return user_; }
  uint32_t answer() const { return answer_; }

 private:
  /// How far the client got; the numbers are shown in reports.
  enum class Status {
    answered = 0,
    waiting = 3,
    read_failed = 4,
    too_short = 5,
    no_account = 6,
    no_name = 7
  };

  explicit LocalChallenge(std::string text) : text_(std::move(text)) {}

  /// Makes the socket. Throws std::system_error.
  void listen();
  /// When it answers `waiting`, errno says why.
  Status take_answer(Deadline deadline, const Account* expected);
  Status take_user(const Account* expected);

  std::string text_;
  PeerSocket listener_;
  SocketFile file_;
  PeerSocket client_;
  Status status_ = Status::waiting;
  int reason_ = 0;
  std::string bytes_;
  uid_t user_number_ = 0;
  std::string user_;
  uint32_t answer_ = 0;
};

/// Answers a challenge of another process. `text` may come from anybody: it can only name a local socket. One
/// that was made for another connection than that on which it came is handed on, and isn't answered. With an
/// `asker`, only a challenge of that account, or of root, is answered.
bool answer_challenge(slosError* error, const char* text, uint32_t answer,
                      const ConnectionEnds& connection = {}, std::optional<uid_t> asker = std::nullopt);

}  // namespace qvx

/*
 * Lets one process learn which account another one runs under, through a local socket whose place
 * follows from a text. `prepare` makes the text and listens; `answer_challenge`, in the other
 * process, verifies the text, connects and sends four bytes; `check` accepts the client, collects
 * those bytes and asks the socket for the peer's user. The end of the text ties it to one
 * connection, so both sides must describe the same one. Progress is kept in the object, which lets
 * `check` go on after a time-out.
 */
#include "osd/local_challenge.h"

#include <poll.h>
#include <sys/socket.h>

#include <cstring>
#include <optional>

#include "osd/error.h"
#include "platform/error.h"
#include "platform/peer_user.h"
#include "platform/random.h"
#include "platform/sha256.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr std::string_view kPrefix = "\\\\.\\pipe\\";
// The prefix takes 9, the tail 32 and the ending zero 1, so 42 of these 44 are used. An escaped
// name can thus have up to 468 characters in a text of 512.
constexpr size_t kRoomForPrefixAndRandom = 44;

// The tail is this many random characters, then as many made from their hash together with the
// connection.
constexpr size_t kHalfOfTail = 16;

/// 96 of the bits, in characters that stand for themselves in a file's name.
std::string characters(const uint8_t* bytes) {
  // 64 characters, and 256 is a multiple of 64, so the remainder favours none of them.
  constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
  std::string text;
  for (size_t i = 0; i < kHalfOfTail; ++i) text += kAlphabet[bytes[i] % 64];
  return text;
}

/// What a challenge ends with: something new, and what names the connection on which it's given. Nobody can
/// make it name another one, since it's also the place where the answer is taken.
std::string tail(std::string_view random, const ConnectionEnds& connection) {
  // Uses the first 16 of the 32 bytes of the hash.
  return std::string(random) + characters(sha256(std::string(random) + connection.bytes()).data());
}

bool is_for(std::string_view challenge, const ConnectionEnds& connection) {
  // Without this the subtraction below would wrap around for a short text.
  if (challenge.size() < 2 * kHalfOfTail) return false;
  challenge.remove_prefix(challenge.size() - 2 * kHalfOfTail);
  // The random half is read from the text itself and the hash is made again, so no state is shared
  // but the connection.
  return challenge == tail(challenge.substr(0, kHalfOfTail), connection);
}

// Turns a name into one part of a path: "a/b.c" becomes "a.sb..c". The dot is doubled so that a
// name which already holds ".s" can't be taken for an escaped slash.
std::optional<std::string> challenge_text(const char* name, const ConnectionEnds& connection) {
  std::string escaped;
  for (const char c : std::string_view(name)) {
    if (c == '\\' || c == '/') {
      escaped += ".s";
    } else if (c == '.') {
      escaped += "..";
    } else if (c == ':') {
      escaped += ".c";
    } else {
      escaped += c;
    }
  }
  // Measured after escaping, which can double the length.
  if (escaped.size() + kRoomForPrefixAndRandom > LocalChallenge::kTextSize) return std::nullopt;
  uint8_t random[kHalfOfTail];
  random_bytes(random, sizeof random);
  return std::string(kPrefix) + escaped + tail(characters(random), connection);
}

/// Whether a descriptor became readable in time; if not, errno says why.
bool wait_readable(int fd, Deadline deadline) {
  pollfd wanted{fd, POLLIN, 0};
  int ready;
  while ((ready = ::poll(&wanted, 1, deadline.poll_timeout())) < 0 && errno == EINTR) continue;
  // `poll` leaves errno alone when time runs out, and callers report errno.
  if (ready == 0) errno = ETIMEDOUT;
  return ready > 0;
}

}  // namespace

std::unique_ptr<LocalChallenge> LocalChallenge::prepare(slosError* error, const char* name,
                                                        const ConnectionEnds& connection) {
  try {
    std::optional<std::string> text = challenge_text(name, connection);
    if (!text) {
      fail(error, kMisuse, 0, "trans_authname_scls", "respprep3", "trans_authname_scls failed");
      return nullptr;
    }
    std::unique_ptr<LocalChallenge> challenge(new LocalChallenge(std::move(*text)));
    // A try of its own tells a socket that can't be made from a text that can't be made; each has
    // its own report.
    try {
      challenge->listen();
      return challenge;
    } catch (const std::system_error& failure) {
      const int reason = failure.code().value();
      fail(error, kSystemCall, reason, "CreateThread", "respprep10", "auth_thread_failed [%d,%d]", 1, reason);
    }
  } catch (const std::system_error& failure) {
    fail(error, failure, "trans_authname_scls", "respprep3");
  }
  return nullptr;
}

void LocalChallenge::listen() {
  listener_ = PeerSocket::open_locally();
  if (!listener_) throw_system_error("socket");
  // The path is derived from the text, which is all that the other side is given to find the
  // socket.
  file_ = SocketFile::bind_secretly(listener_.get(), secret_socket_path(text_));
  if (::listen(listener_.get(), 1)) throw_system_error("listen");
}

bool LocalChallenge::check(slosError* error, Deadline deadline, const Account* expected) {
  // Only `waiting` is tried again. Any other outcome is final, and later calls repeat it without
  // touching the sockets.
  if (status_ == Status::waiting) status_ = take_answer(deadline, expected);
  if (status_ == Status::waiting) {
    fail(error, kSystemCall, errno, "WaitForSingleObject", "respcheck2", "WaitForSingleObject failed");
  } else if (status_ != Status::answered) {
    fail(error, kSystemCall, reason_, "state0", "respcheck3", "auth_thread_failed [%d, %d]", int(status_),
         reason_);
  }
  return status_ == Status::answered;
}

// Picks up where an earlier call stopped, since client and bytes are members. If 3 of the 4 bytes
// came before a time-out, the next call skips accepting and asks for 1 more.
LocalChallenge::Status LocalChallenge::take_answer(Deadline deadline, const Account* expected) {
  if (!client_) {
    if (!wait_readable(listener_.get(), deadline)) return Status::waiting;
    client_ = PeerSocket::local(UniqueFd(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC)));
    if (!client_) return Status::waiting;
  }
  while (bytes_.size() < sizeof answer_) {
    if (!wait_readable(client_.get(), deadline)) return Status::waiting;
    char more[sizeof answer_];
    // Room for just the missing bytes, so `bytes_` can't outgrow the answer.
    const iovec room{more, sizeof answer_ - bytes_.size()};
    const ssize_t got = client_.receive({&room, 1});
    if (got < 0) {
      reason_ = errno;
      return Status::read_failed;
    }
    // The client closed the connection before its answer was complete.
    if (got == 0) return Status::too_short;
    bytes_.append(more, size_t(got));
  }
  // Raw bytes in the host's own order, which suits two processes on one host.
  std::memcpy(&answer_, bytes_.data(), sizeof answer_);
  return take_user(expected);
}

LocalChallenge::Status LocalChallenge::take_user(const Account* expected) {
  try {
    user_number_ = peer_user(client_.get()).value();
    // Still counts as answered, so a caller that passes `expected` must compare the number itself.
    // The number serves as name and no look-up is made.
    if (expected && expected->number != user_number_) {
      user_ = std::to_string(user_number_);
      return Status::answered;
    }
    const Account account = expected ? *expected : look_up_account(user_number_);
    reason_ = account.error;
    if (reason_ != 0) return Status::no_account;
    user_ = account.name;
    // At most 79 characters, which leaves room for the ending zero.
    return !user_.empty() && user_.size() < kUserNameSize ? Status::answered : Status::no_name;
  } catch (const std::system_error& failure) {
    reason_ = failure.code().value();
    return Status::no_account;
  }
}

bool answer_challenge(slosError* error, const char* text, uint32_t answer, const ConnectionEnds& connection,
                      std::optional<uid_t> asker) {
  const auto refuse = [error](int reason) {
    fail(error, kSystemCall, reason, "CreateFile", "respset2", "CreateFile failed");
    return false;
  };
  const std::string_view name = text ? text : "";
  // A separator behind the prefix could lead out of the one place where sockets are looked for.
  const bool is_local_name =
      name.starts_with(kPrefix) && name.find_first_of("/\\", kPrefix.size()) == name.npos;
  if (!is_local_name) return refuse(EINVAL);
  // The maker hashed the connection as it looks from its end, so this side has to turn its own
  // view round.
  if (!is_for(name, connection.seen_from_there())) return refuse(EACCES);
  try {
    // Whoever named the socket must not be able to hold this process up with a full line before it.
    const PeerSocket socket = PeerSocket::open_locally(SOCK_NONBLOCK);
    if (!socket || !connect_secretly(socket.get(), name)) return refuse(errno);
    const uid_t opener = peer_user(socket.get()).value();
    // Tested between connecting and sending, so that a socket of the wrong account never gets the
    // answer.
    if (asker && opener != *asker && opener != 0) return refuse(EACCES);
    // MSG_NOSIGNAL makes a peer that has gone an error here, where SIGPIPE could end the process.
    if (::send(socket.get(), &answer, sizeof answer, MSG_NOSIGNAL) != sizeof answer) {
      fail(error, kSystemCall, errno, "WriteFile", "respset2", "WriteFile failed");
      return false;
    }
    return true;
  } catch (const std::system_error& failure) {
    fail(error, failure, "CreateFile", "respset2");
    return false;
  }
}

}  // namespace qvx

/*
 * Lets two peers prove to each other which user they run as, before a connection is used. Both
 * sides run the same steps: start() sends a start message, with a challenge if a directory is
 * given, and each message from the peer goes to take(). This answers the peer's challenge and
 * checks the response to its own, until clsaretAUTHORIZE asks the caller to call decide(). That
 * sends this side's result, and the peer's result ends the exchange. Errors passed through fail()
 * are remembered and block later steps.
 */
#include "msg/handshake.h"

#include <cerrno>
#include <system_error>

#include "diag/alerts.h"
#include "osd/error.h"
#include "platform/random.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsu_slos.h"

namespace qvx {
namespace {

constexpr uint16_t kStart = 1, kResponse = 2, kResult = 3;
constexpr uint16_t kChallengeFollows = 0x0001;
constexpr size_t kHeaderSize = 48;
constexpr size_t kShortSize = 52;   // header, handshake flags
constexpr size_t kResultSize = 56;  // the same and one number

constexpr uint32_t kAuthorised = 1, kWrongAnswer = 4, kNotAuthorised = 5;

// The length is that of the whole message, but only the first 52 bytes are made here; callers
// append the rest. The first four fields take 4 + 2 + 2 + 4 = 12 bytes, so 36 zeros fill the
// header up to 48.
std::string message(uint16_t type, uint32_t length, uint16_t handshake_flags = 0) {
  WireWriter writer;
  writer.number<uint32_t>(length).number<uint16_t>(type).number<uint16_t>(0).bytes("\1\1\1\1");
  writer.zeros(kHeaderSize - writer.size()).number<uint16_t>(handshake_flags).number<uint16_t>(0);
  return writer.take();
}

void report_unprepared(const slosError& error) {
  char text[1024];
  size_t size = sizeof text;
  clsuSlosFormatUser(&error, nullptr, nullptr, nullptr, text, &size);
  raise_alert(10000, {text});
}

}  // namespace

/// What a message of the peer says, checked against its own length.
struct Handshake::PeerMessage {
  explicit PeerMessage(std::string_view bytes) {
    WireReader reader(bytes);
    if (reader.number<uint32_t>() != bytes.size()) throw WireError("length differs from the frame's");
    type = reader.number<uint16_t>();
    reader.skip(kHeaderSize - reader.position());
    has_challenge = type == kStart && reader.number<uint16_t>() & kChallengeFollows;
    // Only a start message has its flags read, so the position is 50 or 48 here. Skipping by the
    // difference reaches 52 either way.
    reader.skip(kShortSize - reader.position());
    if (has_challenge || type == kResult) value = reader.number<uint32_t>();
    if (!has_challenge) return;
    challenge = reader.bytes(reader.left());
    // The text must hold at least one character and exactly one zero byte, at its end. That way
    // c_str() later passes on the same text that was compared.
    if (challenge.size() < 2 || challenge.find('\0') != challenge.size() - 1)
      throw WireError("bad challenge text");
    challenge.pop_back();
  }

  uint16_t type = 0;
  bool has_challenge = false;
  uint32_t value = 0;
  std::string challenge;
};

std::optional<uid_t> Handshake::asker() const { return peer_ ? std::optional(peer_->number) : std::nullopt; }

uint32_t Handshake::fail(uint32_t code) {
  last_error_ = code;
  return code;
}

uint32_t Handshake::start(slosError* caller_error, const char* directory, Deadline deadline) {
  slosError own_error;
  slosError* const error = caller_error ? caller_error : &own_error;
  if (state_ != State::idle || last_error_ != clsaretSUCC) return fail(clsaretPROTERR);
  deadline_ = deadline;
  std::string start;
  if (directory) {
    // An unknown peer gets an empty place and isn't counted against an account.
    std::optional<Guest> place = peer_ ? Guest::admit(peer_->number) : Guest();
    if (!place) {  // that account holds too many already
      qvx::fail(error, kSystemCall, EMFILE, "socket", "authstart");
      return fail(clsaretOSD);
    }
    place_ = std::move(*place);
    try {
      // Goes out with the challenge. The peer's answer must bring back the same number, which
      // take_response compares.
      own_number_ = random_number<uint32_t>();
      // The number is padded to seven digits: 42 gives the name "A0000042".
      const std::string name = format("%s/A%07u", directory, random_number<uint32_t>() % 10'000'000);
      challenge_ = LocalChallenge::prepare(error, name.c_str(), connection_);
    } catch (const std::system_error& failure) {
      qvx::fail(error, failure, "getrandom", "authstart");
    }
    if (!challenge_) {
      report_unprepared(*error);
      // Not remembered through fail(), and the state is still idle, so start() may be called
      // again. The same holds when sending fails below.
      return clsaretOSD;
    }
    const std::string& text = challenge_->text();
    // For a text of 20 characters the length is 77: 52 bytes from message(), 4 for the number, 20
    // for the text and 1 for its zero byte.
    start = message(kStart, uint32_t(kResultSize + text.size() + 1), kChallengeFollows);
    start += WireWriter().number<uint32_t>(own_number_).bytes(text).zeros(1).take();
  } else {
    start = message(kStart, kShortSize);
  }
  if (!send_(start)) return clsaretNETFAIL;
  state_ = State::start_sent;
  return clsaretSUCC;
}

uint32_t Handshake::take(slosError* error, std::string_view bytes) {
  try {
    const PeerMessage message(bytes);
    switch (state_) {
      case State::start_sent:
        return message.type == kStart ? take_start(error, message) : fail(clsaretPROTERR);
      case State::awaiting_response:
        return message.type == kResponse ? take_response(error) : fail(clsaretPROTERR);
      case State::awaiting_result:
        // Set before the type is checked: whatever arrives in place of the result, the exchange is
        // over.
        state_ = State::idle;
        return message.type == kResult ? take_result(message) : fail(clsaretPROTERR);
      case State::idle:
      case State::awaiting_decision:
        break;
    }
  } catch (const WireError&) {
    // A malformed message throws before the switch is reached, so the state is reset here as well.
    if (state_ == State::awaiting_result) state_ = State::idle;
  }
  return fail(clsaretPROTERR);
}

uint32_t Handshake::take_start(slosError* error, const PeerMessage& message) {
  if (message.has_challenge) {
    // A peer that sends back what it was given would have this side vouch for it.
    if (challenge_ && message.challenge == challenge_->text()) return fail(clsaretPROTERR);
    if (!answer_challenge(error, message.challenge.c_str(), message.value, connection_, asker()))
      return fail(clsaretOSD);
    std::string response = qvx::message(kResponse, kShortSize);
    if (!send_(response)) return fail(clsaretNETFAIL);
  } else {
    verdict_ = kAuthorised;
  }
  // Without a challenge of its own this side has no response to wait for, and the caller decides
  // at once.
  state_ = challenge_ ? State::awaiting_response : State::awaiting_decision;
  return challenge_ ? clsaretSUCC : clsaretAUTHORIZE;
}

uint32_t Handshake::take_response(slosError* error) {
  // The response says that the peer has answered, so the check doesn't wait for it.
  const Deadline at_once = Deadline::after(std::chrono::milliseconds(0));
  if (!challenge_->check(error, at_once, peer_ ? &*peer_ : nullptr)) return fail(clsaretOSD);
  answered_by_ = challenge_->user_number();
  peer_user_ = challenge_->user();
  // The user and the answer must be read before the reset destroys the challenge. The place is
  // given back with it, even if the answer turns out wrong.
  const bool is_right = challenge_->answer() == own_number_;
  challenge_.reset();
  place_ = Guest();
  // The peer is told why it is refused. If even that can't be sent, the caller hears of the
  // network failure instead.
  if (!is_right) return fail(send_result(kWrongAnswer) ? clsaretREJECT : clsaretNETFAIL);
  state_ = State::awaiting_decision;
  return clsaretAUTHORIZE;
}

uint32_t Handshake::take_result(const PeerMessage& message) {
  // Replaces the value that take_start may have set for a peer without a challenge; the peer's own
  // word counts.
  verdict_ = message.value;
  if (verdict_ != kAuthorised) return fail(clsaretREJECT);
  return clsaretAUTH;
}

uint32_t Handshake::decide(bool authorised) {
  if (state_ != State::awaiting_decision) return fail(clsaretPROTERR);
  // A message that came while the decision was pending has left clsaretPROTERR without changing
  // the state. It is answered here, and no result is sent.
  if (last_error_ != clsaretSUCC) return last_error_;
  if (!send_result(authorised ? kAuthorised : kNotAuthorised)) return fail(clsaretNETFAIL);
  state_ = State::awaiting_result;
  return clsaretSUCC;
}

bool Handshake::send_result(uint32_t reason) {
  std::string result = message(kResult, kResultSize) + WireWriter().number<uint32_t>(reason).take();
  return send_(result);
}

}  // namespace qvx

/*
 * Runs the clsa handshake over a pair of local sockets, with callbacks that carry whole messages.
 * The side under test names a directory, which makes it ask the peer for its account, and
 * clsaauthorize then exchanges the decisions of both sides. The peer is either the library on
 * another thread or a script of raw messages that breaks the protocol at a chosen point. The
 * remaining tests cover time limits, closed ends, short buffers and calls made out of order.
 */
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <thread>

#include "platform/unique_fd.h"
#include "platform/wire.h"
#include "qvx/clsa.h"

namespace qvx {
namespace {

// The argument is a pointer to the descriptor, not the descriptor itself. MSG_NOSIGNAL turns a
// closed peer into a plain error, where a signal would end the test program.
int32_t send_message(void* socket, void* message, uint32_t length) {
  return ::send(*static_cast<int*>(socket), message, length, MSG_NOSIGNAL) == ssize_t(length) ? 0 : -1;
}

int32_t receive_message(void* socket, void* buffer, uint32_t size, uint32_t wait) {
  // A limit of zero would mean to wait for ever, hence the extra microsecond: a wait of 0 becomes
  // 1 microsecond, and 1500 becomes 1 second and 500,001 microseconds.
  const timeval limit{wait / 1000, suseconds_t(wait % 1000) * 1000 + 1};
  ::setsockopt(*static_cast<int*>(socket), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
  // A closed end and an expired limit both give -1, so the return value alone doesn't tell them
  // apart.
  return ::recv(*static_cast<int*>(socket), buffer, size, 0) > 0 ? 0 : -1;
}

/// Two ends that carry one message a piece.
class Handshake_ : public testing::Test {
 protected:
  Handshake_() {
    // SOCK_SEQPACKET keeps the bounds of messages, so one recv yields one message and never parts
    // of two.
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends_), 0);
    owner_.reset(ends_[0]);
    peer_.reset(ends_[1]);
  }

  // The directory picks the role: with one, this end asks for the peer's account and gets its name
  // in user_. With null it asks for none and passes no buffer.
  uint32_t validate(int end, const char* directory, clsactx** context, uint32_t seconds = 20) {
    char* const user = directory ? user_ : nullptr;
    return clsavalidate(&error_, context, &ends_[end], send_message, receive_message, directory, seconds,
                        user, directory ? user_size_ : 0);
  }

  std::string take() {
    std::string message(2000, '\0');
    // An error counts as an empty message, since a length of -1 would become a huge size.
    message.resize(size_t(std::max<ssize_t>(0, ::recv(ends_[1], message.data(), message.size(), 0))));
    return message;
  }
  void give(const std::string& message) { ::send(ends_[1], message.data(), message.size(), MSG_NOSIGNAL); }

  /// A message as a peer would write it.
  static std::string message(uint16_t type, uint16_t flags = 0, const std::string& body = {}) {
    WireWriter writer;
    // The length covers the 52 bytes ahead of the body: 4 for itself, 2 for the type, 42 zeros, 2
    // for the flags and 2 more zeros. A body of 4 bytes therefore makes 56.
    writer.number<uint32_t>(uint32_t(52 + body.size())).number<uint16_t>(type).zeros(42);
    return writer.number<uint16_t>(flags).zeros(2).bytes(body).take();
  }

  // Plain numbers, because the callbacks get pointers to them. The UniqueFd members close them.
  int ends_[2];
  UniqueFd owner_, peer_;
  slosError error_{};
  char user_[161] = "";
  uint32_t user_size_ = sizeof user_;
};

TEST_F(Handshake_, BothSidesLearnTheOutcome) {
  // Each result tells what the other side decided, not what the caller did: in the second row the
  // server refuses, so the peer gets clsaretREJECT while the server itself gets clsaretAUTH.
  struct {
    int accepts_peer, accepts_server;
    uint32_t server_result, peer_result;
  } const cases[] = {{1, 1, clsaretAUTH, clsaretAUTH},
                     {0, 1, clsaretAUTH, clsaretREJECT},
                     {1, 0, clsaretREJECT, clsaretAUTH}};
  for (const auto& row : cases) {
    // Each side waits for messages from the other, so the two can't take turns on one thread.
    std::thread peer([&] {
      clsactx* context;
      slosError error;
      uint32_t verdict = 0;
      EXPECT_EQ(
          clsavalidate(&error, &context, &ends_[1], send_message, receive_message, nullptr, 20, nullptr, 0),
          0u);
      EXPECT_EQ(clsaauthorize(&error, context, 20, row.accepts_server, &verdict), row.peer_result);
      // The verdict is the code received from the server: 1 for acceptance, 5 for refusal.
      EXPECT_EQ(verdict, row.accepts_peer ? 1u : 5u);
    });
    clsactx* context;
    uint32_t verdict = 0;
    EXPECT_EQ(validate(0, "/auth", &context), clsaretSUCC);
    // Both ends live in this process, so the proved account is the one that runs the test.
    EXPECT_STREQ(user_, ::getpwuid(::getuid())->pw_name);
    EXPECT_EQ(clsaauthorize(&error_, context, 20, row.accepts_peer, &verdict), row.server_result);
    EXPECT_EQ(clsaauthorize(&error_, context, 20, 1, &verdict), clsaretBADPARM) << "the context is gone";
    peer.join();
  }
}

/// Peers that want to pass without answering the challenge of this side.
TEST_F(Handshake_, CheatingPeersFail) {
  // Each row has the peer send two messages: the one that start makes, then a response of type 2
  // or, if it claims no answer, a result of type 3 that says 1, as if all were accepted.
  struct {
    const char* what;
    uint32_t result;
    std::string (*start)(const std::string& challenge);  // the peer's start message, made of this side's
    bool claims_to_have_answered;
  } const cases[] = {
      {"a start message that ends before the challenge it announces", clsaretPROTERR,
       [](const std::string&) { return message(1, 1); }, true},
      {"this side's own challenge", clsaretPROTERR, [](const std::string& start) { return start; }, true},
      {"a challenge without its end", clsaretPROTERR,
       [](const std::string&) { return message(1, 1, std::string("\1\0\0\0abc", 7)); }, true},
      {"a challenge that names a file", clsaretOSD,
       [](const std::string&) { return message(1, 1, std::string("\1\0\0\0/etc/passwd\0", 16)); }, true},
      {"a response without an answer", clsaretOSD, [](const std::string&) { return message(1); }, true},
      {"a result in place of a response", clsaretPROTERR, [](const std::string&) { return message(1); },
       false},
      {"a response in place of a start", clsaretPROTERR, [](const std::string&) { return message(2); },
       false},
  };
  for (const auto& row : cases) {
    std::thread peer([&] {
      // Waits for this side's start message first, because one row sends it straight back.
      give(row.start(take()));
      give(row.claims_to_have_answered ? message(2) : message(3, 0, std::string("\1\0\0\0", 4)));
    });
    clsactx* context;
    EXPECT_EQ(validate(0, "/auth", &context), row.result) << row.what;
    uint32_t verdict = 0;
    // Saying yes after a failed validation must not turn it into a success.
    EXPECT_NE(clsaauthorize(&error_, context, 20, 1, &verdict), clsaretAUTH) << row.what;
    peer.join();
    // The rows share one pair of sockets. Messages left unread at either end would be taken for
    // those of the next row.
    char rest[2000];
    for (const int end : ends_) {
      while (::recv(end, rest, sizeof rest, MSG_DONTWAIT) > 0) continue;
    }
  }
}

// The peer does answer the challenge, but with a changed number. It lets the library do so over a
// second pair of sockets, then claims on the first that the answer is there.
TEST_F(Handshake_, AWrongAnswerIsToldToThePeer) {
  std::thread peer([&] {
    const std::string start = take();
    // 52 bytes, the number of 4 bytes, a name and its closing zero: a name of 20 characters makes
    // 77.
    EXPECT_EQ(start.size(), 57 + std::strlen(start.c_str() + 56));
    give(message(1));
    // The peer's own library answers, with another number than the one that was sent.
    clsactx* answering;
    slosError error;
    int pair[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET, 0, pair), 0);
    const UniqueFd one(pair[0]), two(pair[1]);
    std::string changed = start;
    changed[52] = char(changed[52] + 1);
    // Sent ahead of the call that reads it. The socket keeps the message, so no further thread is
    // needed.
    ASSERT_EQ(::send(pair[0], changed.data(), changed.size(), 0), ssize_t(changed.size()));
    EXPECT_EQ(
        clsavalidate(&error, &answering, &pair[1], send_message, receive_message, nullptr, 20, nullptr, 0),
        clsaretSUCC);
    clsaterm(&error, answering);
    give(message(2));
    // The result carries code 4. Bytes 8 to 11 are ones on the wire, where the helper writes
    // zeros.
    EXPECT_EQ(take(), message(3, 0, std::string("\4\0\0\0", 4)).replace(8, 4, "\1\1\1\1"));
  });
  clsactx* context;
  // No clsaauthorize follows, and still the peer gets its result: a wrong answer is refused
  // without waiting for a decision.
  EXPECT_EQ(validate(0, "/auth", &context), clsaretREJECT);
  clsaterm(&error_, context);
  peer.join();
}

TEST_F(Handshake_, SilenceAndClosedEndsAreToldApart) {
  clsactx* context;
  // The peer's end is open but nobody answers, so the limit of one second runs out.
  EXPECT_EQ(validate(0, nullptr, &context, 1), clsaretTIMEOUT);
  clsaterm(&error_, context);
  peer_.reset();
  // Here the limit is back at 20 seconds, but the closed end is reported as a failure of its own.
  EXPECT_EQ(validate(0, nullptr, &context), clsaretNETFAIL);
  clsaterm(&error_, context);
}

TEST_F(Handshake_, NobodyDecidesOnPartOfAName) {
  // Room for two characters and the closing zero, while a name like root needs 5 bytes.
  user_size_ = 3;
  std::thread peer([&] {
    clsactx* context;
    slosError error;
    clsavalidate(&error, &context, &ends_[1], send_message, receive_message, nullptr, 20, nullptr, 0);
    clsaterm(&error, context);
  });
  clsactx* context;
  EXPECT_EQ(validate(0, "/auth", &context), clsaretBUF2SHORT);
  // Accepting is refused with the same error, so a caller that overlooked the first one still
  // can't let the peer in.
  EXPECT_EQ(clsaauthset(context, 1), clsaretBUF2SHORT);
  clsaterm(&error_, context);
  peer.join();
}

TEST_F(Handshake_, CallsThatAreNotDueSendNothing) {
  clsactx* context;
  EXPECT_EQ(clsainit(&error_, &context, send_message, nullptr), clsaretBADPARM);
  // A failed call sets the context to null, so there is nothing left to release.
  EXPECT_EQ(context, nullptr);
  EXPECT_EQ(clsaterm(&error_, nullptr), clsaretSUCC);
  EXPECT_EQ(validate(0, std::string(513, 'x').c_str(), &context), clsaretBADPARM);
  EXPECT_EQ(context, nullptr);
  ASSERT_EQ(clsainit(&error_, &context, send_message, receive_message), clsaretSUCC);
  // No handshake has started, so there is nobody to decide on yet.
  EXPECT_EQ(clsaauthset(context, 1), clsaretPROTERR);
  EXPECT_EQ(clsaauthstart(&error_, context, &ends_[0], nullptr, 1), clsaretPROTERR);
  EXPECT_EQ(clsaterm(&error_, context), clsaretSUCC);
  char nothing;
  // None of the refused calls has put a message on the wire, or this would find one.
  EXPECT_LT(::recv(ends_[1], &nothing, 1, MSG_DONTWAIT), 0);
  EXPECT_STREQ(clsacode2reason(4), "The data supplied was incorrect or could not be accessed");
  EXPECT_STREQ(clsacode2reason(-1), "The authorization code is unknown");
}

/// The callbacks have no argument yet.
TEST_F(Handshake_, AMessageBeforeTheStartIsNotReceivedAndHarmsNothing) {
  clsactx* context;
  ASSERT_EQ(clsainit(&error_, &context, send_message, receive_message), clsaretSUCC);
  // The descriptor reaches the callbacks only with clsaauthstart, so receive_message would have a
  // null pointer to follow if it were called now. The early call is refused, and the context can
  // still be started.
  EXPECT_EQ(clsaauthmsg(&error_, context, nullptr, 0, nullptr, 10), clsaretPROTERR);
  EXPECT_EQ(clsaauthstart(&error_, context, &ends_[0], nullptr, 1), clsaretSUCC);
  EXPECT_EQ(clsaterm(&error_, context), clsaretSUCC);
}

}  // namespace
}  // namespace qvx

/*
 * Tests how one local program proves to another which account it runs as. The verifier prepares a
 * challenge text, from which the path of a Unix socket follows; the prover answers with a 32-bit
 * number over that socket, and check gives the verifier the account's name and the number. A
 * handle goes through prepare, check and cleanup, in this order. Some tests use these C calls,
 * others LocalChallenge and answer_challenge directly, where deadlines, connections and the
 * permitted asker can be given. Much of the rest is about answers that must be refused and peers
 * that must not hold up the verifier.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "osd/local_challenge.h"
#include "platform/local_socket.h"
#include "platform/state_dir.h"
#include "platform/stream.h"
#include "qvx/scls_auth.h"
#include "support/child.h"
#include "support/slow_descriptor.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

class LocalAuth : public testing::Test {
 protected:
  LocalAuth() { scls_meta_ctx_init(&context_, &error_, 0); }

  int prepare(const char* name = "C:\\auth/A0012345") {
    return scls_auth_response_prepare(&context_, &error_, 0, &verifier_, name, challenge_);
  }
  int check() { return scls_auth_response_check(&context_, &error_, 0, &verifier_, user_, &answer_); }
  int cleanup() { return scls_auth_cleanup(&context_, &error_, 0, &verifier_); }

  // Reaches the verifier's socket without answer_challenge, so that a test can send too little or
  // nothing. It needs a challenge_ filled by prepare.
  UniqueFd connect() const {
    const sockaddr_un address = address_of_socket(secret_socket_path(challenge_));
    UniqueFd socket(::socket(AF_UNIX, SOCK_STREAM, 0));
    EXPECT_EQ(::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return socket;
  }

  scls_meta_ctx context_;
  slosError error_{};
  scls_auth verifier_;  // as a caller's memory: not cleared
  char challenge_[512], user_[80];
  uint32_t answer_ = 0;
};

TEST_F(LocalAuth, TellsWhoAnswered) {
  ASSERT_EQ(prepare(), 0);
  // Characters that matter in paths are replaced: the colon by .c and both kinds of slash by .s,
  // so C:\auth/A0012345 becomes C.c.sauth.sA0012345 and stays a single file name.
  EXPECT_TRUE(std::string(challenge_).starts_with("\\\\.\\pipe\\C.c.sauth.sA0012345")) << challenge_;
  // Under root the prover becomes another account, so the name reported can't be the verifier's
  // own by mistake. Others can't switch and answer as themselves.
  const char* const user = ::getuid() == 0 ? "nobody" : nullptr;
  Child prover(
      [&] {
        scls_auth handle;
        const int result = scls_auth_response_set(&context_, &error_, 0, &handle, challenge_, 0xfa3b8654);
        return result + scls_auth_cleanup(&context_, &error_, 0, &handle);
      },
      user);
  EXPECT_EQ(prover.wait(), 0);
  ASSERT_EQ(check(), 0) << error_.other;
  EXPECT_STREQ(user_, user ? user : ::getpwuid(::getuid())->pw_name);
  EXPECT_EQ(answer_, 0xfa3b8654);
  EXPECT_EQ(cleanup(), 0);
  // Cleanup must leave neither the socket nor the file of the challenge behind.
  EXPECT_TRUE(std::filesystem::is_empty(state_dir() + "/sockets"));
  EXPECT_TRUE(std::filesystem::is_empty(state_dir() + "/challenges"));
  EXPECT_EQ(cleanup(), 1);
  EXPECT_STREQ(error_.other, "Invalid auth handle");
}

TEST_F(LocalAuth, AnAnswerMayComeAfterACheckGaveUp) {
  const auto challenge = LocalChallenge::prepare(&error_, "a");
  // Nobody has answered, so this runs out after a millisecond. The challenge must outlive it: the
  // answer below is then found without waiting at all.
  EXPECT_FALSE(challenge->check(&error_, Deadline::after(std::chrono::milliseconds(1))));
  EXPECT_STREQ(error_.location, "respcheck2");
  EXPECT_TRUE(answer_challenge(&error_, challenge->text().c_str(), 7));
  EXPECT_TRUE(challenge->check(&error_, Deadline::after(std::chrono::milliseconds(0))));
  EXPECT_EQ(challenge->answer(), 7u);
}

TEST_F(LocalAuth, HalfAnAnswerIsNone) {
  ASSERT_EQ(prepare(), 0);
  UniqueFd client = connect();
  // An answer is four bytes. Two and then the end of the connection must count as a failure, not
  // as a smaller number.
  ASSERT_EQ(::send(client.get(), "ab", 2, 0), 2);
  client.reset();
  EXPECT_EQ(check(), 1);
  EXPECT_STREQ(error_.other, "auth_thread_failed [5, 0]");
  EXPECT_EQ(cleanup(), 0);
}

TEST_F(LocalAuth, ASilentClientHoldsNobody) {
  ASSERT_EQ(prepare(), 0);
  const UniqueFd client = connect();
  // The client stays connected and sends nothing; cleanup has to return without waiting for it.
  EXPECT_EQ(cleanup(), 0);
}

TEST_F(LocalAuth, DescriptorsOfAProverHoldNobody) {
  SlowDescriptor slow;
  ASSERT_EQ(prepare(), 0);
  const UniqueFd prover = connect();
  // Started before anything is sent, so the bound below covers receiving the descriptor as well as
  // cleaning up after it.
  const auto begin = std::chrono::steady_clock::now();
  if (!slow.send_over(prover.get())) {
    EXPECT_EQ(::send(prover.get(), "1234", 4, 0), 4);
    EXPECT_EQ(check(), 0);
  }
  EXPECT_EQ(cleanup(), 0);
  // Had the verifier waited for the descriptor it was sent, this would take about kLingers.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, SlowDescriptor::kLingers / 2);
}

TEST_F(LocalAuth, ChallengesThatNameFilesAreRefused) {
  const TempDir dir;
  const std::string file = dir.file("victim");
  write_file(file, "before");
  for (const std::string& text :
       std::vector<std::string>{file, "\\\\.\\pipe\\" + file, "\\\\.\\pipe\\..\\..\\x", ""}) {
    scls_auth handle;
    EXPECT_EQ(scls_auth_response_set(&context_, &error_, 0, &handle, text.c_str(), 1), 1) << text;
    EXPECT_STREQ(error_.location, "respset2");
  }
  EXPECT_EQ(read_file(file), "before");
}

TEST_F(LocalAuth, ALinkToAnotherSocketIsNotFollowed) {
  const TempDir dir;
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = ""};
  // One byte is kept back, so the path stays terminated by the zero set above.
  dir.file("service").copy(address.sun_path, sizeof address.sun_path - 1);
  const UniqueFd service(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0));
  ASSERT_EQ(::bind(service.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(::listen(service.get(), 1), 0);
  // Prepared and cleaned up only to get a well-formed challenge whose socket path is free for the
  // link.
  ASSERT_EQ(prepare(), 0);
  ASSERT_EQ(cleanup(), 0);
  std::filesystem::create_symlink(address.sun_path, secret_socket_path(challenge_));
  EXPECT_FALSE(answer_challenge(&error_, challenge_, 1));
  // The service doesn't block, so accept fails at once when nobody has connected, which proves
  // that the link was not followed.
  EXPECT_LT(::accept(service.get(), nullptr, nullptr), 0);
}

/// Others would be taken for the prover, or fill the line before it.
TEST_F(LocalAuth, IsFoundOnlyByWhoWasTold) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  ASSERT_EQ(prepare(), 0);
  Child watcher(
      [&] {
        // Two ways to learn of a challenge without being told: listing the folder, and reading
        // /proc/net/unix, which shows the paths of bound sockets to other accounts as well. The
        // exit status tells which one worked.
        if (::open((state_dir() + "/challenges").c_str(), O_RDONLY | O_DIRECTORY) >= 0) return 1;
        std::ifstream sockets("/proc/net/unix");
        for (std::string line; std::getline(sockets, line);) {
          const size_t path = line.find(state_dir());
          if (path == line.npos) continue;
          sockaddr_un address{.sun_family = AF_UNIX, .sun_path = ""};
          line.copy(address.sun_path, sizeof address.sun_path - 1, path);
          const UniqueFd socket(::socket(AF_UNIX, SOCK_STREAM, 0));
          if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0)
            return 2;
        }
        return 0;
      },
      "nobody");
  EXPECT_EQ(watcher.wait(), 0);
  // The watcher's attempts must not have used up the challenge: whoever holds the text can still
  // answer.
  EXPECT_TRUE(answer_challenge(&error_, challenge_, 7));
  EXPECT_EQ(check(), 0);
  EXPECT_STREQ(user_, "root");
  EXPECT_EQ(cleanup(), 0);
}

/// A peer could hand on the challenge of somebody whom it wants to deceive.
TEST_F(LocalAuth, AnswersOnlyWhoMayAsk) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  secret_socket_path("");  // makes the folder, as the first program of root does
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  const Child verifier(
      [&] {
        prepare();
        // The pipe brings the challenge to the parent. Pausing keeps this process alive, and with
        // it the socket on which the answer is awaited.
        if (::write(ends[1], challenge_, sizeof challenge_) > 0) ::pause();
        return 0;
      },
      "daemon");
  ASSERT_EQ(::read(ends[0], challenge_, sizeof challenge_), ssize_t(sizeof challenge_));
  // The last argument is the account that may ask. The verifier runs as daemon, so nobody doesn't
  // fit, and the refusal must leave the challenge open for the right call after it.
  EXPECT_FALSE(answer_challenge(&error_, challenge_, 7, {}, ::getpwnam("nobody")->pw_uid));
  EXPECT_TRUE(answer_challenge(&error_, challenge_, 7, {}, ::getpwnam("daemon")->pw_uid));
}

/// Whoever was given a challenge on one connection could hand it on over another.
TEST_F(LocalAuth, AnswersOnlyOnTheConnectionOfTheChallenge) {
  Stream listener = Stream::listen(Endpoint::local("verifier"));
  const auto connect = [] {
    bool is_pending;
    return Stream::connect(Endpoint::local("verifier"), Deadline::never(), is_pending);
  };
  // Initialized from left to right: accept runs before other connects, so verifier is the far end
  // of prover and not of other.
  const Stream prover = connect(), verifier = *listener.accept(), other = connect();
  const ConnectionEnds provers(prover.fd()), verifiers(verifier.fd()), others(other.fd());
  const auto challenge = LocalChallenge::prepare(&error_, "a", verifiers);
  const char* const text = challenge->text().c_str();
  // Another connection, the right connection seen from the wrong end, and no connection at all.
  for (const ConnectionEnds& wrong : {others, verifiers, ConnectionEnds()}) {
    EXPECT_FALSE(answer_challenge(&error_, text, 7, wrong));
  }
  // He may also give the place where the answer is taken a name that fits the other connection.
  const std::string alias = LocalChallenge::prepare(&error_, "a", others.seen_from_there())->text();
  std::filesystem::create_hard_link(secret_socket_path(text), secret_socket_path(alias));
  // The alias fits the connection and leads to a live socket, yet the challenge waiting there
  // belongs to the other connection, so it must be refused.
  EXPECT_FALSE(answer_challenge(&error_, alias.c_str(), 7, others));
  std::filesystem::remove(secret_socket_path(alias));
  EXPECT_TRUE(answer_challenge(&error_, text, 7, provers));

  ASSERT_EQ(prepare(), 0);
  EXPECT_FALSE(answer_challenge(&error_, challenge_, 7, provers)) << "it names no connection";
  EXPECT_EQ(cleanup(), 0);
}

TEST_F(LocalAuth, NamesHaveALimit) {
  // The limit applies to the name after replacement: 468 plain characters fit and 469 don't. A dot
  // is the replacement's own sign and takes two, so 235 dots need 470.
  EXPECT_EQ(prepare(std::string(468, 'x').c_str()), 0);
  EXPECT_EQ(cleanup(), 0);
  EXPECT_EQ(prepare(std::string(469, 'x').c_str()), 1);
  EXPECT_STREQ(error_.location, "respprep3");
  EXPECT_EQ(prepare(std::string(235, '.').c_str()), 1);
  EXPECT_EQ(prepare(nullptr), 1);
  EXPECT_STREQ(error_.location, "respprep2");
}

}  // namespace
}  // namespace qvx

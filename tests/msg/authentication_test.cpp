/*
 * Connects clients to a listener that asks for their account, and checks what each side is told. A
 * fixture runs its tests in eight forms: layer mode 1 or 2, tcp or IPC, and authentication in the
 * answering thread or in the background. Its answer method hides the last difference, so a test
 * sees one outcome either way. An account belongs to a process, so clients under another one run
 * in a child and report by exit code, and tests that cannot do without one are skipped unless root
 * runs them. The tests after the fixture cover long names, servers that change their account, and
 * a fork during a lookup.
 */
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <thread>

#include "msg/connect.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "osd/local_challenge.h"
#include "platform/environment.h"
#include "platform/local_socket.h"
#include "platform/poller.h"
#include "platform/stream.h"
#include "platform/wire.h"
#include "qvx/clsc_select.h"
#include "support/any_answer.h"
#include "support/background.h"
#include "support/child.h"
#include "support/silent_directory.h"
#include "support/temp_dir.h"
#include "support/waiter.h"

namespace qvx {
namespace {

/// Another account than the server's, if the test may change its own.
const char* other_user() { return ::getuid() == 0 ? "nobody" : nullptr; }

// As root the clients run as "nobody", otherwise under the account of the test itself.
std::string expected_user() { return other_user() ? other_user() : ::getpwuid(::getuid())->pw_name; }

// The status starts with 99 because 0 would read as success.
struct Outcome {
  uint32_t status = 99;
  std::string user;
  clsccon* connection = nullptr;
};

/// A server that asks for the account of whoever connects, in the answering thread or in the background.
class Authentication_ : public testing::TestWithParam<std::tuple<uint32_t, std::string, bool>> {
 protected:
  Authentication_() : server_(std::get<0>(GetParam())), in_background_(std::get<2>(GetParam())) {
    listener_ =
        server_.listen(std::get<1>(GetParam()), address_, in_background_ ? CLSC_CON_AUTH_BACKGROUND : 0);
  }

  // Without the background, clscanswer does the whole exchange within the given seconds. With it,
  // the call returns early, and the method waits for the event and then fetches the status and the
  // account with clscauthcheck.
  Outcome answer(clscauthfn authorise = nullptr, uint32_t seconds = 20) {
    Outcome outcome;
    char user[161] = "";
    outcome.status = clscanswer(listener_, nullptr, &outcome.connection, "/auth", authorise, user,
                                sizeof user, seconds, CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
    if (in_background_ && outcome.status == 0) {
      // Until the event has come, the connection must refuse both directions.
      char bytes[100];
      EXPECT_EQ(clscreceive(outcome.connection, bytes, sizeof bytes, 0, 0, 0), CLSC_NOT_ACTIVE);
      std::string early = message(48);
      EXPECT_EQ(clscsend(outcome.connection, early.data(), 48), CLSC_NOT_ACTIVE);
      static clsccon* authenticated;
      // A static keeps its value between calls. Without this line the connection of an earlier
      // answer would end the loop below at once.
      authenticated = nullptr;
      const auto note = [](clsccon* connection, uint32_t event, clscugblm*, void*) {
        if (event == CLSC_EVENT_AUTHENTICATED) authenticated = connection;
      };
      while (!authenticated) clscselect(server_.block(), note, 1000, 0, CLSC_SELECT_BLOCK);
      EXPECT_EQ(authenticated, outcome.connection);
      outcome.status = clscauthcheck(outcome.connection, user, sizeof user);
    }
    outcome.user = user;
    return outcome;
  }

  LayerUser server_;
  const bool in_background_;
  std::string address_;
  clsccon* listener_;
};

TEST_P(Authentication_, TheServerLearnsWhoConnects) {
  Child client(
      [&] {
        const LayerUser user(1);
        clsccon* const connection = user.connect(address_, CLSC_CON_AUTHENTICATE);
        std::string bytes;
        // The exit code is 0 only if the 60 bytes went out and something came back, so the child
        // also proves that the connection works after the exchange.
        return connection && send(connection, message(60)) == 0 && receive(connection, bytes) == 0 ? 0 : 1;
      },
      other_user());
  const Outcome outcome = answer();
  EXPECT_EQ(outcome.status, 0u);
  EXPECT_EQ(outcome.user, expected_user());
  std::string bytes;
  EXPECT_EQ(receive(outcome.connection, bytes), 0u);
  EXPECT_EQ(send(outcome.connection, bytes), 0u);
  EXPECT_EQ(client.wait(), 0);
}

TEST_P(Authentication_, ARefusalIsHeardOnBothSides) {
  std::thread client([&] {
    const LayerUser user(1);
    user.connect(address_, CLSC_CON_AUTHENTICATE, CLSC_FAILED);
  });
  // Yields 0 in both cases. As root, the client thread is "root" while "nobody" is expected.
  // Otherwise other_user is null and the second half is false.
  const auto refuse = [](void*, const char* user) {
    return int(expected_user() == user && other_user() != nullptr);
  };
  EXPECT_EQ(answer(refuse).status, CLSC_NOT_AUTHORISED);
  client.join();
}

TEST_P(Authentication_, ASilentPeerHoldsNobodyBeyondTheLimit) {
  Stream silent = connect_to(address_);
  // A header of 48 bytes, written by hand, introduces connection 1. After it the peer says nothing
  // more, though its stream stays open.
  clscmsghdr introduction{};
  introduction.length = 48;
  introduction.type = introduction.flags = 1;
  introduction.connection = 1;
  ASSERT_EQ(silent.send(&introduction, 48).bytes, 48u);
  // In the background form the limit of one second is reported through the event and
  // clscauthcheck, and the status is the same.
  EXPECT_EQ(answer(nullptr, 1).status, CLSC_TIMEOUT);
}

TEST_P(Authentication_, OnlyItsOwnAccountsWaitForASilentDirectory) {
  if (!other_user()) GTEST_SKIP() << "needs root, to become another account";
  // Lookups of this one account get no reply as long as the object lives.
  std::optional<SilentDirectory> directory(::getpwnam(other_user())->pw_uid);
  Child stranger([&] { return LayerUser(1).connect(address_, CLSC_CON_AUTHENTICATE, CLSC_FAILED) ? 1 : 0; },
                 other_user());
  clsccon* waiting = nullptr;
  std::thread answering([&] {
    char user[161];
    // In the answering thread the stranger's lookup uses up the one second and gives CLSC_TIMEOUT.
    // In the background form the call returns before the lookup is over, hence CLSC_DONE.
    const uint32_t status = clscanswer(listener_, nullptr, &waiting, "/auth", nullptr, user, sizeof user,
                                       in_background_ ? 0 : 1, CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
    EXPECT_EQ(status, in_background_ ? CLSC_DONE : CLSC_TIMEOUT);
  });
  // The second client may come only when the stranger's lookup hangs, otherwise it might be served
  // first and the test would prove nothing.
  SilentDirectory::wait_until_asked();
  std::thread client([&] { LayerUser(1).connect(address_, CLSC_CON_AUTHENTICATE); });
  const Outcome outcome = answer();
  EXPECT_EQ(outcome.status, 0u);
  EXPECT_EQ(outcome.user, "root");
  client.join();
  answering.join();
  // Closed before the stranger is waited for, whose connect has to fail for its exit code to be 0.
  if (waiting) clscdisc(waiting);
  EXPECT_EQ(stranger.wait(), 0);
}

// The lengths are given because a literal would otherwise end at its first zero byte. kAccepted is
// built from kNothing, which is declared before it, and has 8 bytes.
const std::string kNothing(4, '\0'), kAccepted = kNothing + std::string("\1\0\0\0", 4);

TEST_P(Authentication_, ARefusedPeerCannotAcceptItself) {
  std::thread peer([&] {
    HandwritingPeer peer(address_);
    const std::string start = peer.take();
    // The peer sends its part without heeding the server's replies and ends with the acceptance,
    // although the callback below refuses it. Then it reads until the stream ends.
    peer.give(1, 2, kNothing);
    EXPECT_TRUE(answer_any_challenge(start));
    peer.give(2, 2, kNothing);
    peer.give(3, 2, kAccepted);
    while (!peer.take().empty()) continue;
  });
  const Outcome outcome = answer([](void*, const char*) { return 0; });
  EXPECT_EQ(outcome.status, CLSC_NOT_AUTHORISED);
  if (outcome.connection) {
    // If a connection was handed out all the same, it must not have become usable. Closing it ends
    // the stream, on which the peer's loop and so the join depend.
    EXPECT_EQ(send(outcome.connection, message(48)), CLSC_NOT_ACTIVE);
    clscdisc(outcome.connection);
  }
  peer.join();
}

/// Has a more powerful process, which connects to the peer, answer the challenge that the peer was given.
TEST_P(Authentication_, APeerCannotPassAsWhoAnsweredForIt) {
  if (!other_user()) GTEST_SKIP() << "needs root, to become another account";
  // SOCK_SEQPACKET keeps the borders between messages, so one recv gets the whole challenge.
  int ends[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);
  const UniqueFd victims(ends[0]), peers(ends[1]);
  Child impostor(
      [&] {
        HandwritingPeer peer(address_);
        const std::string start = peer.take();
        peer.give(1, 2, kNothing);
        char answered;
        // Passes the challenge on and waits for one byte, so that the reply has been given before
        // the impostor goes on with the exchange.
        if (::send(peers.get(), start.data(), start.size(), 0) < 0 ||
            ::recv(peers.get(), &answered, 1, 0) < 1)
          return 1;
        peer.give(2, 2, kNothing);
        peer.give(3, 2, kAccepted);
        while (!peer.take().empty()) continue;
        return 0;
      },
      other_user());
  // Runs in the test's own process and so answers as root, while the connection belongs to a child
  // under the other account.
  std::thread victim([&] {
    std::string start(1024, '\0');
    start.resize(size_t(::recv(victims.get(), start.data(), start.size(), 0)));
    EXPECT_TRUE(answer_any_challenge(start));
    EXPECT_EQ(::send(victims.get(), "", 1, 0), 1);
  });
  const Outcome outcome = answer();
  EXPECT_EQ(outcome.status, CLSC_NOT_AUTHORISED);
  victim.join();
  if (outcome.connection) clscdisc(outcome.connection);
  EXPECT_EQ(impostor.wait(), 0);
}

/// A server hands on the challenge of somebody whom it wants to deceive with the account of its client.
TEST(AuthenticatedClient, AnswersNoChallengeOfThirds) {
  if (!other_user()) GTEST_SKIP() << "needs root, to become other accounts";
  // The pipe is used twice, first for the challenge and then for the byte that says the server
  // listens. The server is started only after the text was read, so the two cannot mix.
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  secret_socket_path("");  // makes the folders, as the first program of root does
  Child verifier(
      [&] {
        slosError error;
        const auto challenge = LocalChallenge::prepare(&error, "x");
        const std::string& text = challenge->text();
        if (::write(ends[1], text.data(), text.size()) < 0) return 1;
        // Exit code 2 means that somebody answered the challenge within three seconds. The test
        // expects 0, after root's client was given this text by the server.
        return challenge->check(&error, Deadline::after(std::chrono::seconds(3))) ? 2 : 0;
      },
      "daemon");
  std::string text(LocalChallenge::kTextSize, '\0');
  text.resize(size_t(::read(ends[0], text.data(), text.size())));

  Child server(
      [&] {
        Stream listener = Stream::listen(Endpoint::local("impostor"));
        if (::write(ends[1], "", 1) < 0) return 1;
        Poller poller;
        Poller::Event events[1];
        poller.watch(listener.fd(), 1, true, false);
        poller.wait(events, Deadline::never());
        std::optional<Stream> client = listener.accept();
        const std::string body = WireWriter()
                                     .number<uint16_t>(1)
                                     .number<uint16_t>(0)
                                     .number<uint32_t>(7)
                                     .bytes(text)
                                     .zeros(1)
                                     .take();
        // A frame comes with a body of its own, so the first 48 bytes are kept and the real body
        // is put behind them. The length in the header therefore counts 48 and the body.
        const std::string all =
            frame(48, 1, 1) + frame(48 + uint32_t(body.size()), 1, 2).substr(0, 48) + body;
        client->send(all.data(), all.size());
        // Longer than the verifier's three seconds, so the stream does not end while an answer
        // could still count.
        std::this_thread::sleep_for(std::chrono::seconds(4));
        return 0;
      },
      other_user());
  char ready;
  ASSERT_EQ(::read(ends[0], &ready, 1), 1);
  LayerUser(1).connect("(ADDRESS=(PROTOCOL=IPC)(KEY=impostor))", CLSC_CON_AUTHENTICATE, CLSC_FAILED);
  EXPECT_EQ(verifier.wait(), 0);
}

TEST_P(Authentication_, AListenerMayCloseWhileItAuthenticates) {
  std::thread answering([&] {
    clsccon* connection = nullptr;
    char user[161];
    // The status is not looked at. What matters is that the call returns, or the join would hang.
    clscanswer(listener_, nullptr, &connection, "/auth", nullptr, user, sizeof user, 1,
               CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
  });
  HandwritingPeer silent(address_);
  silent.take();  // the challenge: the exchange has begun
  EXPECT_EQ(clscdisc(listener_), 0u);
  answering.join();
}

INSTANTIATE_TEST_SUITE_P(Forms, Authentication_,
                         testing::Combine(testing::Values(1u, 2u), testing::Values("tcp", "IPC"),
                                          testing::Bool()),
                         [](const auto& info) {
                           // Test names may hold letters, digits and underscores. Mode 2 with IPC
                           // in the background, for example, is called threaded_IPC_background.
                           return std::string(std::get<0>(info.param) == 1 ? "plain_" : "threaded_") +
                                  std::get<1>(info.param) + (std::get<2>(info.param) ? "_background" : "");
                         });

TEST(Repository, MayHave458Characters) {
  const LayerUser server(1);
  std::string address;
  clsccon* const listener = server.listen("IPC", address);
  std::thread client([&] { LayerUser(1).connect(address, CLSC_CON_AUTHENTICATE); });
  clsccon* connection = nullptr;
  char user[161] = "";
  EXPECT_EQ(clscanswer(listener, nullptr, &connection, std::string(458, '@').c_str(), nullptr, user,
                       sizeof user, 20, CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
            0u);
  client.join();
}

/// As under a developer's home. Local sockets have room for a hundred letters.
TEST(StateDirectory, MayHaveALongPath) {
  const TempDir place;
  const std::string folder = place.file(std::string(200, 'x'));
  std::filesystem::create_directory(folder);
  // Set before server and client start. Both run in this process and so share its environment.
  set_env("QVX_STATE_DIR", folder.c_str());
  for (const char* const protocol : {"tcp", "IPC"}) {
    const LayerUser server(1);
    std::string address;
    clsccon *const listener = server.listen(protocol, address), *connection = nullptr;
    std::thread client([&] { LayerUser(1).connect(address, CLSC_CON_AUTHENTICATE | kOnlyTrusted); });
    char user[161] = "";
    EXPECT_EQ(clscanswer(listener, nullptr, &connection, "/auth", nullptr, user, sizeof user, 20,
                         CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
              0u);
    client.join();
  }
}

// The group has to go first, because a process that has given up root may no longer change it.
// Real, effective and saved numbers are all set, so there is no way back.
void become(const char* user) {
  const passwd* const account = ::getpwnam(user);
  const gid_t group = account->pw_gid;
  const uid_t number = account->pw_uid;
  EXPECT_EQ(::setresgid(group, group, group), 0);
  EXPECT_EQ(::setresuid(number, number, number), 0);
}

/// The kernel names the account that a local server listened with.
TEST(LocalServer, AuthenticatesClientsAfterItChangedItsAccount) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  // is_waiting starts the answer before the account changes, is_inherited listens in the parent
  // before the fork, and is_root_again listens as "nobody" and then returns to root instead of
  // giving it up.
  struct {
    const char* when;
    uint32_t mode;
    bool is_waiting, is_inherited, is_root_again;
  } const rows[] = {{"before it waits", 1, false, false, false},
                    {"while it waits", 1, true, false, false},
                    {"while its monitor waits", 2, false, false, false},
                    {"in a forked process", 1, false, true, false},
                    {"only to listen", 1, false, false, true}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.when);
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const LayerUser parent(1);
    std::string address;
    clsccon* listener = row.is_inherited ? parent.listen("IPC", address) : nullptr;
    Child server([&] {
      const LayerUser own(row.mode);
      const uid_t nobody = ::getpwnam("nobody")->pw_uid;
      // Only the effective account changes, so the process can become root again later. In the
      // other rows this call sets 0, which it already is.
      EXPECT_EQ(::seteuid(row.is_root_again ? nobody : 0), 0);
      if (!listener) listener = own.listen("IPC", address);
      const auto answer = [&] {
        char user[161] = "";
        clsccon* connection;
        EXPECT_EQ(clscanswer(listener, nullptr, &connection, "/auth", nullptr, user, sizeof user, 20,
                             CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
                  0u);
        // The client further down connects from the parent, which is still root, whatever the
        // server has become.
        EXPECT_STREQ(user, "root");
      };
      std::optional<Waiter> waiting;
      if (row.is_waiting) waiting.emplace(answer);
      if (row.is_root_again) {
        EXPECT_EQ(::seteuid(0), 0);
      } else {
        become("nobody");
      }
      // Tells the parent that the account has changed. A client that came earlier would test
      // nothing new.
      EXPECT_EQ(::write(ends[1], "", 1), 1);
      if (!row.is_waiting) answer();
      // The answer in the other thread has expectations too, so its Waiter is ended before the
      // failures are asked for. They reach the parent by the exit code alone.
      waiting.reset();
      return int(HasFailure());
    });
    char byte;
    ASSERT_EQ(::read(ends[0], &byte, 1), 1);
    server.let_sleep();
    // A look between the new group and the new account is repeated after 10 ms.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    clsccon* second;
    // The child's address is not known in this process, so its key is written out. The key must
    // still be taken although its listener has changed its account.
    ASSERT_EQ(
        clsclisten(LayerUser(1).block(), "(ADDRESS=(PROTOCOL=IPC)(KEY=test listener))", nullptr, &second, 0),
        CLSC_ADDRESS_IN_USE);
    LayerUser(1).connect("(ADDRESS=(PROTOCOL=IPC)(KEY=test listener))", CLSC_CON_AUTHENTICATE);
    EXPECT_EQ(server.wait(), 0);
  }
}

/// Not each time: when it looks between the new group and the new account, that takes 10 ms.
TEST(LocalServer, AuthenticatesTheNextClientAfterItChangedItsAccount) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  int authenticated = 0;
  for (int i = 0; i < 10; ++i) {
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    Child server([&] {
      const LayerUser own(1);
      std::string address;
      clsccon* const listener = own.listen("IPC", address);
      const Waiter waiting([&] {
        char user[161];
        clsccon* connection;
        clscanswer(listener, nullptr, &connection, "/auth", nullptr, user, sizeof user, 20,
                   CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
      });
      become("nobody");
      // The byte is written before waiting is destroyed, so the parent's client comes while the
      // answer is still waited for.
      return ::write(ends[1], "", 1) != 1;
    });
    char byte;
    ASSERT_EQ(::read(ends[0], &byte, 1), 1);
    server.let_sleep();
    const LayerUser client(1);
    clsccon* connection;
    const uint32_t status =
        clscconnect(client.block(), "(ADDRESS=(PROTOCOL=IPC)(KEY=test listener))", nullptr, &connection,
                    nullptr, nullptr, nullptr, 0, 0, CLSC_CON_AUTHENTICATE);
    authenticated += status == CLSC_DONE;
  }
  // At least six of the ten must get through. Unlike the test before, this one connects without a
  // pause, so a few may fall into the 10 ms.
  EXPECT_GT(authenticated, 5);
}

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Background, LetsAServerLookItsClientsUp) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  // Lies in a shared mapping made before the fork, so the child sees what is written later. A new
  // anonymous mapping is filled with zeros, so is_known starts as false.
  struct Place {
    std::atomic<bool> is_known;
    char address[512];
  };
  auto* const place = static_cast<Place*>(
      ::mmap(nullptr, sizeof(Place), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  Child user(
      [&] {
        while (!place->is_known) std::this_thread::yield();
        return LayerUser(1).connect(place->address, CLSC_CON_AUTHENTICATE) ? 0 : 1;
      },
      "nobody");
  // The first function fills these variables, and the second uses them in a process that was
  // forked from it. The server is a plain pointer, so that the second function alone ends it.
  std::optional<SilentDirectory> directory;
  LayerUser* server = nullptr;
  clsccon* client = nullptr;
  pid_t first = 0;
  Background daemon(
      [&] {
        first = ::getpid();
        directory.emplace(::getpwnam("nobody")->pw_uid);
        server = new LayerUser(2);
        std::string address;
        clsccon* const listener = server->listen("tcp", address, CLSC_CON_AUTH_BACKGROUND);
        std::strcpy(place->address, address.c_str());
        // Set after the address is copied: whoever reads true from the atomic also sees the whole
        // text.
        place->is_known = true;
        EXPECT_EQ(clscanswer(listener, nullptr, &client, "/auth", nullptr, nullptr, 0, 0,
                             CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
                  0u);
        // The fork has to happen while the lookup is under way, so the first function does not
        // return before it was asked.
        SilentDirectory::wait_until_asked();
        // A connection that another thread reads at the fork would fail: now only this one reads.
        clscselect(
            server->block(), [](clsccon*, uint32_t, clscugblm*, void*) {}, 100, 0, CLSC_SELECT_BLOCK);
      },
      [&] {
        while (::getppid() == first) std::this_thread::yield();  // it would read the same stream
        // Lets the lookup finish only now, so that it began before the fork and ends after it.
        directory.reset();
        char name[161] = "";
        uint32_t status;
        while ((status = clscauthcheck(client, name, sizeof name)) == CLSC_NOT_READY)
          std::this_thread::yield();
        EXPECT_EQ(status, 0u);
        EXPECT_STREQ(name, "nobody");
        std::string bytes;
        // The user's layer ends as soon as its connect has returned, so a disconnect is all that
        // is left to receive.
        EXPECT_EQ(receive(client, bytes), CLSC_DISCONNECTED);
        delete server;
      });
  EXPECT_TRUE(daemon.ends_well());
  EXPECT_EQ(user.wait(), 0);
}
#endif

}  // namespace
}  // namespace qvx

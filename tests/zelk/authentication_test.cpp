/*
 * Exercises the handshake by which two endpoints prove their accounts to each other, over TCP,
 * local sockets and shared connections. Honest cases connect two library endpoints and compare the
 * userName attribute on each side; the others put a plain endpoint on one side and write the
 * handshake by hand with message, verdict and packet, reading replies with take. Where two
 * accounts are needed, a child runs as nobody, which takes root, and learns the listener's address
 * through a pipe or socket pair. A listener is therefore set up completely before its name is
 * written, since that write is what lets the child connect. The last tests cover when security may
 * be chosen, many peers at once and a shortage of memory.
 */
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <thread>

#include "platform/local_socket.h"
#include "platform/text.h"
#include "platform/unique_fd.h"
#include "platform/wire.h"
#include "support/any_answer.h"
#include "support/background.h"
#include "support/child.h"
#include "support/short_of_memory.h"
#include "support/silent_directory.h"
#include "zelk/modules/clsa.h"
#include "zelk/plain_peer.h"

namespace qvx::zelk {
namespace {

// Endpoints made without these flags exchange raw bytes, which is why the handwritten peers leave
// them out: they must see and write the packet headers themselves.
constexpr uint32_t kFlags = ZELK_FRAMED | ZELK_AUTHENTICATED;

// An endpoint without authRepository asks its peer for no proof and leaves userName empty. The
// tests set it before any peer connects. The 5 is the length of "/auth" without its terminator.
void challenge_peers(uint64_t endpoint) {
  EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, endpoint, "authRepository", "/auth", 5, 0), 0u);
}

// The account needs an entry in the user database, because the result is dereferenced directly.
// Returning a string copies the name out of storage that the next getpwuid call may overwrite.
std::string name_of(uid_t user) { return ::getpwuid(user)->pw_name; }

/// How long the listener's peers may take.
void limit_time(uint64_t listener, uint32_t milliseconds) {
  // The Use is a named variable so that it lasts while the module pointers below are followed.
  const Use use = ObjectTable::find(listener);
  // Walks from the top module downwards and compares names by content. The endpoint must have a
  // clsa module, since finding it is the only thing that ends the walk.
  Module* module = static_cast<qvx::zelk::Endpoint&>(*use.get()).top();
  while (module->row.name != std::string_view("clsa")) module = module->below;
  module->get<zelkmodClsaEndpData>().timeout = milliseconds;
}

// Messages of the handshake as a peer would write them.

std::string message(uint16_t type, const std::string& body = std::string(4, '\0')) {
  // The header is 4 bytes of total length, 2 of type, 2 of the constant 2 and 40 zeros, 48 in all.
  // The length counts the header too: the default body of 4 bytes gives 52.
  WireWriter writer;
  writer.number<uint32_t>(uint32_t(48 + body.size())).number<uint16_t>(type).number<uint16_t>(2).zeros(40);
  return writer.bytes(body).take();
}
// Both carry an all-zero body, so this start asks the other side for nothing and this response
// only claims that something was done.
const std::string kStart = message(1), kResponse = message(2);
// The code follows 4 zero bytes, at offset 52 of a 56-byte message. The tests use 1 to accept and
// 5 to refuse.
std::string verdict(uint32_t code) { return message(3, WireWriter().zeros(4).number<uint32_t>(code).take()); }
// Puts a 24-byte header in front: 8 bytes of tag, 4 of length and 12 zeros. The length includes
// the header, so kStart with its 52 bytes travels as 76.
std::string packet(const std::string& message) {
  return WireWriter()
      .bytes("zelkPKHD")
      .number<uint32_t>(uint32_t(message.size() + 24))
      .zeros(12)
      .bytes(message)
      .take();
}

/// The next message that a peer gets; empty at the end of the connection.
std::string take(uint64_t endpoint) {
  // The length sits at offset 8 and counts the 24 bytes already read, so they are taken off: a
  // verdict announces 80 and leaves 56 to read.
  const std::string header = receive(endpoint, 24);
  return header.size() < 24 ? "" : receive(endpoint, WireReader(header.substr(8, 4)).number<uint32_t>() - 24);
}

class Authenticated : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(All, Authenticated, testing::Values("tcp://127.0.0.1", "ipc://authenticated"));

// With root, the child becomes nobody and the two sides must report different names, so a side
// that reported its own account would be caught. Without root both sides are the same account.
TEST_P(Authenticated, TellsBothSidesWhoTheOtherIs) {
  const bool is_root = ::getuid() == 0;
  secret_socket_path("");  // makes the folders, as the first program of root does
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  Child client(
      [&] {
        char name[256] = "";
        // Blocks until the parent has a listener and writes its name, so the connect below can't
        // come too early.
        if (::read(ends[0], name, sizeof name) < 1) return 1;
        const Started library;
        const Handle context = make_context(), address = make_address(context, name);
        const Handle endpoint =
            make_endpoint(context, GetParam() == std::string("tcp://127.0.0.1") ? "tcp" : "ipc", kFlags);
        // The client asks for proof as well; otherwise its userName would stay empty and the
        // comparison below would fail.
        challenge_peers(endpoint);
        if (zelkConnectSyncF(ZELK_HERE, endpoint, address, 0)) return 2;
        if (text_of(endpoint, "userName") != (is_root ? "root" : name_of(::getuid()))) return 3;
        if (send(endpoint, "hello") || send(endpoint, "again")) return 4;
        return receive(endpoint, 6) == "answer" ? 0 : 5;
      },
      is_root ? "nobody" : nullptr);
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam(), kFlags);
  challenge_peers(listener);
  // Bounds the accept at 20 seconds, so a child that fails before it connects makes the test fail
  // instead of hang.
  set_number(listener, "timeout.syncAccept", 20'000);
  const std::string name = text_of(listener, "name");
  // The extra byte sends the terminator, so the child can use its buffer as a C string.
  ASSERT_GT(::write(ends[1], name.c_str(), name.size() + 1), 0);
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  EXPECT_EQ(text_of(server, "userName"), is_root ? "nobody" : name_of(::getuid()));
  // The two messages of 5 bytes are read as one run of 10, so this checks content and order, not
  // where one message ends.
  EXPECT_EQ(receive(server, 10), "helloagain");
  EXPECT_EQ(send(server, "answer"), 0u);
  // The child returns a different number for each step that can fail, so the value printed here
  // names the step.
  EXPECT_EQ(client.wait(), 0);
}

/// The kernel names the account that a local server listened with.
TEST(LocalServer, ProvesItselfAfterItGaveRootUp) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  Child server([&] {
    const Started library;
    const Handle context = make_context(), listener = make_listener(context, "ipc://former_root", kFlags);
    challenge_peers(listener);
    set_number(listener, "timeout.syncAccept", 20'000);
    const uid_t nobody = ::getpwnam("nobody")->pw_uid;
    // Changes the real, effective and saved ids together, so the process can't return to root. The
    // listener already exists by then, and the order matters: made afterwards, it would belong to
    // nobody.
    EXPECT_EQ(::setresuid(nobody, nobody, nobody), 0);
    const std::string name = text_of(listener, "name");
    EXPECT_GT(::write(ends[1], name.c_str(), name.size() + 1), 0);
    Handle peer;
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, peer.place(), 0), 0u);
    EXPECT_EQ(text_of(peer, "userName"), "root");
    // Expectations that fail in the child are recorded only there, so they are carried to the
    // parent as the exit code.
    return int(HasFailure());
  });
  char name[256] = "";
  ASSERT_GT(::read(ends[0], name, sizeof name), 0);
  server.let_sleep();
  const Started library;
  const Handle context = make_context(), address = make_address(context, name);
  const Handle client = make_endpoint(context, nullptr, kFlags);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  EXPECT_EQ(server.wait(), 0);
}

TEST_P(Authenticated, AsksNobodyWhoHasNoRepository) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam(), kFlags);
  const Handle address = make_address(context, text_of(listener, "name"));
  const Handle client = make_endpoint(context, nullptr, kFlags);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  // Joining both names checks with one comparison that each is empty.
  EXPECT_EQ(text_of(client, "userName") + text_of(server, "userName"), "");
  // A caller can't fill the gap by naming the peer himself: the attribute refuses to be written.
  EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, server, "userName", "root", 4, 0),
            uint32_t(zelkretPermissions));
}

/// Peers that don't do what they should.
struct Cheat {
  const char* what;
  uint32_t code;  ///< what somebody gets who connects to one
  // Gets a plain endpoint that is already connected, either the accepting or the connecting one.
  // Nearly all of these read until the connection ends, so that it is the other side that ends it.
  std::function<void(uint64_t)> act;
};
const Cheat kCheats[] = {
    {"leaves at once", zelkretAuthFail, [](uint64_t) {}},
    {"refuses", zelkretAuthReject,
     [](uint64_t peer) {
       // This peer really answers the challenge before it refuses. The other side therefore learns
       // its account and yet gets a rejection, unlike with the peers below, whose proof is
       // missing.
       const std::string start = take(peer);
       send(peer, packet(kStart));
       answer_any_challenge(start);
       send(peer, packet(kResponse) + packet(verdict(5)));
       while (!take(peer).empty()) continue;
     }},
    {"accepts itself without an answer", zelkretAuthFail,
     [](uint64_t peer) {
       // The verdict comes where a response is due, so the challenge is still open when the peer
       // claims success.
       send(peer, packet(kStart) + packet(verdict(1)));
       while (!take(peer).empty()) continue;
     }},
    {"says that it has answered", zelkretAuthFail,
     [](uint64_t peer) {
       // The order of messages is right here, but nobody called answer_any_challenge, so the
       // response has nothing behind it.
       send(peer, packet(kStart) + packet(kResponse) + packet(verdict(1)));
       while (!take(peer).empty()) continue;
     }},
    {"sends back the challenge", zelkretAuthFail,
     [](uint64_t peer) {
       // Returns the very start message it received, so the other side meets its own challenge.
       send(peer, packet(take(peer)));
       while (!take(peer).empty()) continue;
     }},
    {"sends data", zelkretAuthFail,
     [](uint64_t peer) {
       // Five bytes are fewer than the 48 of a handshake header.
       send(peer, packet("hello"));
       while (!take(peer).empty()) continue;
     }},
    {"sends too much", zelkretAuthFail,
     [](uint64_t peer) {
       // Announces 2024 bytes but sends 30, the header and 6 bytes of text, and then waits. The
       // other side has to give up without ever getting the rest.
       send(peer, packet(std::string(2000, 'x')).substr(0, 30));
       while (!take(peer).empty()) continue;
     }},
};

TEST_P(Authenticated, ConnectsToNobodyWhoCheats) {
  for (const Cheat& cheat : kCheats) {
    const Started library;
    const Handle context = make_context(), listener = make_listener(context, GetParam());
    const Handle address = make_address(context, text_of(listener, "name"));
    // The accept and the cheat need a thread of their own, because the synchronous connect below
    // returns only when the handshake is over.
    std::thread server([&] {
      Handle peer;
      EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, peer.place(), 0), 0u);
      cheat.act(peer);
    });
    const Handle client = make_endpoint(context, text_of(address, "type").c_str(), kFlags);
    challenge_peers(client);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), cheat.code) << cheat.what;
    // Only the peer that refuses has proved who it is, and it runs in this same process, so its
    // name is the current user's. After the other failures the name must be empty.
    EXPECT_EQ(text_of(client, "userName"), cheat.code == zelkretAuthReject ? name_of(::getuid()) : "");
    // The cheats' reading loops end when the client drops the connection, so this join also shows
    // that a failed connect closes it.
    server.join();
  }
}

TEST_P(Authenticated, AcceptsNobodyWhoCheats) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam(), kFlags);
  challenge_peers(listener);
  const Handle address = make_address(context, text_of(listener, "name"));
  // Counted after the listener and the address exist, so that only objects of the connections
  // below can change the number.
  const size_t before = ObjectTable::size();
  const auto connect = [&](uint32_t flags) {
    Handle peer = make_endpoint(context, nullptr, flags);
    // Succeeds even for the cheats: a peer without the flags takes no part in the handshake and is
    // connected as soon as the transport is.
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, peer, address, 0), 0u);
    return peer;
  };
  std::thread cheats([&] {
    // The temporary handle lasts until the end of the statement, so each cheat has left before the
    // next one connects.
    for (const Cheat& cheat : kCheats) cheat.act(connect(0));
    connect(kFlags);
  });
  // A plain number instead of a Handle, because the endpoint has to be destroyed before the
  // objects are counted again.
  uint64_t accepted = 0;
  // One call has to pass over the seven cheats without reporting them and return the honest peer
  // that comes last.
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &accepted, 0), 0u);
  cheats.join();
  EXPECT_EQ(text_of(accepted, "userName"), name_of(::getuid()));
  zelkDestroyF(ZELK_HERE, accepted, 0);
  EXPECT_EQ(ObjectTable::size(), before);
}

/// No caller could end these connections.
TEST_P(Authenticated, WaitsForNobodyForEver) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam(), kFlags);
  challenge_peers(listener);
  // Has to come before the first connection, since it is set on the listener and meant for its
  // peers.
  limit_time(listener, 50);
  const Handle address = make_address(context, text_of(listener, "name"));
  // Three ways to stall: silence, a start with nothing after it, and a start cut off after 60 of
  // its 76 bytes. Nobody calls accept, and still each peer must see the end of its connection.
  for (const std::string& said : {std::string(), packet(kStart), packet(kStart).substr(0, 60)}) {
    const Handle peer = make_endpoint(context);
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, peer, address, 0), 0u);
    if (!said.empty()) {
      EXPECT_EQ(send(peer, said), 0u);
    }
    while (!take(peer).empty()) continue;
  }
}

TEST_P(Authenticated, KeepsWhatFollowsTheVerdictAtOnce) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam(), kFlags);
  const Handle address = make_address(context, text_of(listener, "name")), peer = make_endpoint(context);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, peer, address, 0), 0u);
  // The listener has no repository and this start asks for nothing, so the start and an accepting
  // verdict complete the peer's part.
  std::string all = packet(kStart) + packet(verdict(1)), expected;
  for (int i = 0; i < 20; ++i) {
    // The first text has 100,000 bytes of 'a' and the other 19 have 10 bytes each, 'b' to 't',
    // which makes 100,190 expected bytes. Distinct letters show texts that are lost or swapped.
    const std::string text(i == 0 ? 100'000 : 10, char('a' + i));
    all += packet(text);
    expected += text;
  }
  // So much data may fill the socket's buffers and block the send until the server reads, so it
  // can't run on the thread that accepts.
  std::thread sender([&] { EXPECT_EQ(send(peer, all), 0u); });
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  EXPECT_TRUE(receive(server, expected.size()) == expected);
  sender.join();
}

/// Whatever callers do meanwhile, the peer sees nothing but the handshake.
TEST_P(Authenticated, SaysNothingElseBeforeThePeerIsKnown) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam());
  const Handle address = make_address(context, text_of(listener, "name"));
  for (const uint32_t flags : {kFlags, ZELK_SHARED | ZELK_AUTHENTICATED}) {
    SCOPED_TRACE(flags);
    const Handle client = make_endpoint(context, nullptr, flags);
    Handle peer;
    // Asynchronous, because the peer must stay silent for a while; the result is fetched by
    // zelkWaitF below.
    ASSERT_EQ(zelkConnectF(ZELK_HERE, client, address, nullptr, 0), 0u);
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, peer.place(), 0), 0u);
    // Offset 4 is the first byte of the type, so this is the start message. Once it has arrived,
    // the client is known to be in the middle of the handshake.
    EXPECT_EQ(take(peer).substr(4, 1), "\1");
    EXPECT_EQ(send(client, "early"), uint32_t(zelkretConnectionInvalid));
    const bool is_shared = flags & ZELK_SHARED;
    for (const bool speaks : {true, false}) {
      if (!is_shared) break;
      const Handle share = make_address(context, text_of(client, "shareName"));
      // Another endpoint joins the shared connection and is gone again at the end of the round,
      // once after trying to send and once without. Neither its arrival nor its departure may
      // reach the peer.
      const Handle other = make_endpoint(context, nullptr, ZELK_SHARED);
      ASSERT_EQ(zelkConnectF(ZELK_HERE, other, share, nullptr, 0), 0u);
      if (speaks) {
        EXPECT_EQ(send(other, "early"), uint32_t(zelkretConnectionInvalid));
      }
    }
    ASSERT_EQ(send(peer, packet(kStart) + packet(verdict(1))), 0u);
    zelkreqinfo record;
    uint32_t count;
    ASSERT_EQ(zelkWaitF(ZELK_HERE, client, &record, 1, &count, ZELK_INFINITE, 0), 0u);
    EXPECT_EQ(record.type, uint32_t(zelkreqtypeConnect));
    EXPECT_EQ(record.ret, 0u);
    // The very next packet is the verdict, type 3. Anything that the early calls had let through
    // would have been read here instead.
    EXPECT_EQ(take(peer).substr(4, 1), "\3");
    ASSERT_EQ(send(client, "hello"), 0u);
    // On a shared connection 28 more bytes stand before the text.
    EXPECT_EQ(take(peer).substr(is_shared ? 28 : 0), "hello");
  }
}

/// Has a more powerful process answer the challenge that it was given.
TEST_P(Authenticated, TakesNobodyForWhoAnsweredForHim) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  int ends[2];
  // SEQPACKET keeps message boundaries, so the name and the challenge each arrive whole with one
  // recv, and the pair works in both directions.
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);
  const UniqueFd victims(ends[0]), peers(ends[1]);
  Child impostor(
      [&] {
        char name[256] = "", answered;
        if (::recv(peers.get(), name, sizeof name, 0) < 1) return 1;
        const Started library;
        const Handle context = make_context(), address = make_address(context, name);
        const Handle peer = make_endpoint(context);
        if (zelkConnectSyncF(ZELK_HERE, peer, address, 0)) return 2;
        const std::string start = take(peer);
        send(peer, packet(kStart));
        if (::send(peers.get(), start.data(), start.size(), 0) < 0) return 3;
        // Waits until the more powerful process has answered; claiming the response earlier would
        // only repeat a simpler cheat.
        if (::recv(peers.get(), &answered, 1, 0) < 1) return 4;
        send(peer, packet(kResponse) + packet(verdict(1)));
        // Compares only the bodies, from offset 48 on: 4 zeros and the refusing code 5. After that
        // the connection must end.
        return take(peer).substr(48) == verdict(5).substr(48) && take(peer).empty() ? 0 : 5;
      },
      "nobody");
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam(), kFlags);
  challenge_peers(listener);
  const std::string name = text_of(listener, "name");
  ASSERT_GT(::send(victims.get(), name.c_str(), name.size() + 1, 0), 0);
  // Plays the process of root that is tricked into answering. It needs a thread because the accept
  // below has to run meanwhile for the handshake to get on.
  std::thread victim([&] {
    std::string start(1024, '\0');
    start.resize(size_t(::recv(victims.get(), start.data(), start.size(), 0)));
    EXPECT_TRUE(answer_any_challenge(start));
    // Sends the terminator of the empty literal, one byte whose value doesn't matter, as the
    // signal to go on.
    EXPECT_EQ(::send(victims.get(), "", 1, 0), 1);
  });
  set_number(listener, "timeout.syncAccept", 1000);
  uint64_t accepted = 0;
  // The refused peer isn't reported to the caller, who just sees nobody arrive within the second.
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &accepted, 0), uint32_t(zelkretTimeout));
  victim.join();
  EXPECT_EQ(impostor.wait(), 0);
}

TEST_P(Authenticated, LetsOnlyItsOwnAccountsWaitForASilentDirectory) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  secret_socket_path("");  // makes the folders, as the first program of root does
  char name[256] = "";
  const auto connect = [&name](int told) {
    if (::read(told, name, sizeof name) < 1) return 1;
    const Started library;
    const Handle context = make_context(), address = make_address(context, name);
    const Handle client = make_endpoint(context, text_of(address, "type").c_str(), kFlags);
    if (zelkConnectSyncF(ZELK_HERE, client, address, 0)) return 2;
    return receive(client, 6) == "answer" ? 0 : 3;
  };
  int nobodys[2], own[2];
  ASSERT_EQ(::pipe(nobodys) + ::pipe(own), 0);
  // The second child is given no account and stays root.
  Child nobody([&] { return connect(nobodys[0]); }, "nobody"), root([&] { return connect(own[0]); });
  std::optional<SilentDirectory> directory(::getpwnam("nobody")->pw_uid);
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, GetParam(), kFlags);
  challenge_peers(listener);
  put(name, sizeof name, text_of(listener, "name"));
  const Bystander serving(context);
  ASSERT_GT(::write(nobodys[1], name, sizeof name), 0);
  // Root's client is told the address only when the lookup for nobody is already stuck. Told
  // earlier, it might get in first and prove nothing.
  SilentDirectory::wait_until_asked();
  ASSERT_GT(::write(own[1], name, sizeof name), 0);
  // Root arrived second but must be accepted first, while the directory is still silent. The reset
  // at the end of that round lets the lookup for nobody finish; in the second round it finds the
  // optional empty and does nothing.
  for (const char* const user : {"root", "nobody"}) {
    Handle server;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    EXPECT_EQ(text_of(server, "userName"), user);
    EXPECT_EQ(send(server, "answer"), 0u);
    directory.reset();
  }
  EXPECT_EQ(nobody.wait(), 0);
  EXPECT_EQ(root.wait(), 0);
}

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_P(Authenticated, LetsAServerGoIntoTheBackgroundWhileItLooksAPeerUp) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  secret_socket_path("");  // makes the folders, as the first program of root does
  int names[2];
  ASSERT_EQ(::pipe(names), 0);
  Child user(
      [&] {
        char name[256] = "";
        if (::read(names[0], name, sizeof name) < 1) return 1;
        const Started library;
        const Handle context = make_context(), address = make_address(context, name);
        const Handle client = make_endpoint(context, text_of(address, "type").c_str(), kFlags);
        if (zelkConnectSyncF(ZELK_HERE, client, address, 0)) return 2;
        return receive(client, 6) == "answer" ? 0 : 3;
      },
      "nobody");
  // These live outside both functions because the second one goes on with what the first one made.
  std::optional<SilentDirectory> directory;
  Handle context, listener;
  Background daemon(
      [&] {
        directory.emplace(::getpwnam("nobody")->pw_uid);
        // Made with new and never deleted, so that the library stays started when this function
        // returns and the second one can use the listener.
        new Started;
        context = make_context();
        listener = make_listener(context, GetParam(), kFlags);
        challenge_peers(listener);
        const std::string name = text_of(listener, "name");
        EXPECT_GT(::write(names[1], name.c_str(), name.size() + 1), 0);
        // Nobody else may read the connection at the fork.
        std::atomic<bool> is_asked = false;
        // Declared after is_asked, so it is destroyed and joined first and never writes to a flag
        // that is gone.
        const std::jthread watcher([&] { is_asked = SilentDirectory::wait_until_asked() > 0; });
        set_number(listener, "timeout.syncAccept", 100);
        while (!is_asked) {
          uint64_t accepted;
          // Each round lasts 100 ms and must time out, since the lookup can't end while the
          // directory is silent. The flag is read between rounds.
          EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &accepted, 0), uint32_t(zelkretTimeout));
        }
        set_number(listener, "timeout.syncAccept", 60'000);
      },
      [&] {
        // The directory stops being silent only now, so the lookup that began in the first
        // function has to be completed in this one.
        directory.reset();
        Handle server;
        EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
        EXPECT_EQ(text_of(server, "userName"), "nobody");
        EXPECT_EQ(send(server, "answer"), 0u);
        // Waiting for the client to leave also keeps the server from closing before its answer has
        // been read.
        EXPECT_EQ(receive(server, 1), "");  // it has gone
      });
  EXPECT_TRUE(daemon.ends_well());
  EXPECT_EQ(user.wait(), 0);
}
#endif

TEST(Security, CanBeSetOnceBeforeThereIsAConnection) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1", ZELK_FRAMED);
  const auto secure = [](uint64_t endpoint) {
    return zelkSetAttributeStringF(ZELK_HERE, endpoint, "security", "clsa", 4, 0);
  };
  // The listener is already listening here, which doesn't matter: only an earlier choice or a
  // connection stands in the way.
  EXPECT_EQ(secure(listener), 0u);
  EXPECT_EQ(secure(listener), uint32_t(zelkretPermissions));
  EXPECT_EQ(text_of(listener, "security"), "clsa");
  challenge_peers(listener);
  const Handle address = make_address(context, text_of(listener, "name"));
  const Handle client = make_endpoint(context, "tcp", ZELK_FRAMED);
  EXPECT_EQ(secure(client), 0u);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  EXPECT_EQ(text_of(server, "userName"), name_of(::getuid()));
  EXPECT_EQ(send(client, "hello"), 0u);
  EXPECT_EQ(receive(server, 5), "hello");

  // This pair is already connected, so the error differs from the one for a second choice.
  const Pair plain(context, "tcp://127.0.0.1", ZELK_FRAMED);
  EXPECT_EQ(secure(plain.client), uint32_t(zelkretEndpointInUse));
}

/// One after the other, a crowd would wait for as many looks at the network.
TEST(Security, LetsPeersProveThemselvesAtOnce) {
  constexpr size_t kClients = 10;
  const Started library;
  // Has no part in the connections, yet waiting on it must bring the listener's peers forward.
  const Handle context = make_context(), idle = make_endpoint(context);
  const Handle listener = make_listener(context, "tcp://127.0.0.1", ZELK_FRAMED | ZELK_AUTHENTICATED);
  std::vector<Socket> clients(kClients);
  for (Socket& client : clients) {
    // Plain sockets that say nothing. The kernel completes their connections by itself, so the
    // library has no objects for them until the wait below.
    client = Socket::open(SOCK_STREAM);
    client.connect(place_of(listener));
  }
  const size_t before = ObjectTable::size();
  zelkreqinfo record;
  uint32_t count;
  // A single wait with a timeout of 0, thus one look at the network, has to take in all ten.
  EXPECT_EQ(zelkWaitF(ZELK_HERE, idle, &record, 1, &count, 0, 0), uint32_t(zelkretTimeout));
  // Each connection adds its endpoint and two addresses, so ten clients make 30 new objects, and
  // 30 / 3 is 10.
  EXPECT_EQ((ObjectTable::size() - before) / 3, kClients);  // each has two addresses
}

/// The handshake goes over the logical connection then, and the socket belongs to the shared one.
TEST(Security, TellsWhoIsThePeerOnASharedConnection) {
  const Started library;
  const Handle context = make_context();
  const auto make = [&] {
    Handle endpoint = make_endpoint(context, nullptr, ZELK_SHARED);
    // Security is chosen by attribute here, and before the endpoint is bound or connected, as it
    // can't be once there is a connection.
    EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, endpoint, "security", "clsa", 4, 0), 0u);
    challenge_peers(endpoint);
    return endpoint;
  };
  const Handle listener = make(), client = make(), address = make_address(context, "ipc://shared");
  ASSERT_EQ(zelkBindF(ZELK_HERE, listener, address, 0), 0u);
  ASSERT_EQ(zelkListenF(ZELK_HERE, listener, 0), 0u);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  EXPECT_EQ(text_of(client, "userName"), name_of(::getuid()));
  EXPECT_EQ(text_of(server, "userName"), name_of(::getuid()));
  EXPECT_EQ(send(client, "hello"), 0u);
  EXPECT_EQ(receive(server, 5), "hello");
}

/// Either side may be the one that fails, or both wait for each other.
TEST(WithoutMemory, AuthenticationsLeaveNothingBehind) {
  for (const bool lasts : {false, true}) {
    run_after_shortage(
        [](const Shortly& shortly) {
          const Started library;
          const Handle context = make_context(), listener = make_listener(context, "ipc://short", kFlags);
          const Handle address = make_address(context, "ipc://short");
          const Handle client = make_endpoint(context, "ipc", kFlags);
          challenge_peers(listener);
          challenge_peers(client);
          // With 20 ms on each side, a call whose partner failed for lack of memory returns soon
          // instead of waiting for it.
          set_number(listener, "timeout.syncAccept", 20);
          set_number(client, "timeout.syncConnect", 20);
          Handle server;
          bool is_connected = false, is_accepted = false;
          shortly([&] {
            is_connected = zelkConnectSyncF(ZELK_HERE, client, address, 0) == 0;
            // Runs whether or not the connect succeeded, since the two sides can fail
            // independently.
            is_accepted = zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0) == 0;
          });
          // Failing is allowed under a shortage, but a success must be a complete one: a
          // connection without the right name would mean that the proof was skipped.
          if (is_connected) {
            EXPECT_EQ(text_of(client, "userName"), name_of(::getuid()));
          }
          if (is_accepted) {
            EXPECT_EQ(text_of(server, "userName"), name_of(::getuid()));
          }
        },
        lasts);
  }
}

}  // namespace
}  // namespace qvx::zelk

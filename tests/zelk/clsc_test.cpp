/*
 * Tests the names and the wire format of clsc connections, then whole conversations with the
 * message layer. WithHandwriting holds a plain socket and sends headers built by with_text(), so a
 * test decides byte by byte what the endpoint sees and reads back what it sends. WithMessageLayer
 * runs the same kind of exchange against the real layer, alone or shared, with authentication or
 * without. In both, a connection counts once each side has sent its introduction, and with
 * ZELK_SHARED further handles travel over the same connection, told apart by the number in the
 * header.
 */
#include "qvx/clsc.h"

#include <poll.h>
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <future>

#include "msg/frame.h"
#include "msg/message_layer.h"
#include "platform/socket.h"
#include "zelk/modules/clsc.h"
#include "zelk/modules/mux.h"
#include "zelk/plain_peer.h"
#include "zelk/transport/peer.h"

// Connections between Zelk's endpoints and peers of the message layer: first a peer that writes its
// messages by hand, then the layer itself.

namespace qvx::zelk {
namespace {

// Both directions of the translation. Keywords are taken in either case and in another order, the
// ZELKID is dropped, and a missing port is left out. A host comes out in lower case ("Node1" as
// "node1"), while a key keeps its letters ("Daemon1").
TEST(ClscNames, AreThoseOfTheTransportsInAnotherForm) {
  const Work work(LibraryContext::silent());
  const std::pair<const char*, const char*> names[] = {
      {"clsc://(ADDRESS=(PROTOCOL=TCP)(HOST=Node1)(PORT=5000)(ZELKID=00000001-00000002-3))",
       "tcp://node1:5000"},
      {"(address=(protocol=ipc)(key=Daemon1))", "clsc_ipc://Daemon1"},
      {"(address=(protocol=tcp)(port=5000))", "tcp://:5000"},
      {"(address=(protocol=tcp)(host=a))", "tcp://a"},
      {"(address=(port=5000)(host=a)(protocol=tcp))", "tcp://a:5000"},
      {"(address=(key=Daemon1)(protocol=ipc))", "clsc_ipc://Daemon1"},
      {"clsc", "tcp"},
      {"CLSC", "tcp"},
      {"", "tcp"},
      {"(protocol=tcp)(host=a)", nullptr},
      {"(address=(host=a))", nullptr},
      {"(address=(protocol=tcp", nullptr},
      {"(address=(protocol=tcp)(host=a", nullptr},
      {"(address=(protocol=ipc)(host=a))", nullptr},
      {"(address=(protocol=udp)(host=a))", nullptr},
  };
  // A null second name stands for a refusal, which is thrown as Failure and not returned.
  for (const auto& [name, native] : names) {
    SCOPED_TRACE(name);
    if (native) {
      EXPECT_EQ(zelkmodClscAddressToNative(work, name), native);
    } else {
      EXPECT_THROW(zelkmodClscAddressToNative(work, name), Failure);
    }
  }
  EXPECT_THROW(zelkmodClscAddressToNative(work, std::string(1024, 'x')), Failure);

  // The first number goes last and is written plainly, the other two as eight hexadecimal digits:
  // {7, 10, 11} becomes 0000000a-0000000b-7.
  const ClscId id{7, 10, 11};
  const std::string made = "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=h)(PORT=p)(ZELKID=0000000a-0000000b-7))";
  // The limit includes a terminating zero, so made.size() + 1 is just enough and made.size() is
  // one too few. The protocol comes out in lower case.
  EXPECT_EQ(zelkmodClscAddressFromParts(work, "TCP", "h", "p", id, made.size() + 1), made);
  EXPECT_THROW(zelkmodClscAddressFromParts(work, "tcp", "h", "p", id, made.size()), Failure);
  EXPECT_THROW(zelkmodClscAddressFromParts(work, "udp", "h", "p", id, 1024), Failure);
}

// -----------------------------------------------------------------------------------------------------------

constexpr char kAnywhere[] = "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1))";

std::string name_with_port(const std::string& port) {
  return "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=" + port + "))";
}

/// A message with a text behind its header.
std::string with_text(std::string_view text, uint16_t type = 100, uint16_t flags = 0, uint16_t id = 0) {
  // Zeroed first, so that the fields not set here, such as stamp and sequence, go out as 0. The
  // length counts the header too: for "one" it is sizeof header + 3.
  clscmsghdr header{};
  header.length = uint32_t(sizeof header + text.size());
  header.type = type;
  header.flags = flags;
  header.connection = id;
  return std::string(reinterpret_cast<const char*>(&header), sizeof header).append(text);
}
// Anything shorter than a header gives "(none)", so the "" that next_message() returns at an end
// is not mistaken for a message with an empty text.
std::string text_in(const std::string& message) {
  return message.size() < sizeof(clscmsghdr) ? "(none)" : message.substr(sizeof(clscmsghdr));
}

/// The next message of an endpoint; nothing when the connection has ended.
std::string next_message(uint64_t endpoint) {
  // With a null buffer and no size, the library supplies the memory. It has to go back through
  // zelkReleaseBufferF, so the bytes are copied out first.
  void* buffer = nullptr;
  uint32_t received = 0;
  if (zelkRecvSyncF(ZELK_HERE, endpoint, &buffer, 0, &received, nullptr, 0, 0)) return "";
  const std::string message(static_cast<char*>(buffer), received);
  EXPECT_EQ(zelkReleaseBufferF(ZELK_HERE, buffer, 0), 0u);
  return message;
}

/// What the endpoint reports next; with the code of an end.
std::pair<uint32_t, uint32_t> next_report(uint64_t endpoint, uint32_t timeout = ZELK_INFINITE) {
  zelkreqinfo record{};
  uint32_t count = 0;
  // A wait that fails, also by running out of time, gives {0, 0}, which is kNothing.
  if (zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, timeout, 0)) return {};
  // A received message brings a buffer that is ours to release. Its text is lost, so next_report()
  // must not be called where a test still wants to read that message.
  if (record.buf && record.type == zelkreqtypeRecv) zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
  return {record.type, record.ret};
}

constexpr std::pair kLost{uint32_t(zelkreqtypeDisconnect), uint32_t(zelkretConnectionLost)};
constexpr std::pair kNothing{0u, 0u};

class WithHandwriting : public testing::Test {
 protected:
  // The bare header that the peer has to send before anything else: this type and this flag
  // together, as TurnsAwayWhoBeginsInAnotherWay shows.
  static std::string first() { return with_text("", kConnectMessage, kFirstOfHandle); }

  /// Has the peer accept what the endpoint connects to.
  Handle connect_from(uint64_t context) {
    PlainListener listener;
    const Handle to = make_address(context, name_with_port(listener.port()));
    Handle endpoint = make_endpoint(context);
    // Started without waiting for the outcome: the peer has written nothing yet, so a synchronous
    // call would wait for an introduction that this same thread has still to send.
    EXPECT_EQ(zelkConnectF(ZELK_HERE, endpoint, to, nullptr, 0), 0u);
    peer_ = listener.accept();
    return endpoint;
  }

  void connect_to(uint64_t listener) {
    // A new socket each time, since one test connects several times in a row.
    peer_ = Socket::open(SOCK_STREAM);
    peer_.connect(place_of(listener));
  }

  void write(const std::string& bytes) {
    // A socket whose connect is still under way becomes writable once that is settled, so write()
    // may directly follow connect_to().
    pollfd writable{peer_.fd(), POLLOUT, 0};
    ::poll(&writable, 1, 5000);
    peer_.send(bytes.data(), bytes.size());
  }

  /// The next header that the endpoint sends; a length of 0 at the end.
  clscmsghdr read() {
    clscmsghdr header{};
    // A header may arrive in parts, so this goes on until it is whole. An end, or 20 seconds of
    // silence, gives an empty header instead. A text behind the header would stay in the socket
    // and be taken for the next one, so tests that read on have the endpoint send bare headers.
    for (size_t filled = 0; filled < sizeof header;) {
      pollfd readable{peer_.fd(), POLLIN, 0};
      if (::poll(&readable, 1, 20'000) != 1) return {};
      const auto moved = peer_.receive(reinterpret_cast<char*>(&header) + filled, sizeof header - filled);
      if (moved.bytes == 0) return {};
      filled += moved.bytes;
    }
    return header;
  }

  const Started library_;
  const Handle context_ = make_context();
  Socket peer_ = Socket::open(SOCK_STREAM);
};

TEST_F(WithHandwriting, IsConnectedWhenBothHaveIntroducedThemselves) {
  const Handle endpoint = connect_from(context_);
  // The socket is connected by now, but the peer has not introduced itself, so nothing may be
  // reported within 50 ms. The same holds below, after the endpoint's own introduction was read.
  EXPECT_EQ(next_report(endpoint, 50), std::pair(0u, 0u));
  const clscmsghdr hello = read();
  EXPECT_EQ(hello.length, sizeof hello);
  EXPECT_EQ(hello.type, kConnectMessage);
  EXPECT_EQ(hello.flags, kFirstOfHandle);
  EXPECT_EQ(hello.sequence, 1u);
  EXPECT_EQ(hello.connection, 1u);
  EXPECT_EQ(next_report(endpoint, 50), std::pair(0u, 0u));

  // Three messages in one write: the endpoint has to separate them by the lengths in their
  // headers.
  write(first() + with_text("one") + with_text("two"));
  EXPECT_EQ(next_report(endpoint).first, uint32_t(zelkreqtypeConnect));
  EXPECT_EQ(text_in(next_message(endpoint)), "one");
  EXPECT_EQ(text_in(next_message(endpoint)), "two");

  // Stamp, sequence and connection are 0 in what the caller hands over; the endpoint fills them
  // in. The introduction had sequence 1, so this one gets 2, with the same stamp.
  std::string own = with_text("");
  EXPECT_EQ(zelkSendSyncF(ZELK_HERE, endpoint, 0, own.data(), uint32_t(own.size()), nullptr, 0), 0u);
  const clscmsghdr second = read();
  EXPECT_EQ(second.stamp, hello.stamp);
  EXPECT_EQ(second.sequence, 2u);
  EXPECT_EQ(second.connection, 1u);
  // 47 bytes of the same message are refused, where all own.size() of them were taken.
  EXPECT_EQ(zelkSendSyncF(ZELK_HERE, endpoint, 0, own.data(), 47, nullptr, 0), uint32_t(zelkretFail));
}

/// Before it has introduced itself, the peer has proved nothing either.
TEST_F(WithHandwriting, GetsNothingFromAnAuthenticatedEndpointAtFirst) {
  PlainListener listener;
  const Handle to = make_address(context_, name_with_port(listener.port()));
  const Handle endpoint = make_endpoint(context_, "clsc", ZELK_AUTHENTICATED);
  ASSERT_EQ(zelkConnectF(ZELK_HERE, endpoint, to, nullptr, 0), 0u);
  peer_ = listener.accept();
  const Bystander bystander(context_);
  EXPECT_EQ(read().type, kConnectMessage);
  // The endpoint has already sent its introduction, yet the caller's message is turned down until
  // the peer's has come.
  EXPECT_EQ(send(endpoint, with_text("early")), uint32_t(zelkretConnectionInvalid));
}

// In the early round the last message and the goodbye are written before the connect has been
// reported, in the other one after it. Either way the order of reports is the same: connect, the
// message before the goodbye, then the end. What follows the goodbye is dropped.
TEST_F(WithHandwriting, TakesAGoodbyeAsTheEnd) {
  const std::string goodbye = with_text("", kDisconnectMessage, kDisconnect);
  for (const bool is_early : {true, false}) {
    SCOPED_TRACE(is_early);
    const Handle endpoint = connect_from(context_);
    write(first());
    if (!is_early) {
      EXPECT_EQ(next_report(endpoint).first, uint32_t(zelkreqtypeConnect));
    }
    write(with_text("last") + goodbye + with_text("late"));
    if (is_early) {
      EXPECT_EQ(next_report(endpoint).first, uint32_t(zelkreqtypeConnect));
    }
    EXPECT_EQ(text_in(next_message(endpoint)), "last");
    EXPECT_EQ(next_report(endpoint), kLost);
  }
}

TEST_F(WithHandwriting, HandsOnMessagesOfEachType) {
  const Handle endpoint = connect_from(context_);
  // Once the introduction is over, these types alone mean nothing. Without kFirstOfHandle and
  // kDisconnect in the flags, both are plain messages for the caller.
  write(first() + with_text("one", kConnectMessage) + with_text("two", kDisconnectMessage));
  EXPECT_EQ(next_report(endpoint).first, uint32_t(zelkreqtypeConnect));
  EXPECT_EQ(text_in(next_message(endpoint)), "one");
  EXPECT_EQ(text_in(next_message(endpoint)), "two");
}

TEST_F(WithHandwriting, OpensFurtherEndpointsWithTheirFirstMessages) {
  const Handle listener = make_listener(context_, kAnywhere, ZELK_SHARED);
  connect_to(listener);
  // The introduction opens handle 1, though its own number is 0, and "one" is meant for it.
  // "brief" and "last" open handles 8 and 0xffff. "nobody" asks for a handle 0 and "late" speaks
  // to 7, which was never opened: neither leads to an endpoint, nor does it end the connection.
  write(first() + with_text("nobody", 100, kFirstOfHandle, 0) + with_text("late", 100, 0, 7) +
        with_text("one", 100, 0, 1) + with_text("brief", 100, kFirstOfHandle, 8) +
        with_text("last", 100, kFirstOfHandle, 0xffff));
  Handle server, brief, last;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  EXPECT_EQ(text_in(next_message(server)), "one");
  // Further handles are accepted from the first endpoint of the connection, not from the listener.
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, server, brief.place(), 0), 0u);
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, server, last.place(), 0), 0u);
  EXPECT_EQ(text_in(next_message(last)), "last");
  brief.reset();  // the peer is not told: he would take it for the end of the connection, or for a new handle
  // A short limit, as nothing more is to come: just the two handles above were opened.
  set_number(server, "timeout.syncAccept", 50);
  uint64_t none = 0;
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, server, &none, 0), uint32_t(zelkretTimeout));

  const uint16_t kMarked = kMarkedFirst | kFirstOfHandle;
  EXPECT_EQ(read().flags, kMarked);
  // Each handle counts its own messages: the sequence starts at 1 again, although the introduction
  // has used 1 already. kFirstOfHandle goes with the first one alone. Reading these headers
  // directly after the introduction also shows that nothing was sent for the handle given up
  // above.
  for (const uint32_t sequence : {1, 2}) {
    ASSERT_EQ(send(last, with_text("")), 0u);
    const clscmsghdr answer = read();
    EXPECT_EQ(answer.connection, 0xffff);
    EXPECT_EQ(answer.sequence, sequence);
    EXPECT_EQ(answer.flags, sequence == 1 ? kMarked : kMarkedFirst);
  }
  // This goodbye names connection 0, and still ends both handles that are left.
  write(with_text("", kDisconnectMessage, kDisconnect));
  EXPECT_EQ(next_message(server) + next_message(last), "");
}

/// Nobody hears which of them have been given up.
TEST_F(WithHandwriting, TakesAsManyHandlesAsThereAreNumbers) {
  const Handle listener = make_listener(context_, kAnywhere, ZELK_SHARED);
  connect_to(listener);
  write(first());
  Handle server, further;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  // The share name carries the number of the connection in hexadecimal behind its first six
  // characters; that number finds the object itself.
  const auto connection =
      zelkmodMuxConn::find(std::stoull(text_of(server, "shareName").substr(6), nullptr, 16));
  ASSERT_TRUE(connection);
  // Pretends that so many more endpoints are attached, without opening them. The count is shared
  // with the library's threads, so it is changed under the connection's lock.
  const auto count_others = [&](uint32_t number) {
    const Work work(LibraryContext::silent());
    connection->shared->lock.lock(work, Site::here());
    connection->attached += number;
    connection->shared->lock.unlock();
  };
  // 0xffff - 2 is 65533, which leaves room for two more: the endpoint just accepted, and the one
  // that opens with number 0xffff.
  constexpr uint32_t kOthers = 0xffff - 2;
  count_others(kOthers);
  set_number(server, "timeout.syncAccept", 5000);
  write(with_text("last", 100, kFirstOfHandle, 0xffff));
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, server, further.place(), 0), 0u);
  // The negated value wraps to 2^32 - 65533, so that adding it to a 32-bit count takes the 65533
  // off again. This comes before the handles are destroyed, which then meet the true count.
  count_others(-kOthers);
}

TEST_F(WithHandwriting, TurnsAwayWhoBeginsInAnotherWay) {
  // A peer that stays silent or stops halfway is dropped when the endpoint tires of waiting; 300
  // ms keep those rounds short.
  clsc_patience = std::chrono::milliseconds(300);
  const Bystander bystander(context_);
  // In turn: the type without the flag, the flag without the type, a header that is cut off,
  // nothing at all, and a foreign protocol with enough bytes behind it to fill a header.
  const std::string wrong[] = {with_text("", kConnectMessage), with_text("", 100, kFirstOfHandle),
                               first().substr(0, 47), "", "GET / HTTP/1.0\r\n\r\n" + std::string(48, ' ')};
  for (const uint32_t flags : {0u, ZELK_SHARED}) {
    const Handle listener = make_listener(context_, kAnywhere, flags);
    // Counted while the listener exists, so that the comparison below finds whatever the refused
    // peers and the accepted one leave behind.
    const size_t before = ObjectTable::size();
    for (const std::string& bytes : wrong) {
      SCOPED_TRACE(&bytes - wrong);
      connect_to(listener);
      write(bytes);
      // The listener introduces itself even to a peer it will turn away. After that the connection
      // ends without another header.
      EXPECT_EQ(read().type, kConnectMessage);
      EXPECT_EQ(read().length, 0u);  // the end
    }
    // Five refusals later the same listener must still accept a proper peer.
    connect_to(listener);
    write(first());
    Handle accepted;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, accepted.place(), 0), 0u);
    accepted.reset();
    EXPECT_EQ(ObjectTable::size(), before);
  }

  // On the connecting side the same mistake is reported as a failed connect. No disconnect is
  // reported first, since there has been no connection.
  const Handle endpoint = connect_from(context_);
  write(with_text("hello"));
  EXPECT_EQ(next_report(endpoint),
            std::pair(uint32_t(zelkreqtypeConnect), uint32_t(zelkretConnectionFailed)));
}

// -----------------------------------------------------------------------------------------------------------

/// The flags of Zelk's endpoints. When they are authenticated, each side challenges the other.
class WithMessageLayer : public testing::TestWithParam<uint32_t> {
 protected:
  static bool is_shared() { return GetParam() & ZELK_SHARED; }
  static bool is_authenticated() { return GetParam() & ZELK_AUTHENTICATED; }
  static std::string own_user() { return ::getpwuid(::getuid())->pw_name; }

  // Naming a repository makes this endpoint demand a proof from its peer. It is set before
  // connecting, or on the listener, whose accepted endpoints then show the user.
  static void challenge_peers(uint64_t endpoint) {
    if (!is_authenticated()) return;
    EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, endpoint, "authRepository", "/auth", 5, 0), 0u);
  }
  // Both ends run in this process, so the proved user is the one who runs the test.
  static void expect_user(uint64_t endpoint) {
    if (!is_authenticated()) return;
    EXPECT_EQ(text_of(endpoint, "userName"), own_user());
  }

  // Like LayerUser::answer, but demands a proof and checks who gave it. It blocks until a client
  // comes, so the client has to connect from another thread.
  static clsccon* answer(clsccon* listener) {
    if (!is_authenticated()) return LayerUser::answer(listener);
    clsccon* connection = nullptr;
    char user[161] = "";
    EXPECT_EQ(clscanswer(listener, nullptr, &connection, "/auth", nullptr, user, sizeof user, 20,
                         CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
              0u);
    EXPECT_EQ(user, own_user());
    return connection;
  }

  // Sends one text in each direction. Neither end may have unread messages, since each text must
  // be the next one its receiver gets.
  static void exchange(uint64_t endpoint, clsccon* connection) {
    EXPECT_EQ(send(endpoint, with_text("to the layer")), 0u);
    std::string bytes;
    EXPECT_EQ(qvx::receive(connection, bytes), 0u);
    EXPECT_EQ(text_in(bytes), "to the layer");
    EXPECT_EQ(qvx::send(connection, with_text("from the layer")), 0u);
    EXPECT_EQ(text_in(next_message(endpoint)), "from the layer");
  }

  const LayerUser layer_{2};
  const Started library_;
  const Handle context_ = make_context();
  const Bystander bystander_{context_};
};

TEST_P(WithMessageLayer, ConnectsToItsListeners) {
  std::string address;
  clsccon* const listener = layer_.listen("tcp", address);
  const Handle to = make_address(context_, "clsc://" + address);
  Handle client = make_endpoint(context_, "clsc", GetParam());
  challenge_peers(client);
  // Both sides wait for each other while they are introduced, so the answer has to run beside the
  // connect below.
  auto answering = std::async(std::launch::async, answer, listener);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, to, 0), 0u);
  clsccon* server = answering.get();
  expect_user(client);
  exchange(client, server);

  if (is_shared()) {
    // Connecting to the share name of an endpoint joins its connection. The newcomer goes without
    // ZELK_AUTHENTICATED.
    const Handle shared = make_address(context_, text_of(client, "shareName"));
    const Handle second = make_endpoint(context_, nullptr, GetParam() & ~ZELK_AUTHENTICATED);
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, second, shared, 0), 0u);
    // The peer learns of a further handle from its first message, so this is sent before the layer
    // answers. The handle arrives at the layer's listener, not at the connection it shares.
    ASSERT_EQ(send(second, with_text("second")), 0u);
    clsccon* const further = LayerUser::answer(listener);
    std::string bytes;
    EXPECT_EQ(qvx::receive(further, bytes), 0u);
    EXPECT_EQ(text_in(bytes), "second");
    exchange(second, further);
    exchange(client, server);

    clsccon* opened = nullptr;
    ASSERT_EQ(clscconnectshr(server, nullptr, &opened, 0), 0u);
    EXPECT_EQ(qvx::send(opened, with_text("third")), 0u);
    // For handles opened from the layer's side, the connected endpoint has to listen itself; they
    // are then accepted from it.
    ASSERT_EQ(zelkListenF(ZELK_HERE, client, 0), 0u);
    Handle accepted;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, client, accepted.place(), 0), 0u);
    EXPECT_EQ(text_in(next_message(accepted)), "third");
    exchange(accepted, opened);

    // The end of one of several handles is nobody's business.
    EXPECT_EQ(clscdisc(opened), 0u);
    EXPECT_EQ(next_report(accepted, 50), kNothing);
    EXPECT_EQ(clscdisc(further), 0u);
    EXPECT_EQ(next_report(second, 50), kNothing);
    exchange(client, server);
    Handle third = make_endpoint(context_, nullptr, GetParam() & ~ZELK_AUTHENTICATED);
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, third, shared, 0), 0u);
    // Gives up the first handle while another one lives on. Its counterpart in the layer must not
    // hear of that, so the receive below runs out of its time instead of reporting an end.
    client.reset();
    ASSERT_EQ(send(third, with_text("third")), 0u);
    clsccon* const last = LayerUser::answer(listener);
    bytes.resize(100);
    EXPECT_EQ(clscreceive(server, bytes.data(), 100, 50, 0, 0), CLSC_TIMEOUT);
    EXPECT_EQ(clscdisc(server), 0u);
    EXPECT_EQ(qvx::receive(last, bytes), 0u);
    exchange(third, last);
    // From here on the last pair stands in for the first. The layer has given up its other
    // handles, and the other endpoints go with this scope, so the disconnect below meets the last
    // handle of the connection, as it does without sharing.
    client = std::move(third);
    server = last;
  }
  EXPECT_EQ(clscdisc(server), 0u);
  EXPECT_EQ(next_report(client), kLost);
}

TEST_P(WithMessageLayer, ListensForItsClients) {
  const Handle listener = make_listener(context_, kAnywhere, GetParam());
  challenge_peers(listener);
  const std::string name = text_of(listener, "name");
  clsccon* const client =
      layer_.connect(name.substr(name.find('(')), is_authenticated() ? CLSC_CON_AUTHENTICATE : 0);
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
  expect_user(server);
  exchange(server, client);

  if (is_shared()) {
    clsccon* further = nullptr;
    ASSERT_EQ(clscconnectshr(client, nullptr, &further, 0), 0u);
    EXPECT_EQ(qvx::send(further, with_text("second")), 0u);
    Handle accepted;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, server, accepted.place(), 0), 0u);
    EXPECT_EQ(text_in(next_message(accepted)), "second");
    exchange(accepted, further);
    exchange(server, client);
  }
  // The last endpoint on this connection by now, since the shared one went with its scope. That is
  // why the client hears of an end.
  server.reset();
  std::string bytes;
  EXPECT_EQ(qvx::receive(client, bytes), CLSC_DISCONNECTED);
}

/// Whoever goes at whichever step, nothing is left, and the next one gets through.
TEST_P(WithMessageLayer, ForgetsWhoIsDestroyedWhileTheyIntroduceThemselves) {
  const Handle near = make_context();
  const Bystander near_bystander(near);
  for (int round = 0; round < 100; ++round) {
    Handle listener = make_listener(context_, kAnywhere, GetParam());
    challenge_peers(listener);
    const Handle to = make_address(near, name_with_port(text_of(listener, "port")));
    std::vector<Handle> clients;
    for (int i = 0; i < 4; ++i) {
      clients.push_back(make_endpoint(near, "clsc", GetParam()));
      challenge_peers(clients.back());
      ASSERT_EQ(zelkConnectF(ZELK_HERE, clients.back(), to, nullptr, 0), 0u);
    }
    // Moves the moment of destruction on by 20 microseconds each round, from 0 to 1980, to meet
    // the introductions at different steps.
    std::this_thread::sleep_for(std::chrono::microseconds(20 * round));
    if (round % 2) listener.reset();
    // Destroys three of the four clients, wherever they have got to. The one that is left must
    // still get its report.
    clients.resize(1);
    const auto [type, code] = next_report(clients[0]);
    EXPECT_EQ(type, uint32_t(zelkreqtypeConnect));
    // In odd rounds the listener is gone, and the connect may have succeeded or failed before
    // that. In even rounds the loss of the other clients is no excuse, and it has to succeed.
    if (listener) {
      EXPECT_EQ(code, 0u);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Alone, WithMessageLayer, testing::Values(0u, ZELK_AUTHENTICATED));
INSTANTIATE_TEST_SUITE_P(Shared, WithMessageLayer,
                         testing::Values(ZELK_SHARED, ZELK_SHARED | ZELK_AUTHENTICATED));

// -----------------------------------------------------------------------------------------------------------

/// A server answers before it gives a handle up, and who waits on one sets a limit.
TEST(ClscShared, TellsNobodyOfTheEndOfOneHandle) {
  const LayerUser layer(2);
  const Started library;
  const Handle context = make_context();
  const Bystander bystander(context);
  const Handle listener = make_listener(context, kAnywhere, ZELK_SHARED);
  const std::string name = text_of(listener, "name");
  clsccon* const client = layer.connect(name.substr(name.find('(')));
  // Opens a handle from the layer's side. The message goes along because the other end can accept
  // a handle only after its first message.
  const auto open = [&] {
    clsccon* further = nullptr;
    EXPECT_EQ(clscconnectshr(client, nullptr, &further, 0), 0u);
    EXPECT_EQ(qvx::send(further, with_text("further")), 0u);
    return further;
  };
  const auto accept = [](uint64_t from) {
    Handle accepted;
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, from, accepted.place(), 0), 0u);
    return accepted;
  };
  // Running out of time is the wanted result here; an end of the connection would give another
  // code.
  const auto hears_nothing = [](clsccon* connection) {
    char bytes[100];
    return clscreceive(connection, bytes, sizeof bytes, 50, 0, 0) == CLSC_TIMEOUT;
  };
  Handle server = accept(listener);
  clsccon* const first = open();
  // Kept in a variable, so that this endpoint is still there to listen when the layer gives up its
  // handle.
  const Handle given_up = accept(server);
  EXPECT_EQ(text_in(next_message(given_up)), "further");
  EXPECT_EQ(clscdisc(first), 0u);
  EXPECT_EQ(next_report(given_up, 50), kNothing);

  clsccon* const second = open();
  // Accepted and destroyed at once: now it is our side that gives up a handle.
  accept(server).reset();
  EXPECT_TRUE(hears_nothing(second));

  clsccon* const third = open();
  const Handle lasting = accept(server);
  server.reset();  // who accepted them
  EXPECT_TRUE(hears_nothing(client));
  // A handle can still be opened after the endpoint that accepted the others is gone. Nobody takes
  // it, and the layer is not told.
  EXPECT_TRUE(hears_nothing(open()));
  // This message has waited unread since before the server went; it must not have been lost with
  // it.
  EXPECT_EQ(text_in(next_message(lasting)), "further");
  EXPECT_EQ(send(lasting, with_text("still here")), 0u);
  std::string bytes;
  EXPECT_EQ(qvx::receive(third, bytes), 0u);
}

/// The road of clients of the cluster's services: their first connection proves accounts, and all further
/// ones join it.
TEST(ClscShared, CarriesFurtherConnections) {
  const Started library;
  const Handle near = make_context(), far = make_context();
  const Bystander near_bystander(near), far_bystander(far);
  constexpr uint32_t kFirst = ZELK_SHARED | ZELK_AUTHENTICATED | ZELK_POSTABLE;
  const Handle listener = make_listener(far, kAnywhere, kFirst);
  const Handle to = make_address(near, name_with_port(text_of(listener, "port")));
  const Handle first = make_endpoint(near, nullptr, kFirst);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, first, to, 0), 0u);
  EXPECT_TRUE(is_trusted_server(first));
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);

  const Handle share = make_address(near, text_of(first, "shareName"));
  const Handle second = make_endpoint(near, nullptr, ZELK_SHARED | ZELK_POSTABLE);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, second, share, 0), 0u);
  // This endpoint asked for no proof itself, but joined a connection that has one.
  EXPECT_TRUE(is_trusted_server(second));
  // Sent before the message of the first endpoint, yet read after it: messages are sorted by their
  // handles, so neither reader gets the other's.
  ASSERT_EQ(send(second, with_text("second")), 0u);
  ASSERT_EQ(send(first, with_text("first")), 0u);
  Handle accepted;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, server, accepted.place(), 0), 0u);
  EXPECT_EQ(text_in(next_message(server)), "first");
  EXPECT_EQ(text_in(next_message(accepted)), "second");
  EXPECT_EQ(send(accepted, with_text("answer")), 0u);
  EXPECT_EQ(text_in(next_message(second)), "answer");

  // Both ends know each other by the same numbers.
  const auto id_in = [](const std::string& name) { return name.substr(name.find("(ZELKID=")); };
  for (const auto& [here, there] : {std::pair(&first, &server), std::pair(&second, &accepted)}) {
    EXPECT_EQ(text_of(*here, "port"), text_of(*there, "peerPort"));
    EXPECT_EQ(text_of(*here, "type"), "clsc");
  }
  // What one end calls its own name, the other calls its peer's. Two handles of one connection
  // still differ in their numbers.
  EXPECT_EQ(id_in(text_of(first, "name")), id_in(text_of(server, "peerName")));
  EXPECT_EQ(id_in(text_of(first, "peerName")), id_in(text_of(server, "name")));
  EXPECT_NE(id_in(text_of(first, "name")), id_in(text_of(second, "name")));

  std::array<uint32_t, 4> id{};
  uint32_t needed = 0;
  // Room for three of the four numbers is too little: the call fails and tells the 16 bytes it
  // needs.
  EXPECT_EQ(zelkGetAttributeNativeF(ZELK_HERE, first, "clsc.id", id.data(), 12, &needed, 0),
            uint32_t(zelkretMoreData));
  EXPECT_EQ(needed, 16u);
  EXPECT_EQ(zelkGetAttributeNativeF(ZELK_HERE, first, "clsc.id", id.data(), 16, nullptr, 0), 0u);
  EXPECT_EQ(id[0], uint32_t(::getpid()));
  EXPECT_EQ(id[3], 1u);
  char text[40];
  // In the name the process number comes last, as in ClscNames. The longest text has 38 characters
  // and a zero byte, so 40 are enough.
  std::snprintf(text, sizeof text, "(ZELKID=%08x-%08x-%u))", id[1], id[2], id[0]);
  EXPECT_EQ(id_in(text_of(first, "name")), text);
}

}  // namespace
}  // namespace qvx::zelk

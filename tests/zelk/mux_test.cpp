#include "zelk/modules/mux.h"

#include <malloc.h>
#include <poll.h>
#include <sys/socket.h>

#include <array>
#include <cstring>
#include <list>
#include <map>
#include <optional>
#include <random>
#include <thread>

#include "platform/socket.h"
#include "platform/stream.h"
#include "platform/wire.h"
#include "support/other_account.h"
#include "support/room_for.h"
#include "support/waiter.h"
#include "zelk/plain_peer.h"
#include "zelk/silent_name_server.h"

// Many logical endpoints on one connection, with a bystander in each of the two contexts.

namespace qvx::zelk {
namespace {

class Shared : public testing::Test {
 protected:
  /// Connects a first logical endpoint on each side.
  void connect() {
    const Handle address = make_address(near_, text_of(listener_, "name"));
    client_ = make_endpoint(near_, nullptr, ZELK_SHARED);
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client_, address, 0), 0u);
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener_, server_.place(), 0), 0u);
  }

  /// A further logical endpoint on the client's connection.
  Handle join() {
    const Handle address = make_address(near_, text_of(client_, "shareName"));
    Handle made = make_endpoint(near_, nullptr, ZELK_SHARED);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, made, address, 0), 0u);
    return made;
  }

  static Handle accept(uint64_t endpoint) {
    Handle made;
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, endpoint, made.place(), 0), 0u);
    return made;
  }

  const Started library_;
  const Handle near_ = make_context(), far_ = make_context();
  const Bystander near_bystander_{near_}, far_bystander_{far_};
  Handle listener_ = make_listener(far_, "tcp://127.0.0.1", ZELK_SHARED);
  Handle client_, server_;
};

TEST_F(Shared, CarriesEachMessageToItsEndpoint) {
  connect();
  EXPECT_EQ(send(client_, "hello"), 0u);
  EXPECT_EQ(receive(server_, 5), "hello");
  EXPECT_EQ(text_of(client_, "peerName"), text_of(server_, "name"));

  std::vector<Handle> clients, servers;
  for (int i = 0; i < 1000; ++i) {
    clients.push_back(join());
    ASSERT_EQ(send(clients.back(), std::to_string(i)), 0u);
  }
  for (int i = 0; i < 1000; ++i) servers.push_back(accept(server_));
  for (int i = 999; i >= 0; --i) {
    const std::string text = std::to_string(i);
    EXPECT_EQ(receive(servers[i], text.size()), text);
    EXPECT_EQ(send(servers[i], "to " + text), 0u);
  }
  for (int i = 0; i < 1000; ++i) {
    const std::string text = "to " + std::to_string(i);
    EXPECT_EQ(receive(clients[i], text.size()), text);
  }
  // One that has much to read holds up nobody.
  const std::string large(100'000, 'x');
  for (int i = 0; i < 100; ++i) ASSERT_EQ(send(clients[0], large), 0u);
  clients[1].reset();
  EXPECT_EQ(receive(servers[1], 1), "");
  EXPECT_EQ(send(servers[1], "x"), uint32_t(zelkretConnectionLost));
  EXPECT_EQ(receive(servers[0], 10'000'000).size(), 10'000'000u);
}

/// Their addresses are copies, also when the listener that they come from has ended.
TEST_F(Shared, NamesAllEndpointsAfterTheConnection) {
  for (const char* const name : {"tcp://127.0.0.1", "ipc://names", "npipe://names"}) {
    listener_ = make_listener(far_, name, ZELK_SHARED);
    connect();
    listener_.reset();
    const Handle client = join();
    ASSERT_EQ(send(client, "x"), 0u);
    const Handle server = accept(server_);
    for (const char* const attribute :
         {"name", "type", "host", "port", "peerName", "peerType", "peerHost", "peerPort"}) {
      SCOPED_TRACE(attribute);
      EXPECT_EQ(text_of(server, attribute), text_of(server_, attribute));
      EXPECT_EQ(text_of(client, attribute), text_of(client_, attribute));
    }
    EXPECT_EQ(text_of(server, "name"), text_of(client, "peerName"));
  }
}

TEST_F(Shared, GoesOnWithoutItsFirstEndpointButTakesNoNewOnes) {
  connect();
  const Handle other = join(), later = join();
  ASSERT_EQ(send(other, "a"), 0u);
  const Handle accepted = accept(server_);
  server_.reset();
  EXPECT_EQ(receive(client_, 1), "");
  ASSERT_EQ(send(later, "b"), 0u);
  EXPECT_EQ(receive(later, 1), "");  // turned away
  client_.reset();
  EXPECT_EQ(receive(accepted, 1), "a");
  EXPECT_EQ(send(accepted, "answer"), 0u);
  EXPECT_EQ(receive(other, 6), "answer");
}

TEST_F(Shared, SendsOnWhatADestroyedEndpointHasUnderWay) {
  connect();
  Handle other = join();
  std::string large(20'000'000, 'x');
  ASSERT_EQ(zelkSendF(ZELK_HERE, other, 0, large.data(), uint32_t(large.size()), nullptr, 0), 0u);
  other.reset();
  std::ranges::fill(large, 'y');
  ASSERT_EQ(send(client_, "next"), 0u);
  const Handle accepted = accept(server_);
  EXPECT_TRUE(receive(accepted, large.size()) == std::string(large.size(), 'x'));
  EXPECT_EQ(receive(accepted, 1), "");
  EXPECT_EQ(receive(server_, 4), "next");
}

TEST_F(Shared, LetsThePeerOpenConnectionsToo) {
  connect();
  const Handle address = make_address(far_, text_of(server_, "shareName"));
  const Handle opened = make_endpoint(far_, nullptr, ZELK_SHARED);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, opened, address, 0), 0u);
  ASSERT_EQ(send(opened, "back"), 0u);
  uint64_t none = 0;
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, client_, &none, 0), uint32_t(zelkretConnectionInvalid));
  ASSERT_EQ(zelkListenF(ZELK_HERE, client_, 0), 0u);
  const Handle accepted = accept(client_);
  EXPECT_EQ(receive(accepted, 4), "back");
  EXPECT_EQ(zelkListenF(ZELK_HERE, opened, 0), uint32_t(zelkretConnectionInvalid));
}

TEST_F(Shared, KeepsItsOwnTimeLimitsAndAsksTheSharedEndpointForTheRest) {
  connect();
  set_number(client_, "timeout.syncRecv", 20);
  char byte;
  void* place = &byte;
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, client_, &place, 1, nullptr, nullptr, 0, 0), uint32_t(zelkretTimeout));
  set_number(client_, "numRecv", 7);
  EXPECT_EQ(text_of(client_, "numRecv"), "7");
  EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, client_, "shareName", "x", 1, 0),
            uint32_t(zelkretPermissions));
}

TEST_F(Shared, TakesOverWhatWasSetBeforeItConnects) {
  const Handle client = make_endpoint(near_, nullptr, ZELK_SHARED);
  set_number(client, "numRecv", 7);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, make_address(near_, text_of(listener_, "name")), 0), 0u);
  EXPECT_EQ(text_of(client, "numRecv"), "7");
}

TEST_F(Shared, RefusesNamesOfConnectionsThatAreGone) {
  connect();
  const std::string name = text_of(client_, "shareName");
  client_.reset();
  for (const std::string& wrong : {name, std::string("mux://0000000000000000"), std::string("mux://x")}) {
    const Handle address = make_address(near_, wrong), endpoint = make_endpoint(near_, nullptr, ZELK_SHARED);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, endpoint, address, 0), uint32_t(zelkretAddressMismatch)) << wrong;
  }
  const Handle unconnected = make_endpoint(near_, "tcp://127.0.0.1", ZELK_SHARED);
  EXPECT_EQ(send(unconnected, "x"), uint32_t(zelkretConnectionInvalid));
}

TEST_F(Shared, IsJoinedByNobodyWhoBelongsToAnother) {
  connect();
  const Handle other_listener = make_listener(far_, "tcp://127.0.0.1", ZELK_SHARED);
  const Handle other = make_endpoint(near_, nullptr, ZELK_SHARED);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, other, make_address(near_, text_of(other_listener, "name")), 0), 0u);
  const Handle share = make_address(near_, text_of(client_, "shareName"));
  const Handle bound = make_endpoint(near_, text_of(other, "shareName").c_str(), ZELK_SHARED);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, bound, share, 0), uint32_t(zelkretAddressMismatch));
  const Handle free = make_endpoint(near_, "mux", ZELK_SHARED);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, free, share, 0), 0u);
  ASSERT_EQ(send(free, "x"), 0u);
  EXPECT_EQ(receive(accept(server_), 1), "x");
}

/// Its first endpoint has the first id, also when others knew of the connection before.
TEST_F(Shared, IsJoinedWhenItsFirstEndpointHasBegunToConnect) {
  client_ = make_endpoint(near_, "tcp://127.0.0.1", ZELK_SHARED);
  const std::string share = text_of(client_, "shareName");
  const Handle early = make_endpoint(near_, nullptr, ZELK_SHARED),
               bound = make_endpoint(near_, share.c_str(), ZELK_SHARED);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, early, make_address(near_, share), 0),
            uint32_t(zelkretConnectionInvalid));
  ASSERT_EQ(zelkConnectF(ZELK_HERE, client_, make_address(near_, text_of(listener_, "name")), nullptr, 0),
            0u);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, bound, make_address(near_, share), 0), 0u);
  ASSERT_EQ(send(bound, "second"), 0u);
  ASSERT_EQ(send(client_, "first"), 0u);
  server_ = accept(listener_);
  EXPECT_EQ(receive(server_, 5), "first");
  EXPECT_EQ(receive(accept(server_), 6), "second");
}

/// The name server is asked for the host meanwhile.
TEST_F(Shared, IsJoinedWhileItsFirstEndpointLooksForItsHost) {
  const auto connect_both = [&](const std::string& host) {
    client_ = make_endpoint(near_, "tcp://127.0.0.1", ZELK_SHARED);
    const Handle to = make_address(near_, "tcp://" + host + ":" + text_of(listener_, "port"));
    const Handle share = make_address(near_, text_of(client_, "shareName"));
    EXPECT_EQ(zelkConnectF(ZELK_HERE, client_, to, nullptr, 0), 0u);
    Handle joined = make_endpoint(near_, nullptr, ZELK_SHARED);
    EXPECT_EQ(zelkConnectF(ZELK_HERE, joined, share, nullptr, 0), 0u);
    return joined;
  };
  const auto next_code = [](uint64_t endpoint) {
    zelkreqinfo record{};
    uint32_t count = 0;
    EXPECT_EQ(zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 5000, 0), 0u);
    EXPECT_EQ(record.type, uint32_t(zelkreqtypeConnect));
    return record.ret;
  };
  const Handle joined = connect_both("localhost");
  EXPECT_EQ(next_code(joined), 0u);
  ASSERT_EQ(send(joined, "second"), 0u);
  ASSERT_EQ(send(client_, "first"), 0u);
  server_ = accept(listener_);
  EXPECT_EQ(receive(server_, 5), "first");
  EXPECT_EQ(receive(accept(server_), 6), "second");

  std::optional<SilentNameServer> server(std::in_place);
  const Handle lost = connect_both("silent");
  server.reset();
  EXPECT_EQ(next_code(client_), uint32_t(zelkretFail));
  EXPECT_EQ(next_code(lost), uint32_t(zelkretFail));
}

TEST_F(Shared, LastsForWhoIsAboutToJoinIt) {
  connect();
  const std::string share = text_of(client_, "shareName");
  const Handle bound = make_endpoint(near_, share.c_str(), ZELK_SHARED);
  client_.reset();
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, bound, make_address(near_, share), 0), 0u);
}

TEST_F(Shared, EndsWithItsFirstEndpointWhileThatConnects) {
  constexpr uint32_t kFlags = ZELK_SHARED | ZELK_AUTHENTICATED;
  const PlainListener silent;  // it proves nothing
  client_ = make_endpoint(near_, nullptr, kFlags);
  const Handle address = make_address(near_, "tcp://127.0.0.1:" + silent.port());
  ASSERT_EQ(zelkConnectF(ZELK_HERE, client_, address, nullptr, 0), 0u);
  const Handle joined = make_endpoint(near_, nullptr, kFlags);
  ASSERT_EQ(zelkConnectF(ZELK_HERE, joined, make_address(near_, text_of(client_, "shareName")), nullptr, 0),
            0u);
  zelkreqinfo record;
  uint32_t count;
  EXPECT_EQ(send(joined, "x"), uint32_t(zelkretConnectionInvalid));  // too early, and no harm
  EXPECT_EQ(zelkWaitF(ZELK_HERE, joined, &record, 1, &count, 20, 0), uint32_t(zelkretTimeout));
  client_.reset();
  ASSERT_EQ(zelkWaitF(ZELK_HERE, joined, &record, 1, &count, 5000, 0), 0u);
  EXPECT_EQ(record.type, uint32_t(zelkreqtypeConnect));
  EXPECT_NE(record.ret, 0u);
}

/// Who knows a listener's share doesn't keep its port.
TEST_F(Shared, HasNoEndpointsBesideAListener) {
  const std::string share = text_of(listener_, "shareName"), name = text_of(listener_, "name");
  const Handle bound = make_endpoint(far_, share.c_str(), ZELK_SHARED);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, bound, make_address(far_, share), 0),
            uint32_t(zelkretConnectionInvalid));
  const Handle still_bound = make_endpoint(far_, share.c_str(), ZELK_SHARED);
  listener_.reset();
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, make_endpoint(near_), make_address(near_, name), 0),
            uint32_t(zelkretConnectionRefused));
}

TEST_F(Shared, TellsOfAConnectThatFails) {
  const std::string name = text_of(listener_, "name");
  listener_.reset();
  const Handle address = make_address(near_, name), endpoint = make_endpoint(near_, nullptr, ZELK_SHARED);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, endpoint, address, 0), uint32_t(zelkretConnectionRefused));
}

// A peer that writes its messages by hand -------------------------------------------------------------------

std::string message(std::string_view payload, uint16_t id, uint32_t sequence, uint32_t flags = 0,
                    std::string_view magic = "zelkMxHD") {
  WireWriter bytes;
  const uint32_t length = uint32_t(payload.size()) + 28;
  bytes.bytes("zelkPKHD").number<uint32_t>(length + 24).zeros(12);
  bytes.bytes(magic).number<uint32_t>(length).number<uint32_t>(sequence).number<uint16_t>(id).zeros(2);
  return bytes.number<uint32_t>(9).number<uint32_t>(flags).bytes(payload).take();
}

/// Writes all of it; gives up when the other side has gone or takes nothing for long.
template <class Peer>
void write(Peer& peer, std::string_view bytes) {
  for (pollfd writable{peer.fd(), POLLOUT, 0}; !bytes.empty() && ::poll(&writable, 1, 20'000) == 1;) {
    const auto moved = peer.send(bytes.data(), bytes.size());
    if (moved.bytes == 0 && moved.error != EAGAIN) break;
    bytes.remove_prefix(moved.bytes);
  }
}

class SharedWithStranger : public Shared {
 protected:
  static constexpr uid_t kUser = 65534;

  SharedWithStranger() { connect_peer(); }
  void connect_peer(uid_t user = kUser) {
    const OtherAccount other(user);
    peer_ = Socket::open(SOCK_STREAM);
    peer_.connect(place_of(listener_));
  }
  void write(std::string_view bytes) { zelk::write(peer_, bytes); }

  /// Writes `first`, and then `next` again and again, until the server takes no more, though it has nothing
  /// else to do. Returns how much it took.
  size_t flood(const std::string& first, const std::string& next, size_t most) {
    pollfd writable{peer_.fd(), POLLOUT, 0};
    size_t sent = 0;
    while (sent < most) {
      const clock_t cpu = std::clock();
      if (::poll(&writable, 1, 1000) == 0) {
        if (std::clock() - cpu < CLOCKS_PER_SEC / 20 && other_threads_sleep()) break;
        continue;
      }
      const bool is_first = sent < first.size();
      const std::string& bytes = is_first ? first : next;
      const size_t from = is_first ? sent : (sent - first.size()) % next.size();
      sent += peer_.send(bytes.data() + from, bytes.size() - from).bytes;
    }
    return sent;
  }

  /// The next message: flags and id.
  std::pair<uint32_t, uint16_t> read() {
    char bytes[52];
    size_t filled = 0;
    while (filled < sizeof bytes) {
      pollfd readable{peer_.fd(), POLLIN, 0};
      if (::poll(&readable, 1, 5000) != 1) return {};
      const auto moved = peer_.receive(bytes + filled, sizeof bytes - filled);
      if (moved.bytes == 0) return {};
      filled += moved.bytes;
    }
    WireReader reader(bytes, sizeof bytes);
    reader.skip(40);
    const auto id = reader.number<uint16_t>();
    reader.skip(6);
    return {reader.number<uint32_t>(), id};
  }

  Socket peer_;
};

TEST_F(SharedWithStranger, OpensAConnectionOnlyWithAFirstMessage) {
  write(message("one", 1, 1) + message("late", 7, 4) + message("new", 8, 1) + message("", 7, 5, 1) +
        message("more", 8, 2));
  server_ = accept(listener_);
  EXPECT_EQ(receive(server_, 3), "one");
  const Handle accepted = accept(server_);
  EXPECT_EQ(receive(accepted, 7), "newmore");
  set_number(server_, "timeout.syncAccept", 50);
  uint64_t none = 0;
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, server_, &none, 0), uint32_t(zelkretTimeout));
}

TEST_F(SharedWithStranger, MayUseAnIdAgainWhileItsOldEndpointIsStillHeld) {
  write(message("one", 1, 1) + message("old", 2, 1) + message("", 2, 2, 1) + message("new", 2, 1));
  server_ = accept(listener_);
  const Handle old = accept(server_), later = accept(server_);
  EXPECT_EQ(receive(old, 4), "old");
  EXPECT_EQ(receive(later, 3), "new");
}

TEST_F(SharedWithStranger, MayUseTheIdOfAnEndpointThatNeverSaidAWord) {
  write(message("one", 1, 1) + message("", 2, 1, 1) + message("new", 2, 1));
  server_ = accept(listener_);
  const Handle silent = accept(server_);
  EXPECT_EQ(receive(silent, 1), "");
  set_number(server_, "timeout.syncAccept", 20'000);
  EXPECT_EQ(receive(accept(server_), 3), "new");
}

TEST_F(SharedWithStranger, OpensOnlyAsManyAsThereAreIdsAlsoWithTheSameId) {
  write(message("one", 1, 1));
  server_ = accept(listener_);
  const auto connection =
      zelkmodMuxConn::find(std::stoull(text_of(server_, "shareName").substr(6), nullptr, 16));
  ASSERT_TRUE(connection);
  constexpr uint32_t kOthers = 0x7ffe - 2;
  const auto count_others = [&](uint32_t number) {
    const Work work(LibraryContext::silent());
    connection->shared->lock.lock(work, Site::here());
    connection->attached += number;
    connection->shared->lock.unlock();
  };
  count_others(kOthers);
  write(message("two", 2, 1) + message("", 2, 2, 1) + message("three", 2, 1));
  EXPECT_EQ(read(), std::pair(1u, uint16_t(2)));
  count_others(-kOthers);
}

TEST_F(SharedWithStranger, HearsAllBeforeItsEndIsTold) {
  write(message("one", 1, 1));
  server_ = accept(listener_);
  const std::string large(20'000'000, 'x');
  ASSERT_EQ(zelkSendF(ZELK_HERE, server_, 0, large.data(), uint32_t(large.size()), nullptr, 0), 0u);
  write(message("", 1, 2, 1));
  EXPECT_EQ(receive(server_, 4), "one");
  const auto next = [&](uint32_t limit) {
    zelkreqinfo record{};
    uint32_t count;
    const uint32_t code = zelkWaitF(ZELK_HERE, server_, &record, 1, &count, limit, 0);
    return code ? std::string(zelkretTranslate(code)) : std::string(zelkreqtypeTranslate(record.type));
  };
  EXPECT_EQ(next(100), "zelkretTimeout");
  std::string bytes(1 << 20, 0);
  for (size_t read = 0; read < large.size();) read += peer_.receive(bytes.data(), bytes.size()).bytes;
  EXPECT_EQ(next(20'000), "zelkreqtypeSend");
  EXPECT_EQ(next(20'000), "zelkreqtypeDisconnect");
}

TEST_F(SharedWithStranger, TurnsAwayWhomNobodyAccepts) {
  write(message("one", 1, 1) + message("two", 2, 1));
  server_ = accept(listener_);
  const Handle accepted = accept(server_);
  server_.reset();
  EXPECT_EQ(read(), std::pair(1u, uint16_t(1)));
  write(message("three", 3, 1) + message("late", 1, 2) + message("", 3, 2, 1) + message("two", 2, 2));
  EXPECT_EQ(read(), std::pair(1u, uint16_t(3)));
  EXPECT_EQ(receive(accepted, 6), "twotwo");
}

/// The last bytes are read when the farewell to the peer fails.
TEST(SharedConnection, EndsWithinAMessageOfALostPeer) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1", ZELK_SHARED);
  Handle server;
  {
    Socket peer = Socket::open(SOCK_STREAM);
    peer.connect(place_of(listener));
    const std::string bytes = message("one", 1, 1) + message(std::string(20'000, 'x'), 1, 2);
    peer.send(bytes.data(), 1000);
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    EXPECT_EQ(receive(server, 3), "one");
    peer.send(bytes.data() + 1000, 1000);
    const linger at_once{1, 0};
    ::setsockopt(peer.fd(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
  }
  server.reset();
}

/// The context's bystander brings what comes as fast as it can.
TEST_F(SharedWithStranger, GivesReadersTheirMessagesDuringAFlood) {
  constexpr size_t kMost = 200'000'000;
  write(message("one", 1, 1));
  server_ = accept(listener_);
  std::string many;
  while (many.size() < 100'000) many += message("x", 1, 2);
  std::atomic<bool> is_over{false};
  const std::jthread flood([&] {
    for (size_t sent = 0; !is_over && sent < kMost;) {
      const size_t from = sent % many.size();
      sent += peer_.send(many.data() + from, many.size() - from).bytes;
    }
    EXPECT_TRUE(is_over);
  });
  for (int i = 0; i < 100; ++i) EXPECT_NE(receive(server_, 1), "");
  is_over = true;
}

/// Also when he sends much that nobody takes yet.
TEST_F(SharedWithStranger, IsHeardOnEachEndpoint) {
  constexpr int kMessages = 40'000;
  write(message("one", 1, 1) + message("two", 2, 1));
  server_ = accept(listener_);
  const Handle other = accept(server_);
  set_number(other, "timeout.syncRecv", 20'000);
  EXPECT_EQ(receive(other, 3), "two");
  std::string events;
  for (uint32_t i = 0; i < kMessages; ++i) events += message("0123456789", 1, 2 + i);
  const std::jthread writer([&] {
    write(events);
    write(message("beat", 2, 2));
  });
  EXPECT_EQ(receive(other, 4), "beat");
  EXPECT_EQ(receive(server_, 3 + kMessages * 10).size(), 3u + kMessages * 10);
}

/// They read their answers when they have sent all their questions, and one thread answers them one after the
/// other.
TEST_F(Shared, AnswersManyClientsOfOneAccount) {
  constexpr int kClients = 55, kQuestions = 800;
  listener_ = make_listener(far_, "ipc://many", ZELK_SHARED);
  const std::string text(5000, 'x');
  std::string questions;
  for (uint32_t i = 1; i <= kQuestions; ++i) questions += message(text, 1, i);
  std::vector<std::jthread> clients;
  std::vector<Handle> servers;
  while (servers.size() < kClients) {
    const OtherAccount other;
    bool is_pending;
    auto peer = std::make_shared<Stream>(
        Stream::connect(qvx::Endpoint::local("qvx_zelk_many"), Deadline::never(), is_pending));
    clients.emplace_back([peer = std::move(peer), &questions] {
      zelk::write(*peer, questions);
      std::vector<char> answers(questions.size());
      pollfd readable{peer->fd(), POLLIN, 0};
      for (size_t left = answers.size(); left > 0 && ::poll(&readable, 1, 60'000) == 1;) {
        const Stream::Moved moved = peer->receive(answers.data(), left);
        if (moved.bytes == 0 && moved.error != EAGAIN) break;
        left -= moved.bytes;
      }
    });
    servers.push_back(accept(listener_));
  }
  for (const Handle& server : servers) {
    for (const char* const limit : {"timeout.syncSend", "timeout.syncRecv"})
      set_number(server, limit, 60'000);
    for (int i = 0; i < kQuestions; ++i) {
      ASSERT_EQ(receive(server, text.size()).size(), text.size());
      ASSERT_EQ(send(server, text), 0u);
    }
  }
}

TEST_F(SharedWithStranger, FillsNoMemoryWithWhatNobodyTakes) {
  if (!OtherAccount::is_possible()) GTEST_SKIP() << "needs root, to become another account";
  constexpr uint16_t kLastId = 20'000;
  constexpr size_t kMost = 600'000'000, kLarge = 100'000;
  const Crowd crowd(kUser, 2);
  std::string opening = message("one", 1, 1);
  for (uint16_t id = 2; id <= kLastId; ++id) opening += message("x", id, 1);
  const std::string large = message(std::string(kLarge, 'x'), 1, 2);
  const size_t sent = flood(opening, large, kMost);
  EXPECT_GT(sent, 70'000'000u);
  EXPECT_LT(sent, 100'000'000u) << "endpoints count, too";

  // All of it is there for who takes it.
  server_ = accept(listener_);
  for (uint16_t id = 2; id <= kLastId; ++id) EXPECT_EQ(receive(accept(server_), 1), "x");
  const size_t whole = (sent - opening.size()) / large.size() * kLarge;
  EXPECT_EQ(receive(server_, 3 + whole).size(), 3 + whole);
}

/// A message of one byte takes much more than that. Nor may a client of the own account be faster than his
/// server for long.
TEST_F(SharedWithStranger, FillsNoMemoryWithSmallMessages) {
  if (!OtherAccount::is_possible()) GTEST_SKIP() << "needs root, to become another account";
  std::string many;
  while (many.size() < 100'000) many += message("x", 1, 2);
  const Crowd strangers(kUser, 3), trusted(0, 3);
  for (const uid_t user : {kUser, uid_t(0)}) {
    connect_peer(user);
    const size_t before = ::mallinfo2().uordblks;
    flood(message("one", 1, 1), many, 50'000'000);
    EXPECT_LT(::mallinfo2().uordblks - before, 140'000'000u) << user;
  }
}

/// Each tells much, and wants an answer before anybody has read that.
TEST_F(SharedWithStranger, IsHeardBesideManyOthers) {
  if (!OtherAccount::is_possible()) GTEST_SKIP() << "needs root, to become another account";
  constexpr size_t kClients = 50;
  Unread huge;  // one message of somebody else
  huge.count_for(kUser - 1);
  huge.add(2'000'000'000);
  std::string events = message("one", 1, 1);
  for (uint32_t i = 2; i < 52; ++i) events += message(std::string(100'000, 'x'), 1, i);
  std::list<Socket> peers;
  std::vector<Handle> servers;
  while (servers.size() < kClients) {
    peers.push_back(std::move(peer_));
    connect_peer();
    zelk::write(peers.back(), events);
    servers.push_back(accept(listener_));
  }
  for (Socket& peer : peers) zelk::write(peer, message("two", 2, 1));
  for (const Handle& server : servers) EXPECT_EQ(receive(accept(server), 3), "two");
}

TEST_F(SharedWithStranger, IsReadOnWhenOthersHaveGone) {
  auto crowd = std::make_optional<Crowd>(kUser, 1000);
  write(message("one", 1, 1) + message("two", 2, 1));
  server_ = accept(listener_);
  const Handle other = accept(server_);
  EXPECT_EQ(receive(other, 3), "two");
  const std::jthread writer([&] {
    for (uint32_t i = 2; i < 200; ++i) write(message(std::string(100'000, 'x'), 1, i));
    write(message("beat", 2, 2));
  });
  set_number(other, "timeout.syncRecv", 100);
  EXPECT_EQ(receive(other, 4), "") << "it must wait";
  crowd.reset();
  set_number(other, "timeout.syncRecv", 20'000);
  EXPECT_EQ(receive(other, 4), "beat");
}

TEST_F(SharedWithStranger, IsForgottenWithWhatItLeft) {
  if (!OtherAccount::is_possible()) GTEST_SKIP() << "needs root, to become another account";
  const Stranger account(kUser);
  const size_t usual = room_for(account);
  const std::string large(1'000'000, 'x');
  for (const bool leaves_first : {true, false}) {
    write(message("one", 1, 1) + message("two", 2, 1));
    for (uint32_t i = 2; i < 8; ++i) write(message(large, uint16_t(1 + i % 2), i));
    server_ = accept(listener_);
    Handle other = accept(server_);
    EXPECT_EQ(receive(other, 3), "two");
    while (room_for(account) == usual) std::this_thread::yield();
    if (leaves_first) peer_ = Socket();
    server_.reset();
    other.reset();
    const Deadline deadline = Deadline::after(std::chrono::seconds(20));
    while (room_for(account) != usual && !deadline.passed()) std::this_thread::yield();
    EXPECT_EQ(room_for(account), usual) << leaves_first;
    connect_peer();
  }
}

TEST_F(SharedWithStranger, MayBeSpokenToBeforeItKnowsThatItIsConnected) {
  PlainListener listener;
  const Handle to = make_address(near_, "tcp://127.0.0.1:" + listener.port());
  const Handle endpoint = make_endpoint(near_, nullptr, ZELK_SHARED);
  ASSERT_EQ(zelkConnectF(ZELK_HERE, endpoint, to, nullptr, 0), 0u);
  peer_ = listener.accept();
  write(message("hello", 1, 1));
  for (const uint32_t expected : {zelkreqtypeConnect, zelkreqtypeRecv}) {
    zelkreqinfo record;
    uint32_t count;
    ASSERT_EQ(zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, ZELK_INFINITE, 0), 0u);
    EXPECT_EQ(record.type, expected);
    if (record.buf) zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
  }
}

TEST_F(SharedWithStranger, EndsEverybodyAfterABadHeader) {
  const std::string bad[] = {message("x", 1, 2, 0, "zelkMxHX"), message("x", 0, 1), message("x", 0x7fff, 1),
                             message("x", 0x8000, 1), message("x", 0xffff, 1)};
  for (const std::string& header : bad) {
    SCOPED_TRACE(&header - bad);
    connect_peer();
    write(message("one", 1, 1) + message("two", 2, 1));
    do server_ = accept(listener_);
    while (receive(server_, 3) != "one");
    const Handle accepted = accept(server_);
    EXPECT_EQ(receive(accepted, 3), "two");
    write(header);
    EXPECT_EQ(receive(server_, 1), "");
    EXPECT_EQ(receive(accepted, 1), "");
  }
}

TEST_F(SharedWithStranger, TakesNobodyOnceItIsOver) {
  write(message("one", 1, 1));
  server_ = accept(listener_);
  EXPECT_EQ(receive(server_, 3), "one");
  const Handle address = make_address(far_, text_of(server_, "shareName"));
  peer_ = Socket::open(SOCK_STREAM);
  EXPECT_EQ(receive(server_, 1), "");
  const Handle late = make_endpoint(far_, nullptr, ZELK_SHARED);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, late, address, 0), uint32_t(zelkretConnectionLost));
}

// Under each other's hands ----------------------------------------------------------------------------------

TEST_F(Shared, LosesNothingWhileEndpointsComeAndGo) {
  connect();
  std::atomic<bool> is_done{false};
  // Answers each message of each endpoint until it ends.
  std::jthread server([&] {
    std::map<uint64_t, Handle> open;
    Handle container;
    zelkContainerF(ZELK_HERE, far_, container.place(), ZELK_POSTABLE);
    zelkAssociateF(ZELK_HERE, container, server_, 0);
    while (!is_done) {
      zelkreqinfo record;
      uint32_t count = 0;
      if (zelkWaitF(ZELK_HERE, container, &record, 1, &count, 100, 0)) continue;
      if (record.type == zelkreqtypeAccept) {
        open[record.endpA] = Handle(record.endpA);
        zelkAssociateF(ZELK_HERE, container, record.endpA, 0);
      } else if (record.type == zelkreqtypeRecv) {
        zelkSendSyncF(ZELK_HERE, record.endp, 0, record.buf, record.olen, nullptr, 0);
        zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
      } else if (record.type == zelkreqtypeDisconnect) {
        open.erase(record.endp);
      }
    }
  });
  std::jthread curious([&] {
    while (!is_done) {
      for (const uint64_t context : {uint64_t(near_), uint64_t(far_)})
        EXPECT_EQ(zelkDumpF(ZELK_HERE, context, 0x2000000), 0u);
    }
  });
  std::vector<std::jthread> clients;
  for (uint32_t seed = 0; seed < 4; ++seed) {
    clients.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int i = 0; i < 60; ++i) {
        const Handle endpoint = join();
        for (uint32_t messages = random() % 4; messages > 0; --messages) {
          const std::string text(random() % 3000 + 1, char('a' + random() % 26));
          ASSERT_EQ(send(endpoint, text), 0u);
          if (random() % 8 == 0) break;  // leaves before the answer comes
          ASSERT_TRUE(receive(endpoint, text.size()) == text);
        }
      }
    });
  }
  clients.clear();
  is_done = true;
}

/// Whatever is destroyed while threads use it, they are told and nothing is left (`Started` counts).
TEST(SharedAtTheEnd, LeavesNothingWhereverItIsCut) {
  const Started library;
  for (uint32_t round = 0; round < 30; ++round) {
    Handle near = make_context(), far = make_context();
    Handle listener = make_listener(far, "tcp://127.0.0.1", ZELK_SHARED);
    const Handle address = make_address(near, text_of(listener, "name"));
    Handle client = make_endpoint(near, nullptr, ZELK_SHARED), server;
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    const std::string name = text_of(client, "shareName");
    std::atomic<bool> is_done{false};
    std::vector<std::jthread> threads;
    threads.emplace_back([&, server = uint64_t(server)] {
      uint64_t accepted = 0;
      while (!zelkAcceptSyncF(ZELK_HERE, server, &accepted, 0)) {
        char room[100];
        void* place = room;
        uint32_t received = 0;
        if (!zelkRecvSyncF(ZELK_HERE, accepted, &place, sizeof room, &received, nullptr, 0, 0))
          zelkSendSyncF(ZELK_HERE, accepted, 0, room, received, nullptr, 0);
        if (accepted % 2) zelkDestroyF(ZELK_HERE, accepted, 0);
      }
    });
    for (int i = 0; i < 3; ++i) {
      threads.emplace_back([&, context = uint64_t(near)] {
        while (!is_done) {
          uint64_t to = 0, endpoint = 0;
          zelkAddressF(ZELK_HERE, context, &to, name.c_str(), 0);
          zelkEndpointF(ZELK_HERE, context, &endpoint, nullptr, ZELK_SHARED);
          if (!zelkConnectSyncF(ZELK_HERE, endpoint, to, 0) && send(endpoint, "hello") == 0)
            receive(endpoint, 5);
          zelkDestroyF(ZELK_HERE, endpoint, 0);
          zelkDestroyF(ZELK_HERE, to, 0);
        }
      });
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(round % 5));
    Handle* const victims[][3] = {{&client, &near, &far},
                                  {&server, &client, &near},
                                  {&near, &server, &far},
                                  {&far, &near, &client},
                                  {&listener, &far, &near}};
    for (Handle* const victim : victims[round % 5]) victim->reset();
    is_done = true;
    threads.clear();
  }
}

}  // namespace
}  // namespace qvx::zelk

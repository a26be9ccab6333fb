#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <filesystem>
#include <optional>
#include <thread>

#include "platform/local_socket.h"
#include "platform/socket.h"
#include "support/child.h"
#include "support/network_namespace.h"
#include "support/refuse_call.h"
#include "support/temp_dir.h"
#include "zelk/plain_peer.h"

namespace qvx::zelk {
namespace {

class Transports : public testing::TestWithParam<const char*> {
 protected:
  const char* name() const { return GetParam(); }
  bool is_tcp() const { return std::string_view(name()).starts_with("tcp"); }

  const Started library_;
  const Handle context_ = make_context();
};
INSTANTIATE_TEST_SUITE_P(All, Transports,
                         testing::Values("tcp://127.0.0.1", "npipe://test:1/x", "ipc://test"));

TEST_P(Transports, CarryDataBothWaysAtOnce) {
  const Pair pair(context_, name());
  for (const size_t size : {size_t(1), size_t(60'000), size_t(5'000'000)}) {
    std::string there(size, 'a'), back(size, 'b');
    for (size_t i = 0; i < size; i += 997) there[i] = back[i] = char(i);
    std::jthread sender([&] { EXPECT_EQ(send(pair.client, there), 0u); });
    std::jthread answerer([&] { EXPECT_EQ(send(pair.server, back), 0u); });
    std::jthread reader([&] { EXPECT_TRUE(receive(pair.client, size) == back); });
    EXPECT_TRUE(receive(pair.server, size) == there);
  }
}

TEST_P(Transports, SendOnWhileNobodyWaits) {
  enum class AtFirst { nobody, somebody, sender };  // who waits
  const std::string text(5'000'000, 'x');
  for (const AtFirst waits : {AtFirst::nobody, AtFirst::somebody, AtFirst::sender}) {
    const Handle own_context = make_context();
    const Pair pair(context_, name(), 0, own_context);
    const uint64_t client = pair.client, server = pair.server;
    std::optional<Bystander> bystander;
    if (waits == AtFirst::somebody) bystander.emplace(own_context);
    if (waits == AtFirst::sender) {
      set_number(client, "timeout.syncSend", 10);
      ASSERT_EQ(send(client, text), uint32_t(zelkretTimeout));
    } else {
      ASSERT_EQ(zelkSendF(ZELK_HERE, client, 0, text.data(), uint32_t(text.size()), nullptr, 0), 0u);
    }
    bystander.reset();
    set_number(server, "timeout.syncRecv", 60'000);
    EXPECT_TRUE(receive(server, text.size()) == text);
    zelkreqinfo record;
    uint32_t count;
    ASSERT_EQ(zelkWaitF(ZELK_HERE, client, &record, 1, &count, ZELK_INFINITE, ZELK_WAIT_SENDS), 0u);
    EXPECT_EQ(record.olen, text.size());
  }
}

TEST_P(Transports, SendOnWhereNobodyMayWait) {
  if (is_tcp()) GTEST_SKIP() << "connecting takes a wait";
  const Handle own_context = make_context(0x10000000);
  const Pair pair(context_, name(), 0, own_context);
  static const std::string text(5'000'000, 'x');  // the sender may need it a moment longer than the reader
  EXPECT_EQ(send(pair.client, text), uint32_t(zelkretFail));
  set_number(pair.server, "timeout.syncRecv", 60'000);
  EXPECT_TRUE(receive(pair.server, text.size()) == text);
}

/// Who waits for his send serves the network himself.
TEST_P(Transports, NeedNoThreadForASenderWhoWaits) {
  const auto threads = [] {
    const std::filesystem::directory_iterator all("/proc/self/task");
    return std::distance(begin(all), end(all));
  };
  const Handle own_context = make_context();
  const Pair pair(context_, name(), 0, own_context);
  const std::string text(5'000'000, 'x');
  std::thread([] {}).join();  // with the first one, the thread sanitizer starts one of its own that stays
  const auto before = threads();
  {
    const std::jthread reader([&] { EXPECT_TRUE(receive(pair.server, text.size()) == text); });
    EXPECT_EQ(send(pair.client, text), 0u);
  }
  const auto limit = Clock::now() + std::chrono::seconds(5);  // an ended thread is seen for a moment
  while (threads() > before && Clock::now() < limit) std::this_thread::yield();
  EXPECT_EQ(threads(), before);
}

/// Each look at the network takes some of them only: others have their turn in between.
TEST_P(Transports, AcceptACrowdInParts) {
  constexpr size_t kClients = 90;
  const Handle listener = make_endpoint(context_, name()), idle = make_endpoint(context_);
  set_number(listener, "numAccept", 100);
  ASSERT_EQ(zelkListenF(ZELK_HERE, listener, 0), 0u);
  const Handle others = make_context(), address = make_address(others, text_of(listener, "name"));
  std::vector<Handle> clients;
  for (size_t i = 0; i < kClients; ++i) {
    clients.push_back(make_endpoint(others));
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, clients.back(), address, 0), 0u);
  }
  const size_t before = ObjectTable::size();
  const auto accepted_after_a_look = [&] {
    zelkreqinfo record;
    uint32_t count;
    zelkWaitF(ZELK_HERE, idle, &record, 1, &count, 0, 0);
    return (ObjectTable::size() - before) / 3;  // each has two addresses
  };
  EXPECT_LT(accepted_after_a_look(), kClients / 2);
  while (accepted_after_a_look() < kClients) continue;
}

TEST_P(Transports, TellOfTheEnd) {
  Pair pair(context_, name());
  EXPECT_EQ(send(pair.server, "last words"), 0u);
  pair.server.reset();
  EXPECT_EQ(receive(pair.client, 10), "last words");
  char byte;
  void* place = &byte;
  EXPECT_EQ(zelkRecvSyncF(ZELK_HERE, pair.client, &place, 1, nullptr, nullptr, 0, 0),
            uint32_t(zelkretConnectionLost));
  EXPECT_EQ(send(pair.client, "x"), uint32_t(zelkretConnectionLost));
}

/// The peer answers, closes, and only then do we send: its answer isn't lost with our failure.
TEST_P(Transports, KeepThePeersAnswerWhenASendFails) {
  for (const size_t size : {7, 100'000}) {
    Pair pair(context_, name(), ZELK_FRAMED);
    const std::string answer(size, 'x');
    EXPECT_EQ(send(pair.server, answer), 0u);
    pair.server.reset();
    uint32_t code = 0;
    for (int i = 0; i < 100 && code == 0; ++i) {
      code = send(pair.client, "more");
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(code, uint32_t(zelkretConnectionLost));
    EXPECT_TRUE(receive(pair.client, size) == answer);
  }
}

TEST_P(Transports, RefuseNamesThatAreTakenOrThatNobodyHas) {
  const Handle listener = make_listener(context_, name());
  const std::string taken = text_of(listener, "name");
  uint64_t second = 0;
  const uint32_t code = zelkEndpointF(ZELK_HERE, context_, &second, taken.c_str(), 0);
  EXPECT_EQ(code ? code : zelkListenF(ZELK_HERE, second, 0), uint32_t(zelkretAddressInUse));
  set_number(listener, "timeout.syncAccept", 20);
  uint64_t nobody_came = 0;
  EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, &nobody_came, 0), uint32_t(zelkretTimeout));

  const Handle client = make_endpoint(context_);
  const Handle nobody =
      make_address(context_, is_tcp() ? "tcp://127.0.0.1:1" : std::string(name()) + "nobody");
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, nobody, 0), uint32_t(zelkretConnectionRefused));
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, nobody, 0), uint32_t(zelkretConnectionInvalid));
}

TEST_P(Transports, ReuseAddressesOrSayThatTheyCannot) {
  Handle endpoint;
  EXPECT_EQ(zelkEndpointF(ZELK_HERE, context_, endpoint.place(), name(), ZELK_REUSE_ADDRESS),
            is_tcp() ? 0u : uint32_t(zelkretInvalidAttribute));
}

TEST_P(Transports, NameBothEnds) {
  const Pair pair(context_, name());
  EXPECT_EQ(text_of(pair.client, "peerName"), text_of(pair.server, "name"));
  EXPECT_EQ(text_of(pair.server, "peerName"), text_of(pair.client, "name"));
  EXPECT_EQ(text_of(pair.server, "peerType"), std::string(name()).substr(0, std::string(name()).find(':')));
  EXPECT_EQ(send(pair.client, "x"), 0u);
  char sender[128], byte;
  void* place = &byte;
  ASSERT_EQ(zelkRecvSyncF(ZELK_HERE, pair.server, &place, 1, nullptr, sender, sizeof sender, 0), 0u);
  EXPECT_EQ(sender, text_of(pair.client, is_tcp() ? "name" : "type"));  // local sockets don't tell
}

/// A connection can't take the place of a listener, nor the other way round.
TEST_P(Transports, ListenOrConnectButNotBoth) {
  const Handle listener = make_listener(context_, name());
  const Handle address = make_address(context_, text_of(listener, "name"));
  Handle client = make_endpoint(context_);
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  Handle server;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);

  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, listener, address, 0), uint32_t(zelkretFail));
  ASSERT_EQ(zelkListenF(ZELK_HERE, client, 0), uint32_t(zelkretFail));
  EXPECT_EQ(send(server, "x"), 0u);
  EXPECT_EQ(receive(client, 1), "x");
}

/// Also when its port was a free one, and its clients are still known there.
TEST_P(Transports, ListenAnewUnderTheNameOfAServerThatHasEnded) {
  Handle listener = make_listener(context_, name());
  const std::string taken = text_of(listener, "name");
  {
    const Handle client = make_endpoint(context_);
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, make_address(context_, taken), 0), 0u);
    Handle server;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, server.place(), 0), 0u);
    server.reset();  // first: then its end of the connection stays for a while
    EXPECT_EQ(receive(client, 1), "");
  }
  ASSERT_EQ(zelkDisconnectF(ZELK_HERE, listener, 0), 0u);
  EXPECT_EQ(zelkListenF(ZELK_HERE, listener, 0), uint32_t(zelkretFail));
  listener.reset();
  make_listener(context_, taken.c_str());
}

/// Daemons name them after their host and cluster.
TEST(LocalSockets, MeetUnderNamesOfAnyLength) {
  const Started library;
  const Handle context = make_context();
  for (const std::string type : {"ipc://", "npipe://"}) {
    const std::string long_name = type + std::string(300, ':');
    const Handle listener = make_listener(context, (long_name + "a").c_str());
    const Handle client = make_endpoint(context), stray = make_endpoint(context);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, make_address(context, long_name + "a"), 0), 0u);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, stray, make_address(context, long_name + "b"), 0),
              uint32_t(zelkretConnectionRefused));
    const Handle second = make_endpoint(context), shown = make_address(context, text_of(listener, "name"));
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, second, shown, 0), 0u);
  }
}

/// A server that doesn't take its clients.
TEST(LocalSockets, WaitInTheLineOfABusyServer) {
  const Started library;
  const Handle context = make_context(), address = make_address(context, "ipc://busy");
  const sockaddr_un place = address_of_socket(local_socket_path("qvx_zelk_busy"));
  const UniqueFd server(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  ASSERT_EQ(::bind(server.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
  ASSERT_EQ(::listen(server.get(), 0), 0);
  const auto connect = [&] {
    Handle client = make_endpoint(context, "ipc");
    set_number(client, "timeout.syncConnect", 20);
    const uint32_t code = zelkConnectSyncF(ZELK_HERE, client, address, 0);
    return std::pair(std::move(client), code);
  };
  std::vector<Handle> clients;
  for (uint32_t code = 0; code == 0 && clients.size() < 5;) {
    auto [client, outcome] = connect();
    clients.push_back(std::move(client));
    code = outcome;
    if (code) {
      EXPECT_EQ(code, uint32_t(zelkretTimeout));
    }
  }
  clients.front().reset();
  const UniqueFd accepted(::accept(server.get(), nullptr, nullptr));
  zelkreqinfo record;
  uint32_t count;
  ASSERT_EQ(zelkWaitF(ZELK_HERE, clients.back(), &record, 1, &count, 5000, 0), 0u);
  EXPECT_EQ(record.type, uint32_t(zelkreqtypeConnect));
  EXPECT_EQ(record.ret, 0u);
}

TEST(Tcp, MayConnectAfterItWasRefusedAnAddressOfAnotherKind) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1");
  const Handle client = make_endpoint(context, "tcp://127.0.0.1");
  for (const char* const other : {"udp://127.0.0.1:1", "mux://0000000000000001"}) {
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, make_address(context, other), 0),
              uint32_t(zelkretAddressMismatch))
        << other;
  }
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, make_address(context, text_of(listener, "name")), 0), 0u);
}

TEST(Tcp, RefusesAConnectionWithItself) {
  const Started library;
  const Handle context = make_context(), client = make_endpoint(context, "tcp://127.0.0.1");
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, make_address(context, text_of(client, "name")), 0),
            uint32_t(zelkretConnectionRefused));
}

TEST(Tcp, HoldsAPortFromTheBindOnAndNotForOldConnections) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1");
  const Handle server = make_address(context, text_of(listener, "name"));
  const std::string port = text_of(make_endpoint(context, "tcp://127.0.0.1"), "name");
  for (int i = 0; i < 3; ++i) {
    Handle client = make_endpoint(context, port.c_str());
    uint64_t second = 0;
    EXPECT_EQ(zelkEndpointF(ZELK_HERE, context, &second, port.c_str(), 0), uint32_t(zelkretAddressInUse));
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, server, 0), 0u) << i;
    Handle accepted;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, accepted.place(), 0), 0u);
    client.reset();  // first: then its end of the connection stays for a while
    EXPECT_EQ(receive(accepted, 1), "");
  }
}

/// Each of their ports stays taken for a minute.
TEST(Tcp, ConnectsWhenShortConnectionsHaveUsedUpThePorts) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  write_file("/proc/sys/net/ipv4/ip_local_port_range", "50001 50008");
  const Started library;
  const Handle context = make_context(), busy = make_listener(context, "tcp://127.0.0.1:1001"),
               other = make_listener(context, "tcp://127.0.0.1:1002");
  for (int i = 0; i < 8; ++i) {
    auto client = Socket::open(SOCK_STREAM);
    client.connect(place_of(busy));
    Handle accepted;
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, busy, accepted.place(), 0), 0u);
    client = Socket::open(SOCK_STREAM);
    EXPECT_EQ(receive(accepted, 1), "");
  }
  for (const char* const name : {static_cast<const char*>(nullptr), "tcp"}) {
    const Handle client = make_endpoint(context, name);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, make_address(context, text_of(other, "name")), 0), 0u);
  }
}

TEST(Tcp, ReportsAPeerThatResets) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1");
  auto peer = Socket::open(SOCK_STREAM);
  peer.connect(place_of(listener));
  Handle accepted;
  ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, accepted.place(), 0), 0u);
  const linger at_once{1, 0};
  ASSERT_EQ(::setsockopt(peer.fd(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once), 0);
  peer = Socket::open(SOCK_STREAM);
  EXPECT_EQ(receive(accepted, 1), "");
  zelkreqinfo record;
  uint32_t count;
  ASSERT_EQ(zelkWaitF(ZELK_HERE, accepted, &record, 1, &count, 0, 0), 0u);
  EXPECT_EQ(record.type, uint32_t(zelkreqtypeDisconnect));
  EXPECT_EQ(record.ret, uint32_t(zelkretConnectionLost));
}

/// Waits on a listener that cannot take the client at its door, which needs no CPU.
void expect_rest(uint64_t listener) {
  zelkreqinfo record;
  uint32_t count;
  // The first failure of a process loads what exceptions need.
  EXPECT_EQ(zelkWaitF(ZELK_HERE, listener, &record, 1, &count, 10, 0), uint32_t(zelkretTimeout));
  const clock_t cpu = std::clock();
  const auto start = Clock::now();
  EXPECT_EQ(zelkWaitF(ZELK_HERE, listener, &record, 1, &count, 500, 0), uint32_t(zelkretTimeout));
  EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(499));
  EXPECT_LT(std::clock() - cpu, CLOCKS_PER_SEC / 10);
}

/// A daemon that runs out of descriptors goes on with what it has, takes no CPU, and takes new clients later.
TEST(Listener, RestsWithoutDescriptors) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1");
  const Pair old(context);
  auto client = Socket::open(SOCK_STREAM);
  const sockaddr_in address = place_of(listener);

  rlimit limit;
  ::getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit short_of{uint32_t(client.fd()) + 1, limit.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &short_of);
  client.connect(address);
  expect_rest(listener);
  EXPECT_EQ(send(old.client, "x"), 0u);
  EXPECT_EQ(receive(old.server, 1), "x");

  // The next look finds another thread that has the lock, and has done already what it does before giving it
  // back.
  Handle accepted;
  const Waiter acceptor([&] { EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, accepted.place(), 0), 0u); });
  const Use found = ObjectTable::find(listener);
  found.get()->lock.lock(Work(LibraryContext::silent()), Site::here());
  ::setrlimit(RLIMIT_NOFILE, &limit);
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  found.get()->lock.unlock();
}

TEST(Listener, RestsWhenTheKernelRefusesItsClients) {
  const auto listen = [] {
    const Started library;
    const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1");
    auto client = Socket::open(SOCK_STREAM);
    client.connect(place_of(listener));
    if (refuse_call(SYS_accept4, EPERM))
      expect_rest(listener);  // else this machine has no system call filters
    return int(testing::Test::HasFailure());
  };
  EXPECT_EQ(Child(listen).wait(), 0);
}

}  // namespace
}  // namespace qvx::zelk

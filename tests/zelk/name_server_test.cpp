#include <dlfcn.h>
#include <netdb.h>

#include <atomic>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "zelk/silent_name_server.h"
#include "zelk/traced.h"

static std::atomic<bool> is_silent;

int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** found) {
  static const auto look_up = reinterpret_cast<decltype(&::getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
  if (!host || !std::string_view(host).starts_with("silent")) return look_up(host, service, wanted, found);
  is_silent.wait(true);
  return EAI_AGAIN;
}

namespace qvx::zelk {

SilentNameServer::SilentNameServer() { is_silent = true; }
SilentNameServer::~SilentNameServer() {
  is_silent = false;
  is_silent.notify_all();
}

namespace {

using namespace std::chrono_literals;

/// Who connects to a host that has to be looked up, and all others of his context.
TEST(Connects, HoldUpNobodyWhileANameServerIsSilent) {
  const Started library;
  const Handle context = make_context(), silent = make_address(context, "udp://silent:1");
  const Handle endpoint = make_endpoint(context, "udp://127.0.0.1"),
               peer = make_endpoint(context, "udp://127.0.0.1");
  const Handle place = make_address(context, text_of(endpoint, "name"));
  ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, peer, place, 0), 0u);
  zelkreqinfo record;
  uint32_t count;
  {
    const SilentNameServer server;
    const auto start = Clock::now();
    ASSERT_EQ(zelkConnectF(ZELK_HERE, endpoint, silent, nullptr, 0), 0u);
    EXPECT_EQ(zelkConnectF(ZELK_HERE, endpoint, silent, nullptr, 0), uint32_t(zelkretConnectionPending));
    ASSERT_EQ(send(peer, "x"), 0u);
    EXPECT_EQ(receive(endpoint, 1), "x");
    EXPECT_EQ(zelkWaitF(ZELK_HERE, peer, &record, 1, &count, 10, 0), uint32_t(zelkretTimeout));
    EXPECT_LT(Clock::now() - start, 2s);

    const Handle other = make_endpoint(context, "tcp://127.0.0.1");
    set_number(other, "timeout.syncConnect", 10);
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, other, make_address(context, "tcp://silent:1"), 0),
              uint32_t(zelkretTimeout));
  }
  ASSERT_EQ(zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 5000, 0), 0u);
  EXPECT_EQ(record.type, uint32_t(zelkreqtypeConnect));
  EXPECT_EQ(record.ret, uint32_t(zelkretFail));
  // It may try another host.
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, endpoint, make_address(context, text_of(peer, "name")), 0), 0u);
  EXPECT_EQ(send(endpoint, "y"), 0u);
  EXPECT_EQ(receive(peer, 1), "y");
}

/// Whatever else stands between the endpoint and the network.
TEST(Connects, ReturnAtOnceWhileANameServerIsSilent) {
  const Started library;
  const struct {
    const char* name;
    uint32_t flags;
  } rows[] = {{"tcp://silent-1:1", 0},
              {"tcp://silent-2:1", ZELK_FRAMED | ZELK_AUTHENTICATED},
              {"tcp://silent-3:1", ZELK_SHARED},
              {"clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=silent-4)(PORT=1))", 0},
              {"clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=silent-5)(PORT=1))", ZELK_SHARED}};
  for (const auto& [name, flags] : rows) {
    SCOPED_TRACE(std::string(name) + " " + std::to_string(flags));
    const Handle context = make_context(), address = make_address(context, name),
                 endpoint = make_endpoint(context, nullptr, flags);
    std::optional<SilentNameServer> server(std::in_place);
    const auto start = Clock::now();
    EXPECT_EQ(zelkConnectF(ZELK_HERE, endpoint, address, nullptr, 0), 0u);
    EXPECT_LT(Clock::now() - start, 2s);
    zelkreqinfo record{};
    uint32_t count;
    EXPECT_EQ(zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 20, 0), uint32_t(zelkretTimeout));
    server.reset();
    ASSERT_EQ(zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 5000, 0), 0u);
    EXPECT_EQ(record.type, uint32_t(zelkreqtypeConnect));
    EXPECT_EQ(record.ret, uint32_t(zelkretFail));
  }
}

/// A call that hangs is known by its first line, and by the name under which others wait for it.
TEST(ObjectLocks, AreNamedAfterTheCallsThatHaveThem) {
  set_env("ZELK_DEBUG_LOCKS", "1");
  const std::string lines = traced("5", nullptr, nullptr, [] {
    const Handle context = make_context(), address = make_address(context, "tcp://silent:1");
    std::optional<SilentNameServer> server(std::in_place);
    const auto resolve = [&] { zelkResolveF(ZELK_HERE, address, 0); };
    const Waiter holder(resolve);
    const std::jthread other(resolve);
    while (!has_traced("Timeout waiting at")) std::this_thread::sleep_for(10ms);
    server.reset();
  });
  unset_env("ZELK_DEBUG_LOCKS");
  expect_in_order(lines, {"zelkResolveF", "started with addr", "zelkResolveF", "started with addr",
                          "Timeout waiting at [zelkResolveF : zelk : ", "held [ zelkResolveF : zelk : "});
}

TEST(Connects, FindHostsByTheirNames) {
  const Started library;
  const Handle context = make_context(), listener = make_listener(context, "tcp://127.0.0.1");
  const Handle address = make_address(context, "tcp://localhost:" + text_of(listener, "port"));
  const Handle client = make_endpoint(context);
  EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
  EXPECT_EQ(text_of(client, "peerName"), text_of(listener, "name"));
}

}  // namespace
}  // namespace qvx::zelk

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <fstream>
#include <string>
#include <thread>

#include "msg/message_layer.h"
#include "msg/trusted_server.h"
#include "support/network_namespace.h"

static int questions = 0;

/// Gives the host "several" two addresses, and has no answer for "silent"; other names are looked up as ever.
int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** found) {
  if (host && std::string(host) == "silent") return ++questions, EAI_AGAIN;
  static const auto look_up = reinterpret_cast<decltype(&::getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
  if (!host || std::string(host) != "several") return look_up(host, service, wanted, found);
  if (const int error = look_up("127.0.0.2", service, wanted, found)) return error;
  return look_up("127.0.0.1", service, wanted, &(*found)->ai_next);
}

namespace qvx {
namespace {

class SeveralAddresses : public testing::TestWithParam<uint32_t> {};

/// The kernel refuses the first address only after the connect has begun.
TEST_P(SeveralAddresses, AreTriedUntilOneAnswers) {
  const LayerUser server(GetParam()), client(GetParam());
  std::string address, bytes;
  clsccon* const listener = server.listen("tcp", address);
  address.replace(address.find("127.0.0.1"), 9, "several");
  std::thread sender([&] { EXPECT_EQ(send(client.connect(address), message(60)), 0u); });
  EXPECT_EQ(receive(LayerUser::answer(listener), bytes), 0u);
  sender.join();
  clscdisc(listener);
  client.connect(address, 0, CLSC_UNREACHABLE);
}

/// The connection gets another socket for each address.
TEST(SeveralAddresses, AreTriedWhileSomebodyAsksWhoListens) {
  const LayerUser server(2), client(2);
  std::string address;
  server.listen("tcp", address);
  address.replace(address.find("127.0.0.1"), 9, "several");
  clsccon* const connection = client.connect(address, CLSC_CON_ASYNC_CONNECT);
  const Connection& inner = *handles().find(connection)->connection;
  while (clscwaitconnectcompl(connection, 0, 0) == CLSC_NOT_READY) is_trusted_server(inner);
  EXPECT_TRUE(is_trusted_server(inner));
}

/// The kernel has only that port for the client.
TEST(APortWhereNobodyListens, IsNotAnsweredByTheClientItself) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  std::ofstream("/proc/sys/net/ipv4/ip_local_port_range") << "50001 50001";
  LayerUser(1).connect("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=50001))", 0, CLSC_UNREACHABLE);
}

TEST(ASilentNameServer, IsAskedOnce) {
  LayerUser(1).connect("(ADDRESS=(PROTOCOL=tcp)(HOST=silent)(PORT=1))", 0, CLSC_UNREACHABLE);
  EXPECT_EQ(questions, 1);
}

INSTANTIATE_TEST_SUITE_P(Modes, SeveralAddresses, testing::Values(1u, 2u));

}  // namespace
}  // namespace qvx

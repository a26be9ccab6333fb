#include "profile/daemon/daemon_address.h"

#include <dlfcn.h>
#include <netdb.h>

#include "profile_fixture.h"
#include "support/network_namespace.h"
#include "support/profile_daemon.h"
#include "support/responder.h"

static int questions = 0;

/// Counts what the system's resolver is asked.
int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** found) {
  static const auto look_up = reinterpret_cast<decltype(&::getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
  ++questions;
  return look_up(host, service, wanted, found);
}

namespace qvx::profile_test {
namespace {

/// The system's resolver knows none of these names.
TEST(DaemonAddressTest, HostsOfTheLocalNetworkAreAskedForTheirs) {
  const auto responder = Responder::make();
  if (!responder) GTEST_SKIP() << "only root can have a responder of its own";
  ProfileHome home;
  home.add_wallets();
  clskiveocx* context = nullptr;
  ASSERT_EQ(clskiveo_Init(&context, CLSKIVEO_THREADED | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, nullptr),
            0u);
  const ProfileDaemon daemon(ProfileDaemon::reply(CLSKIVEOM_OK), "tcp://127.0.0.1");
  const std::string address = daemon.address(), port = address.substr(address.rfind(':'));
  const std::pair<const char*, uint32_t> rows[] = {{"node1", CLSKIVEO_OK},
                                                   {"node1.local", CLSKIVEO_OK},
                                                   {"Node1.Local", CLSKIVEO_OK},
                                                   {"node1.invalid", CLSKIVEO_NO_DAEMON},
                                                   {"absent.local", CLSKIVEO_NO_DAEMON}};
  for (const auto& [host, status] : rows) {
    const std::string url = "tcp://" + std::string(host) + port;
    const auto connect = [&] {
      questions = 0;
      return clskiveom_connect(context, url.c_str(), nullptr, CLSKIVEOM_ALTERNATES, nullptr, nullptr);
    };
    uint32_t found = connect();
    for (int i = 0; i < 20 && status == CLSKIVEO_OK && found != status; ++i) found = connect();  // it's busy
    EXPECT_EQ(found, status) << host;
    EXPECT_EQ(questions, 1) << host << ": each question may take long";
  }
  clskiveo_Term(context);
}

/// The profile names networks without their masks.
TEST(DaemonAddressTest, NetworksHaveTheMasksOfTheirInterfaces) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can have a network of its own";
  ip("address add 192.168.0.5/24 dev lo");
  const std::pair<const char*, uint16_t> rows[] = {
      {"192.168.0.0", 24}, {"192.168.0.0/20", 20}, {"10.1.0.0", 16}, {"fd00::", 8}};
  for (const auto& [text, prefix] : rows) {
    const auto network = profile::read_network(text);
    ASSERT_TRUE(network) << text;
    EXPECT_EQ(network->prefix, prefix) << text;
  }
  EXPECT_FALSE(profile::read_network("nowhere"));
}

}  // namespace
}  // namespace qvx::profile_test

#include "zelk/core/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstring>

#include "party.h"
#include "platform/clock.h"
#include "support/child.h"
#include "support/network_namespace.h"
#include "zelk/zelk_fixture.h"

// Each host is a real process without a daemon.

namespace qvx::zelk::ha {
namespace {

using namespace std::chrono_literals;

void live_in(const std::string& cluster) {
  ::setenv("RUVO_DEVELOPMENT_ENVIRONMENT", "true", 1);
  ::setenv("ZELK_CLUSTER_GUID", cluster.c_str(), 1);
}

/// A process that sends back whatever comes to its port, until it is told to end. `settle` gives it its place
/// in the world.
class Echo {
 public:
  Echo(const std::string& name, const std::function<void()>& settle)
      : host(name), child_([&] {
          settle();
          return run();
        }) {
    char byte;
    EXPECT_EQ(::read(ready_[0], &byte, 1), 1);
  }
  Echo(const Echo&) = delete;
  ~Echo() { ::close(ready_[0]), ::close(ready_[1]); }

  Child& process() { return child_; }

  const std::string host;

 private:
  int run() const {
    const Started library;
    const Party party(host);
    Caller listener(party, "echo");
    if (::write(ready_[1], "", 1) != 1) return 1;
    Caller server(party, listener.next().accepted);
    for (Told told = server.next(); told.data != "end"; told = server.next()) {
      if (told.type != zelkhaRequestTypeRecv && told.type != zelkhaRequestTypeSend) return 1;
      if (told.type == zelkhaRequestTypeRecv) server.send(told.data);
    }
    return 0;
  }

  const std::array<int, 2> ready_ = [] {
    std::array<int, 2> ends;
    EXPECT_EQ(::pipe(ends.data()), 0);
    return ends;
  }();
  Child child_;
};

void connect(Caller& client, const Echo& to) {
  ASSERT_EQ(
      zelkhaConnectF(ZELK_HERE, client.party.context, client.handle, to.host.c_str(), "echo", "ha", 1, 0),
      0u);
  ASSERT_TRUE(is(client.next(), zelkhaRequestTypeConnect, 0, 1));
}

void talk(Caller& client, const std::string& words = "word") {
  ASSERT_EQ(client.send(words), 0u);
  ASSERT_TRUE(is(client.next(), zelkhaRequestTypeSend, 0, 1));
  ASSERT_EQ(client.next().data, words);
}

TEST(ProcessTest, ProcessesTalkAndNoticeWhoGoes) {
  live_in(format("%08x", random_number<uint32_t>()));
  const PlayedInterfaces loopback([] { return std::vector{loopback_interface(zelklibGetHostName())}; });
  Echo beta("beta", [] {}), gamma("gamma", [] {});  // before there are threads
  const Started library;
  const Party alpha("alpha");
  Caller first(alpha), second(alpha);
  connect(first, beta);
  talk(first);
  connect(second, gamma);
  talk(second);

  ASSERT_EQ(second.send("end"), 0u);
  ASSERT_TRUE(is(second.next(), zelkhaRequestTypeSend, 0, 1));
  EXPECT_TRUE(is(second.next(), zelkhaRequestTypeDisconnect, zelkretConnectionLost));
  EXPECT_EQ(gamma.process().wait(), 0);

  beta.process().kill(SIGKILL);
  alpha.set("haLiveTime", "1000");
  EXPECT_TRUE(is(first.next(), zelkhaRequestTypeDisconnect, zelkretConnectionFailed));
}

/// Two networks to which hosts can be joined. This one is on both.
void make_networks() {
  for (const int network : {1, 2}) {
    ip(format("link add eth%d type bridge", network));
    ip(format("addr add 10.%d.0.1/24 brd + dev eth%d", network, network));
    ip(format("link set eth%d up", network));
  }
}

/// Takes this process into a namespace with a cable to each network of its parent. At the parent's end they
/// are called "cable1-NUMBER" and "cable2-NUMBER".
void move_out(int number) {
  const std::string parent = format("/proc/%d/ns/net", ::getppid());
  ASSERT_EQ(::unshare(CLONE_NEWNET), 0);
  for (const int network : {1, 2}) {
    const std::string cable = format("cable%d-%d", network, number);
    ip(format("link add eth%d type veth peer name %s netns %s", network, cable.c_str(), parent.c_str()));
    ip(format("addr add 10.%d.0.%d/24 brd + dev eth%d", network, number, network));
    ip(format("link set eth%d up", network));
    const std::string plug_in =
        format("nsenter --net=%s ip link set %s up master eth%d", parent.c_str(), cable.c_str(), network);
    ASSERT_EQ(std::system(plug_in.c_str()), 0);
  }
}

TEST(ProcessTest, MessagesGoOnWhenCablesArePulled) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  make_networks();
  live_in("guid");
  ::setenv("QVX_NETWORK_CLASS", "eth1;eth2", 1);
  const Echo beta("beta", [] { move_out(2); }), gamma("gamma", [] { move_out(3); });
  const Started library;
  const Party alpha("alpha");
  Caller first(alpha), second(alpha);
  connect(first, beta);
  connect(second, gamma);

  auto longest = 0ms;
  for (int i = 0; i < 1000; ++i) {
    // The sender's own interface stays as it is, so nothing tells it.
    if (i == 300) ip("link set cable1-2 down");
    if (i == 600) ip("link set cable2-3 down");
    for (Caller* const client : {&first, &second}) {
      const auto begin = Clock::now();
      ASSERT_NO_FATAL_FAILURE(talk(*client));
      longest = std::max(longest, std::chrono::ceil<std::chrono::milliseconds>(Clock::now() - begin));
    }
  }
  EXPECT_LT(longest, 1000ms);
}

/// Carries frames between two network devices, but none that is long, and not each fiftieth.
[[noreturn]] void play_bad_cable(const std::array<int, 2>& devices) {
  constexpr ssize_t kLongest = 1400;
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  char frame[2048];
  for (int frames = 0;;) {
    pollfd ends[] = {{devices[0], POLLIN, 0}, {devices[1], POLLIN, 0}};
    ::poll(ends, 2, -1);
    for (const int end : {0, 1}) {
      if (!(ends[end].revents & POLLIN)) continue;
      const ssize_t size = ::read(devices[size_t(end)], frame, sizeof frame);
      if (size <= 0 || size > kLongest || ++frames % 50 == 0) continue;
      if (::write(devices[size_t(1 - end)], frame, size_t(size)) < 0) continue;  // not up yet
    }
  }
}

/// "eth1" of this process's network, played by whoever has the descriptor.
int make_device(const std::string& address) {
  const int device = ::open("/dev/net/tun", O_RDWR | O_CLOEXEC);
  ifreq request{};
  std::strcpy(request.ifr_name, "eth1");
  request.ifr_flags = IFF_TAP | IFF_NO_PI;
  EXPECT_EQ(::ioctl(device, TUNSETIFF, &request), 0);
  ip("addr add " + address + "/24 brd + dev eth1");
  ip("link set eth1 up");
  return device;
}

// Where packets are larger than frames, each piece that gets lost would leave the others in the receiver's
// kernel, until that takes no more of them.
TEST(ProcessTest, LongMessagesPassABadCable) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  if (::access("/dev/net/tun", W_OK) != 0) GTEST_SKIP() << "there is no /dev/net/tun";
  live_in("guid");
  ::setenv("QVX_NETWORK_CLASS", "eth1", 1);
  const int here = make_device("10.1.0.1");
  const Echo beta("beta", [&] {
    ASSERT_EQ(::unshare(CLONE_NEWNET), 0);
    const int there = make_device("10.1.0.2");
    if (::fork() == 0) play_bad_cable({here, there});
  });
  const Started library;
  const Party alpha("alpha");
  Caller client(alpha);
  connect(client, beta);
  for (const size_t size : {5'000, 100'000, 3'000'000})
    ASSERT_NO_FATAL_FAILURE(talk(client, std::string(size, 'x')));
}

}  // namespace
}  // namespace qvx::zelk::ha

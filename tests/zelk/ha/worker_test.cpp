#include "zelk/ha/worker.h"

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <map>

#include "net/address.h"
#include "platform/random.h"
#include "platform/text.h"
#include "qvx/zelk_codes.h"
#include "support/neighbour_host.h"

// Two processes' layers over real sockets. Addresses of the loopback device stand for those of two hosts, and
// its broadcast address and groups reach both. Other tests may use the same ports: their cluster is another.

namespace qvx::zelk::ha {
namespace {

using namespace std::chrono_literals;

Address address(const std::string& text) { return *net::parse_address(text); }

ptrdiff_t open_descriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

class Host final : public WorkerOwner {
 public:
  static constexpr EndpointId kListener = 1;

  /// An interface for each subnet, given as "10.1.0.1/24".
  Host(const std::string& cluster, const std::string& name, const std::vector<std::string>& interfaces)
      : worker(Work(LibraryContext::silent()), {name, "ha", cluster}, true, Timers(),
               {{address("224.0.0.251")}, true}, *this) {
    for (const std::string& text : interfaces) {
      const auto bits = to_number<uint16_t>(text.substr(text.find('/') + 1)).value();
      Interface interface {
        address(text.substr(0, text.find('/'))), {}, {}, text, {}
      };
      interface.subnet = interface.address;
      clsinet_AddrToSubnet(&interface.subnet, bits);
      interface.mask = address("255.255.255.255");
      clsinet_AddrToSubnet(&interface.mask, bits);
      worker.post([interface](HaCore& core, Millis) { core.add_local(interface); });
    }
    worker.submit({Request::kEnter, kListener});
    worker.submit({Request::kListen, kListener, 0, {}, "server"});
  }
  ~Host() override { worker.stop(zelkretConnectionLost); }

  void take(const Event& event) override {
    if (event.type == Event::kAccept) worker.submit({Request::kAccept, event.accepted});
    // What comes to an accepted endpoint goes back.
    if (event.type == Event::kReceive && event.endpoint > kAccepted)
      worker.submit({Request::kSend, event.endpoint, 0, {}, {}, Request::for_sending(event.data(), false)});
    if (event.type == Event::kReceive) std::this_thread::sleep_for(pause.load());
    const std::lock_guard lock(mutex_);
    if (event.type == Event::kReceive) bytes_ += event.data().size();
    ++counts_[event.type];
    changed_.notify_all();
  }
  void carry_out(const Errand&) override {}
  EndpointId accept(EndpointId) override { return ++last_accepted_; }
  void worker_ended() override { has_ended = true; }

  void connect(EndpointId endpoint, const std::string& host) {
    worker.submit({Request::kEnter, endpoint});
    worker.submit({Request::kConnect, endpoint, 1, {host, "ha", "server"}});
  }
  void send(EndpointId endpoint, const std::string& data) {
    worker.submit({Request::kSend, endpoint, 0, {}, {}, Request::for_sending(data, false)});
  }

  bool wait_for(Event::Type type, unsigned count) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 20s, [&] { return counts_[type] >= count; });
  }
  size_t bytes() {
    const std::lock_guard lock(mutex_);
    return bytes_;
  }

  std::atomic<bool> has_ended = false;
  std::atomic<std::chrono::milliseconds> pause = 0ms;  ///< after each message
  Worker worker;

 private:
  static constexpr EndpointId kAccepted = 1000;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<Event::Type, unsigned> counts_;
  size_t bytes_ = 0;
  EndpointId last_accepted_ = kAccepted;
};

class WorkerTest : public testing::Test {
 protected:
  const std::string cluster_ = format("%08x", random_number<uint32_t>());
  Host alpha_{cluster_, "alpha", {"127.0.0.2/8"}}, beta_{cluster_, "beta", {"127.0.0.3/8"}};
};

TEST_F(WorkerTest, HostsFindEachOtherAndTalk) {
  alpha_.connect(2, "beta");
  ASSERT_TRUE(alpha_.wait_for(Event::kConnect, 1));
  const std::string large(100000, 'x');
  for (int i = 0; i < 50; ++i) alpha_.send(2, large);
  ASSERT_TRUE(alpha_.wait_for(Event::kReceive, 50));
  EXPECT_EQ(alpha_.bytes(), 50 * large.size());
}

// Else it would believe in the connection for minutes.
TEST_F(WorkerTest, PeerLearnsOfAnOrderlyEnd) {
  alpha_.connect(2, "beta");
  ASSERT_TRUE(beta_.wait_for(Event::kAccept, 1));
  const ptrdiff_t before = open_descriptors();
  alpha_.worker.stop(zelkretDaemonLost);
  EXPECT_TRUE(alpha_.has_ended);
  EXPECT_LT(open_descriptors(), before);
  EXPECT_TRUE(beta_.wait_for(Event::kDisconnect, 1));
  EXPECT_FALSE(alpha_.worker.submit({Request::kEnter, 3}));
}

// Its callers have been told that all went well.
TEST_F(WorkerTest, SlowPeerGetsTheLastMessages) {
  alpha_.connect(2, "beta");
  ASSERT_TRUE(alpha_.wait_for(Event::kConnect, 1));
  beta_.pause = 10ms;
  for (int i = 0; i < 150; ++i) alpha_.send(2, "x");
  alpha_.worker.stop(zelkretConnectionLost);
  EXPECT_TRUE(beta_.wait_for(Event::kDisconnect, 1));
  EXPECT_EQ(beta_.bytes(), 150u);
}

TEST_F(WorkerTest, ManyThreadsMayAsk) {
  std::vector<std::thread> threads;
  for (EndpointId first = 10; first < 50; first += 10) {
    threads.emplace_back([this, first] {
      for (EndpointId endpoint = first; endpoint < first + 10; ++endpoint) {
        (endpoint % 2 ? alpha_ : beta_).connect(endpoint, endpoint % 2 ? "beta" : "alpha");
        (endpoint % 2 ? alpha_ : beta_).worker.submit({Request::kClose, endpoint - endpoint % 3});
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_TRUE(alpha_.wait_for(Event::kConnect, 20));
  EXPECT_TRUE(beta_.wait_for(Event::kConnect, 20));
}

TEST(NetworkTest, MessagesGoOnWhenALinkIsCut) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour([](const std::function<void()>& ready) {
    Host beta("guid", "beta", {"10.1.0.9/24", "10.2.0.9/24"});
    ready();
    return ::pause();
  });
  for (const char* const link : {"eth0", "eth1"}) {
    Host alpha("guid", format("alpha-%s", link), {"10.1.0.1/24", "10.2.0.1/24"});
    alpha.connect(2, "beta");
    ASSERT_TRUE(alpha.wait_for(Event::kConnect, 1));
    auto longest = 0ms;
    for (unsigned i = 1; i <= 2000; ++i) {
      if (i == 500) ip(format("link set %s down", link));
      const auto begin = Clock::now();
      alpha.send(2, "ping");
      ASSERT_TRUE(alpha.wait_for(Event::kReceive, i));
      longest = std::max(longest, std::chrono::ceil<std::chrono::milliseconds>(Clock::now() - begin));
    }
    EXPECT_LT(longest, 1000ms);
    ip(format("link set %s up", link));
  }
}

}  // namespace
}  // namespace qvx::zelk::ha

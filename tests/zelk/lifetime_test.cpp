#include <unistd.h>

#include <array>
#include <barrier>
#include <future>
#include <random>
#include <thread>

#include "platform/peer_user.h"
#include "zelk/transport/peer.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

/// Handles that threads use while others end what they lead to.
class Places {
 public:
  uint64_t get(size_t place) const { return places_[place % places_.size()]; }
  void replace(size_t place, uint64_t handle) {
    if (const uint64_t old = places_[place % places_.size()].exchange(handle))
      zelkDestroyF(ZELK_HERE, old, 0);
  }

 private:
  std::array<std::atomic<uint64_t>, 6> places_{};
};

TEST(Lifetime, ObjectsEndWhileThreadsUseThem) {
  constexpr int kRounds = 1500;
  static constexpr uint32_t kLimit = 1;  // of a receive, in milliseconds
  const Started library;
  const Handle steady = make_context(), listener = make_listener(steady, "ipc://lifetime");
  Places contexts, containers, endpoints;
  std::vector<std::jthread> threads;

  for (unsigned seed = 0; seed < 2; ++seed) {  // make and end
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int i = 0; i < kRounds; ++i) {
        const size_t place = random();
        uint64_t made = 0;
        if (random() % 10 == 0) {
          zelkContextF(ZELK_HERE, &made, 0);
          contexts.replace(place, made);
        }
        const uint64_t context = random() % 2 ? uint64_t(steady) : contexts.get(place);
        if (zelkContainerF(ZELK_HERE, context, &made, ZELK_POSTABLE) == 0) containers.replace(place, made);
        if (zelkEndpointF(ZELK_HERE, context, &made, nullptr, ZELK_POSTABLE) == 0)
          endpoints.replace(place, made);
        uint64_t address = 0;
        if (zelkAddressF(ZELK_HERE, context, &address, "ipc://lifetime", 0)) continue;
        zelkConnectF(ZELK_HERE, endpoints.get(place), address, nullptr, 0);
        zelkDestroyF(ZELK_HERE, address, 0);
      }
    });
  }
  for (unsigned seed = 2; seed < 6; ++seed) {  // use
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int i = 0; i < kRounds * 2; ++i) {
        const uint64_t container = containers.get(random()), endpoint = endpoints.get(random());
        char text[300];
        void* place = text;
        zelkreqinfo record;
        uint32_t count = 0;
        switch (random() % 9) {
          case 0:
            zelkAssociateF(ZELK_HERE, container, endpoint, 0);
            break;
          case 1:
            zelkDissociateF(ZELK_HERE, endpoint, 0);
            break;
          case 2:
            zelkWaitF(ZELK_HERE, container, &record, 1, &count, 1, 0);
            break;
          case 3:
            zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 0, 0);
            break;
          case 4:
            zelkPostF(ZELK_HERE, container, 0);
            break;
          case 5:
            zelkDumpF(ZELK_HERE, random() % 2 ? contexts.get(random()) : endpoint, 0x2000000);
            break;
          case 6:
            zelkGetAttributeStringF(ZELK_HERE, endpoint, "peerName", text, sizeof text, nullptr, 0);
            break;
          case 7:
            zelkSendSyncF(ZELK_HERE, endpoint, 0, "some text", 9, nullptr, ZELK_WAIT_IGNORE_POSTS);
            break;
          case 8:
            zelkSetAttributeNativeF(ZELK_HERE, endpoint, "timeout.syncRecv", &kLimit, sizeof kLimit, 0);
            zelkRecvSyncF(ZELK_HERE, endpoint, &place, sizeof text, nullptr, nullptr, 0, 0);
            break;
        }
      }
    });
  }
  std::jthread server([&](const std::stop_token& stop) {  // answer, and end connections soon
    const uint32_t limit = 20;
    zelkSetAttributeNativeF(ZELK_HERE, listener, "timeout.syncAccept", &limit, sizeof limit, 0);
    while (!stop.stop_requested()) {
      Handle accepted;
      if (zelkAcceptSyncF(ZELK_HERE, listener, accepted.place(), 0) == 0) send(accepted, "hello");
    }
  });
  threads.clear();
}

TEST(Lifetime, NothingDyingIsPutIntoAContainer) {
  const Started library;
  const Handle context = make_context();
  Handle outer;
  ASSERT_EQ(zelkContainerF(ZELK_HERE, context, outer.place(), 0), 0u);
  const Use use = ObjectTable::find(outer);
  std::barrier both(2);
  std::atomic<uint64_t> next{0};
  std::jthread other([&] {
    for (both.arrive_and_wait(); next; both.arrive_and_wait()) {
      while (zelkAssociateF(ZELK_HERE, outer, next, 0) == 0) zelkDissociateF(ZELK_HERE, next, 0);
      both.arrive_and_wait();
    }
  });
  size_t members = 0;
  for (int i = 0; i < 2000 && members == 0; ++i) {
    Handle member = i % 2 ? make_endpoint(context) : Handle();
    if (!member) zelkContainerF(ZELK_HERE, context, member.place(), 0);
    next = member;
    both.arrive_and_wait();
    member.reset();
    both.arrive_and_wait();
    members = static_cast<const Container&>(*use.get()).count_members();
  }
  EXPECT_EQ(members, 0u);
  next = 0;
  both.arrive_and_wait();
}

TEST(Lifetime, AddressesGetTheirNamesWhileSomebodyConnects) {
  const Started library;
  const Handle context = make_context();
  std::barrier both(2);
  std::atomic<uint64_t> next{0};
  std::jthread other([&] {
    for (both.arrive_and_wait(); next; both.arrive_and_wait()) {
      zelkSetAttributeStringF(ZELK_HERE, next, "name", "ipc://nobody", 12, 0);
      both.arrive_and_wait();
    }
  });
  for (int i = 0; i < 500; ++i) {
    Handle address;
    ASSERT_EQ(zelkAddressF(ZELK_HERE, context, address.place(), nullptr, 0), 0u);
    const Handle endpoint = make_endpoint(context);
    next = address;
    both.arrive_and_wait();
    EXPECT_NE(zelkConnectSyncF(ZELK_HERE, endpoint, address, 0), 0u);
    both.arrive_and_wait();
  }
  next = 0;
  both.arrive_and_wait();
}

TEST(Lifetime, SocketsStayOpenWhileSomebodyLooks) {
  const Started library;
  const Handle context = make_context();
  Pair pair(context);
  const uint64_t client = pair.client;
  std::future<void> end;
  EXPECT_TRUE(look_at_socket(client, [&](int socket) {
    end = std::async(std::launch::async, [&] { pair.client.reset(); });
    EXPECT_EQ(end.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    EXPECT_EQ(qvx::peer_user(socket), ::geteuid());
  }));
  end.get();
  EXPECT_FALSE(look_at_socket(client, [](int) {}));
}

}  // namespace
}  // namespace qvx::zelk

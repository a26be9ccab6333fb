#include <poll.h>
#include <sys/resource.h>

#include <string>
#include <thread>
#include <vector>

#include "support/background.h"
#include "zelk/plain_peer.h"
#include "zelk/traced.h"

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace qvx::zelk {
namespace {

constexpr uint32_t kLarge = 12 << 20;  ///< more than the sockets take

void send_large(uint64_t endpoint) {
  static const std::string data(kLarge, 'x');
  EXPECT_EQ(zelkSendF(ZELK_HERE, endpoint, 0, data.data(), kLarge, nullptr, 0), 0u);
}

void read_large(Socket& peer) {
  std::vector<char> place(1 << 20);
  for (size_t left = kLarge; left > 0;) {
    const Socket::Moved moved = peer.receive(place.data(), std::min(left, place.size()));
    left -= moved.bytes;
    pollfd readable{peer.fd(), POLLIN, 0};
    const bool goes_on = moved.bytes > 0 || (moved.error == EAGAIN && ::poll(&readable, 1, 30'000) == 1);
    ASSERT_TRUE(goes_on) << left << " bytes are missing";
  }
}

/// Whose thread has sent for it already, or waits, when it goes into the background.
TEST(Fork, LetsADaemonSendAndEnd) {
  for (const bool has_waiter : {false, true}) {
    SCOPED_TRACE(has_waiter ? "a thread waited" : "the sender's thread rested");
    PlainListener listener;
    int has_all[2];
    ASSERT_EQ(::pipe(has_all), 0);
    Started* library = nullptr;
    Handle context, endpoint;
    std::optional<Socket> peer;
    std::jthread reader([&] {
      peer = listener.accept();
      read_large(*peer);
    });
    Background daemon(
        [&] {
          library = new Started;
          context = make_context();
          endpoint = make_endpoint(context);
          const Handle address = make_address(context, "tcp://127.0.0.1:" + listener.port());
          EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, endpoint, address, 0), 0u);
          send_large(endpoint);
          zelkreqinfo record;
          uint32_t count;
          EXPECT_EQ(zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 30'000, ZELK_WAIT_SENDS), 0u);
          if (has_waiter) new Bystander(context);
        },
        [&] {
          send_large(endpoint);
          char all;  // has arrived
          EXPECT_EQ(::read(has_all[0], &all, 1), 1);
          delete library;
        });
    reader.join();
    read_large(*peer);
    EXPECT_EQ(::write(has_all[1], "", 1), 1);
    EXPECT_TRUE(daemon.ends_well());
  }
}

/// What the sockets haven't taken yet lies in both processes.
TEST(Fork, SendsNothingOfTheParentWhenTheChildClosesCopies) {
  const Started library;
  const Handle context = make_context();
  PlainListener listener;
  const Handle address = make_address(context, "tcp://127.0.0.1:" + listener.port());
  std::vector<Handle> endpoints;
  std::vector<Socket> peers;
  for (int i = 0; i < 2; ++i) {
    endpoints.push_back(make_endpoint(context));
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, endpoints.back(), address, 0), 0u);
    peers.push_back(listener.accept());
    send_large(endpoints.back());
  }
  int has_closed[2];
  ASSERT_EQ(::pipe(has_closed), 0);
  Child child([&] {
    endpoints[0].reset();
    return ::write(has_closed[1], "", 1) == 1 ? ::pause() : 1;
  });
  char closed;
  ASSERT_EQ(::read(has_closed[0], &closed, 1), 1);
  read_large(peers[1]);
  EXPECT_EQ(send(endpoints[1], "end"), 0u);
  pollfd readable{peers[1].fd(), POLLIN, 0};
  EXPECT_EQ(::poll(&readable, 1, 30'000), 1);
  char last[4] = "";
  EXPECT_EQ(peers[1].receive(last, 3).bytes, 3u);
  EXPECT_STREQ(last, "end");
}

/// Its threads may be anywhere, with any object, when the process forks.
TEST(Fork, LetsTheChildEndWhatThreadsWorkOn) {
  const Started library;
  const Handle context = make_context();
  std::atomic<bool> is_over = false;
  std::vector<Pair> pairs;
  for (int i = 0; i < 4; ++i) pairs.emplace_back(context);
  std::vector<std::jthread> threads;
  for (const Pair& pair : pairs) {
    threads.emplace_back([&] {
      while (!is_over) {
        EXPECT_EQ(send(pair.client, "abc"), 0u);
        EXPECT_EQ(receive(pair.server, 3), "abc");
      }
    });
  }
  for (int i = 0; i < 100 && !testing::Test::HasFailure(); ++i) {
    Child child([&] {
      ::alarm(60);
      const Handle own_context = make_context();  // what comes in the other one is the parent's
      const Pair own(own_context);
      EXPECT_EQ(send(own.client, "abc"), 0u);
      EXPECT_EQ(receive(own.server, 3), "abc");
      EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);  // with all that the threads were using
      EXPECT_EQ(ObjectTable::size(), 0u);
      std::fflush(nullptr);
      ::_exit(testing::Test::HasFailure());
      return 0;
    });
    EXPECT_EQ(child.wait(), 0);
  }
  is_over = true;
}

/// A child has copies of its parent's connections.
TEST(Fork, LeavesTheParentItsConnections) {
  const Started library;
  const Handle context = make_context();
  struct Case {
    const char* name;
    uint32_t flags;
  };
  for (const auto& [name, flags] : {Case{"tcp://127.0.0.1", 0},
                                    {"ipc://copied", 0},
                                    {"tcp://127.0.0.1", ZELK_FRAMED},
                                    {"tcp://127.0.0.1", ZELK_SHARED},
                                    {"tcp://127.0.0.1", ZELK_FRAMED | ZELK_AUTHENTICATED},
                                    {"tcp://127.0.0.1", ZELK_SHARED | ZELK_AUTHENTICATED}}) {
    for (const bool closes_first : {false, true}) {
      SCOPED_TRACE(testing::Message() << name << ", flags " << flags << (closes_first ? ", closed" : ""));
      Pair pair(context, name, flags);
      Child child([&] {
        ::alarm(60);
        if (closes_first) pair.client.reset();
        return int(zelkShutdownF(ZELK_HERE, 0));
      });
      EXPECT_EQ(child.wait(), 0);
      EXPECT_EQ(send(pair.client, "abc"), 0u);
      EXPECT_EQ(receive(pair.server, 3), "abc");
    }
  }
}

/// Two logical endpoints on one connection.
struct TwoPairs {
  explicit TwoPairs(uint64_t context) : TwoPairs(context, Pair(context, "tcp://127.0.0.1", ZELK_SHARED)) {}
  TwoPairs(uint64_t context, Pair one)
      : first(std::move(one)), client(make_endpoint(context, nullptr, ZELK_SHARED)) {
    const Handle address = make_address(context, text_of(first.client, "shareName"));
    EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    EXPECT_EQ(send(client, "x"), 0u);
    EXPECT_EQ(zelkAcceptSyncF(ZELK_HERE, first.server, server.place(), 0), 0u);
    EXPECT_EQ(receive(server, 1), "x");
  }

  Pair first;
  Handle client, server;
};

TEST(Fork, LeavesTheParentAllThatShareAConnection) {
  const Started library;
  const Handle context = make_context();
  TwoPairs pairs(context);
  Child child([&] {
    pairs.client.reset();
    pairs.first.client.reset();
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(child.wait(), 0);
  EXPECT_EQ(send(pairs.client, "abc"), 0u);
  EXPECT_EQ(receive(pairs.server, 3), "abc");
  EXPECT_EQ(send(pairs.first.client, "def"), 0u);
  EXPECT_EQ(receive(pairs.first.server, 3), "def");
}

/// Nobody else goes on with the connection then.
TEST(Fork, LetsADaemonEndOneOfThoseThatShareAConnection) {
  int has_gone[2];
  ASSERT_EQ(::pipe(has_gone), 0);
  TwoPairs* pairs = nullptr;
  Background daemon(
      [&] {
        new Started;
        pairs = new TwoPairs(*new Handle(make_context()));
      },
      [&] {
        char parent;
        EXPECT_EQ(::read(has_gone[0], &parent, 1), 1);
        pairs->client.reset();
        EXPECT_EQ(receive(pairs->server, 1), "");
        EXPECT_EQ(send(pairs->first.client, "abc"), 0u);
        EXPECT_EQ(receive(pairs->first.server, 3), "abc");
      });
  EXPECT_EQ(::write(has_gone[1], "", 1), 1);
  EXPECT_TRUE(daemon.ends_well());
}

/// More messages than receives were started before the fork.
TEST(Fork, LetsADaemonShareItsConnectionAnew) {
  Handle context;
  Pair* first = nullptr;
  Background daemon(
      [&] {
        new Started;
        context = make_context();
        first = new Pair(context, "tcp://127.0.0.1", ZELK_SHARED);
      },
      [&] {
        const TwoPairs pairs(context, std::move(*first));
        set_number(pairs.client, "timeout.syncRecv", 20'000);
        for (int i = 0; i < 50; ++i) {
          ASSERT_EQ(send(pairs.server, "abc"), 0u);
          ASSERT_EQ(receive(pairs.client, 3), "abc");
        }
      });
  EXPECT_TRUE(daemon.ends_well());
}

/// A fork is no start or end of the library, for which the child would find it ended.
TEST(Fork, LeavesTheLibraryStartedWhenOthersForkToo) {
  const Started library;
  std::atomic<int> failures = 0;
  const auto fork_often = [&] {
    for (int i = 0; i < 50; ++i) {
      Child child([] {
        uint64_t context;
        return int(zelkContextF(ZELK_HERE, &context, 0));
      });
      failures += child.wait() != 0;
    }
  };
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(fork_often);
  }
  EXPECT_EQ(failures, 0);
}

/// Daemons with many connections start programs, and must not copy all of them for each.
TEST(Fork, WritesToNoObjectThatIsAtRest) {
  const Started library;
  const Handle context = make_context();
  constexpr long kEndpoints = 3000;
  std::vector<Handle> endpoints;
  for (long i = 0; i < kEndpoints; ++i) endpoints.push_back(make_endpoint(context));
  Child child([] {
    rusage used;
    ::getrusage(RUSAGE_SELF, &used);
    EXPECT_LT(used.ru_minflt, kEndpoints / 3) << "pages were copied";
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(child.wait(), 0);
}

std::atomic<bool> is_held_up, may_go_on;

/// Writes to a disk that hangs.
QVX_PRINTF(4, 5) void hold_up(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = vformat(format, arguments);
  va_end(arguments);
  if (line.find("listen mode") == line.npos) return;
  is_held_up = true;
  is_held_up.notify_all();
  may_go_on.wait(false);
}

/// With an object's lock, for longer than a fork waits.
TEST(Fork, LetsTheChildEndWhatAThreadIsHeldUpWith) {
  const TraceSettings settings("5");
  clscb callbacks{};
  callbacks.tracef = hold_up;
  ASSERT_EQ(zelkInitializeF(ZELK_HERE, &callbacks, ZELK_THREADED), 0u);
  {
    const Handle context = make_context();
    std::jthread thread([&] { make_listener(context, "tcp://127.0.0.1"); });
    is_held_up.wait(false);
    Child child([] {
      ::alarm(20);
      EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
      EXPECT_EQ(ObjectTable::size(), 0u);
      return int(testing::Test::HasFailure());
    });
    EXPECT_EQ(child.wait(), 0);
    may_go_on = true;
    may_go_on.notify_all();
  }
  EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
}

}  // namespace
}  // namespace qvx::zelk

#endif

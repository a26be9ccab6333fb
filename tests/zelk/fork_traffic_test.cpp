/*
 * Forks children while threads of the parent use their connections, and checks that neither
 * process disturbs the other. Five of the tests run on each road, the last three on a setup of
 * their own. After the fork both processes have the same connected ends, so the parent goes on
 * sending and receiving on them while the child uses or closes its copies. The child makes its own
 * checks and passes a failure on in its exit code, for which the parent waits.
 */
#include <sys/socket.h>

#include <algorithm>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "platform/random.h"
#include "platform/wire.h"
#include "support/background.h"
#include "support/closing_daemon.h"
#include "zelk/engine/endpoint.h"
#include "zelk/plain_peer.h"
#include "zelk/silent_name_server.h"

// What a fork does to connections that other threads work with.

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace qvx::zelk {
namespace {

// The parameter of the tests. The name becomes a part of the test's name, so it has to be unique
// and made of letters, digits and underscores. The flags also serve for the connections over tcp
// that a child makes for itself.
struct Road {
  const char* name;
  const char* address;
  uint32_t flags;
};

// GoogleTest finds this by its argument's namespace. Without it a failing test would print the
// bytes of the struct.
void PrintTo(const Road& road, std::ostream* out) { *out << road.name; }

// The library is declared before the context, so it starts first and ends last. Connections are
// locals of the tests and are gone before either of them.
class ForkOnRoad : public testing::TestWithParam<Road> {
 protected:
  Pair connect() { return Pair(context_, GetParam().address, GetParam().flags); }

  const Started library_;
  const Handle context_ = make_context();
};

INSTANTIATE_TEST_SUITE_P(Roads, ForkOnRoad,
                         testing::Values(Road{"tcp", "tcp://127.0.0.1", 0}, Road{"ipc", "ipc://road", 0},
                                         Road{"framed", "tcp://127.0.0.1", ZELK_FRAMED},
                                         Road{"framed_ipc", "ipc://road", ZELK_FRAMED},
                                         Road{"shared", "tcp://127.0.0.1", ZELK_SHARED}),
                         [](const auto& road) { return road.param.name; });

/// No two of the first thousand are alike, and each may be more than the sockets take.
std::string large_message(uint32_t number) {
  // Filled once, by whichever thread comes first, while the others wait for it. After that it is
  // only read, so both threads of a talk may cut their messages from it. The size is a multiple of
  // 8, so the last word ends exactly at the end.
  static const std::string bytes = [] {
    std::string random(4 << 20, 0);
    for (size_t i = 0; i < random.size(); i += 8) {
      const auto word = random_number<uint64_t>();
      std::memcpy(&random[i], &word, sizeof word);
    }
    return random;
  }();
  // The start is below 1,000,000 and the length at most 3,000,000, so the piece ends within the
  // 4,194,304 bytes and is never cut short. Number 1 starts at 1009 and has 7920 bytes, number
  // 1000 starts at 9000 and has 1,919,001. Sender and receiver work this out alone and need to
  // agree on nothing but the number.
  return bytes.substr(number * 1009 % 1'000'000, 1 + number * 7919 % 3'000'000);
}

/// Two threads: one sends messages until it is stopped, the other one knows each byte that has to come.
class Talk {
 public:
  // Both threads use this object, so the pair has to be in its place before they start, and the
  // object must not move afterwards.
  explicit Talk(Pair pair)
      : pair(std::move(pair)), receiver_([this] { listen(); }), sender_([this](const std::stop_token& stop) {
          // The stop is looked at between messages, so the last one goes out as a whole and the
          // receiver sees no torn end.
          for (uint32_t number = 0; !stop.stop_requested(); ++number) {
            if (send(this->pair.client, large_message(number)) != zelkretSuccess) {
              ADD_FAILURE() << "message " << number << " was refused";
              break;
            }
          }
          // Closes the client also after a refusal, because this is what ends the receiver's loop.
          this->pair.client.reset();
        }) {}

  Pair pair;

 private:
  // Asks for as many bytes as the next message must have. An empty result is the end of the talk,
  // anything else that differs is damage, and both end the loop.
  void listen() {
    for (uint32_t number = 0;; ++number) {
      const std::string expected = large_message(number), message = receive(pair.server, expected.size());
      if (message == expected) continue;
      EXPECT_EQ(message.size(), 0u) << "message " << number << " is damaged";
      return pair.server.reset();
    }
  }

  // The order matters: members are destroyed from the last to the first, so the sender is stopped
  // and joined before the receiver. The receiver looks at no stop token and ends when the client
  // is closed. If it were joined first, it would wait for messages that go on coming.
  std::jthread receiver_, sender_;
};

/// A daemon that starts programs, and one whose children work themselves before they do.
TEST_P(ForkOnRoad, DamagesNothingThatThreadsSend) {
  // Held by pointer, as the threads of a talk keep its address and the vector may move its
  // elements.
  std::vector<std::unique_ptr<Talk>> talks;
  for (int i = 0; i < 3; ++i) talks.push_back(std::make_unique<Talk>(connect()));
  // Fifty forks of each of the three kinds, while six threads send and receive. The first failure
  // ends the loop.
  for (int i = 0; i < 150 && !HasFailure(); ++i) {
    // A child that hangs, on a lock that some thread held at the fork for instance, is killed by
    // its alarm after 60 seconds. So the parent's wait ends and shows the failure.
    Child child([&] {
      ::alarm(60);
      // By the remainder of i, the child starts the program at once (0), works with a context of
      // its own first (1), or closes its copies of the connections (2).
      if (i % 3 == 1) {
        const Handle own_context = make_context();
        const Pair own(own_context, "tcp://127.0.0.1", GetParam().flags);
        EXPECT_EQ(send(own.client, "abc"), 0u);
        EXPECT_EQ(receive(own.server, 3), "abc");
      } else if (i % 3 == 2) {
        // The parent's threads go on using the same connections meanwhile. If this closing reached
        // the peer, their next message would be refused or damaged.
        for (const auto& talk : talks) talk->pair.client.reset(), talk->pair.server.reset();
      }
      // On success execl doesn't return, and the exit code is that of the program. The line below
      // is reached when a check or the start has failed.
      if (!HasFailure()) ::execl("/bin/true", "true", nullptr);
      return 1;
    });
    EXPECT_EQ(child.wait(), 0);
  }
}

/// Whatever the child does first with the connection.
TEST_P(ForkOnRoad, LeavesItToTheParentWhatIsUnsent) {
  // Nobody receives before the child has ended, so what the sockets don't take of these 12 MiB is
  // still with the parent at the fork.
  const std::string large(12 << 20, 'x');
  // Two ways to touch the connection first: sending on it, and waiting for what was requested on
  // it.
  const std::function<uint32_t(const Pair&)> uses[] = {
      [](const Pair& pair) { return send(pair.client, "child"); },
      [](const Pair& pair) {
        zelkreqinfo record;
        uint32_t count;
        const uint32_t code = zelkWaitF(ZELK_HERE, pair.client, &record, 1, &count, 20'000, 0);
        // A wait that fails itself gives its own code, otherwise the result of the request counts.
        return code ? code : record.ret;
      }};
  for (const auto& use : uses) {
    // A new pair for each use, since the child's first step is what matters.
    const Pair pair = connect();
    ASSERT_EQ(zelkSendF(ZELK_HERE, pair.client, 0, large.data(), uint32_t(large.size()), nullptr, 0), 0u);
    Child child([&] {
      ::alarm(60);
      // The child may not finish the message that the parent has begun, so its copy is lost to it.
      // The checks behind the child's end show that the parent's is not: the large message comes
      // whole, and another one can follow.
      EXPECT_EQ(use(pair), uint32_t(zelkretConnectionLost));
      return int(HasFailure());
    });
    EXPECT_EQ(child.wait(), 0);
    EXPECT_EQ(receive(pair.server, large.size()), large);
    EXPECT_EQ(send(pair.client, "end"), 0u);
    EXPECT_EQ(receive(pair.server, 3), "end");
  }
}

/// A child has copies of all connections, and its own ones beside them.
TEST_P(ForkOnRoad, LeavesItToTheParentWhatComesInTheSameContext) {
  // Filled before any thread starts, because the threads keep references to the elements, which a
  // growing vector would move.
  std::vector<Pair> pairs;
  for (int i = 0; i < 4; ++i) pairs.push_back(connect());
  // Declared before the threads, as are the pairs, so that the threads are joined before what they
  // use is destroyed.
  std::atomic<bool> is_over = false;
  std::vector<std::jthread> threads;
  for (const Pair& pair : pairs) {
    // With a limit on both ends, a message that the child has taken away shows as a failure and
    // not as a test that hangs.
    for (const uint64_t end : {uint64_t(pair.client), uint64_t(pair.server)})
      set_number(end, "timeout.syncRecv", 20'000);
    threads.emplace_back([&] {
      while (receive(pair.server, 3) == "abc") EXPECT_EQ(send(pair.server, "def"), 0u);
    });
    threads.emplace_back([&] {
      while (!is_over) {
        EXPECT_EQ(send(pair.client, "abc"), 0u);
        if (receive(pair.client, 3) == "def") continue;
        ADD_FAILURE() << "the parent doesn't hear its peer any more";
        break;
      }
      // Sent after a failure too. The server's thread ends with the first message that isn't
      // "abc".
      send(pair.client, "end");
    });
  }
  for (int i = 0; i < 20 && !HasFailure(); ++i) {
    Child child([&] {
      ::alarm(60);
      // Made in the context that came with the fork, so the child's own traffic runs beside the
      // copies of the parent's connections.
      const Pair own(context_, "tcp://127.0.0.1", GetParam().flags);
      for (Pair& pair : pairs) {
        // Fifty exchanges before each pair is closed, 200 in all: the first fifty beside four
        // inherited pairs, the last fifty beside one.
        for (int j = 0; j < 50; ++j) {
          EXPECT_EQ(send(own.client, "abc"), 0u);
          EXPECT_EQ(receive(own.server, 3), "abc");
        }
        pair.client.reset(), pair.server.reset();
      }
      return int(HasFailure());
    });
    EXPECT_EQ(child.wait(), 0);
  }
  // Has to be set before the threads are joined at the end of the test, or the clients would go on
  // for ever.
  is_over = true;
}

/// Also when another thread of the child waits in the same context.
TEST_P(ForkOnRoad, LeavesTheAnswersToTheParentWhenTheChildOnlySends) {
  const Pair pair = connect();
  set_number(pair.client, "timeout.syncRecv", 5000);
  // One pipe tells the parent that the child has sent, the other one tells the child that it may
  // end.
  int has_sent[2], is_over[2];
  ASSERT_EQ(::pipe(has_sent), 0);
  ASSERT_EQ(::pipe(is_over), 0);
  Child child([&] {
    ::alarm(60);
    // Another thread of the child that waits in the inherited context. It could take answers that
    // are meant for the parent.
    const Bystander bystander(context_);
    EXPECT_EQ(send(pair.client, "abc"), 0u);
    EXPECT_EQ(::write(has_sent[1], "", 1), 1);
    char over;
    EXPECT_EQ(::read(is_over[0], &over, 1), 1);
    return int(HasFailure());
  });
  char sent;
  // The parent reads nothing from the connection until the child's message is on its way.
  ASSERT_EQ(::read(has_sent[0], &sent, 1), 1);
  EXPECT_EQ(receive(pair.server, 3), "abc");
  for (int i = 0; i < 20 && !HasFailure(); ++i) {
    EXPECT_EQ(send(pair.server, "def"), 0u);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));  // for the bystander
    EXPECT_EQ(receive(pair.client, 3), "def");
  }
  // The child has lived until now, so it had its chance at each of the answers.
  EXPECT_EQ(::write(is_over[1], "", 1), 1);
  EXPECT_EQ(child.wait(), 0);
}

TEST_P(ForkOnRoad, LeavesADaemonItsOwnFiles) {
  Pair pair = connect();
  serve_with_own_files([&] {
    // The daemon's own connection is there before the inherited ends are used and closed. If one
    // of these steps touched the new connection's files, the exchange at the end would fail.
    const Pair own(context_, "tcp://127.0.0.1", GetParam().flags);
    EXPECT_EQ(send(pair.client, "abc"), uint32_t(zelkretConnectionLost));
    EXPECT_EQ(receive(pair.server, 3), "");
    pair.client.reset(), pair.server.reset();
    EXPECT_EQ(send(own.client, "abc"), 0u);
    EXPECT_EQ(receive(own.server, 3), "abc");
  });
  // What the daemon closed was its copy, and the parent's connection still works.
  EXPECT_EQ(send(pair.client, "abc"), 0u);
  EXPECT_EQ(receive(pair.server, 3), "abc");
}

/// The daemon's first process has read a part of the message into the buffer of a thread that the second one
/// hasn't got.
TEST(Fork, LetsADaemonReadOnInTheMiddleOfAMessage) {
  const std::string text(100'000, 'x');
  // The header has 8 + 4 + 12 = 24 bytes, and the length in it counts them too: 100,024 for the
  // whole message.
  const std::string message = WireWriter()
                                  .bytes("zelkPKHD")
                                  .number<uint32_t>(uint32_t(text.size() + 24))
                                  .zeros(12)
                                  .bytes(text)
                                  .take();
  PlainListener listener;
  int has_half[2];
  ASSERT_EQ(::pipe(has_half), 0);
  std::optional<Socket> peer;
  // Sends the header and the first 976 bytes of the text, then reports through the pipe. The main
  // thread uses the peer only after it has joined this one.
  std::jthread writer([&] {
    peer = listener.accept();
    EXPECT_EQ(peer->send(message.data(), 1000).bytes, 1000u);
    EXPECT_EQ(::write(has_half[1], "", 1), 1);
  });
  Handle endpoint;
  Background daemon(
      [&] {
        // Library, context and waiter are made with new and not deleted, because they have to
        // outlive this function: the second one goes on with the same endpoint.
        new Started;
        const auto context = new Handle(make_context());
        const Handle address = make_address(*context, "tcp://127.0.0.1:" + listener.port());
        endpoint = make_endpoint(*context, nullptr, ZELK_FRAMED);
        EXPECT_EQ(zelkConnectSyncF(ZELK_HERE, endpoint, address, 0), 0u);
        new Waiter([&] { receive(endpoint, text.size()); });
        char half;
        // Waits until the first part has been sent. Only then is there something to read before
        // the daemon goes on.
        EXPECT_EQ(::read(has_half[0], &half, 1), 1);
        Work work(LibraryContext::silent());
        const Use use = ObjectTable::find(endpoint);
        const Locked hold(work, *use.get());
        look(work, static_cast<Endpoint&>(*use.get()));
      },
      [&] { EXPECT_EQ(receive(endpoint, text.size()), text); });
  writer.join();
  // A socket that is full gives EAGAIN, and the loop then tries again until the rest has gone out.
  for (size_t sent = 1000; sent < message.size();) {
    const Socket::Moved moved = peer->send(message.data() + sent, message.size() - sent);
    ASSERT_TRUE(moved.error == 0 || moved.error == EAGAIN);
    sent += moved.bytes;
  }
  EXPECT_TRUE(daemon.ends_well());
}

/// Who waits for a name server has locks meanwhile.
TEST(Fork, WaitsForNobodyWhoWaitsForOthers) {
  const Started library;
  const Handle context = make_context();
  const Handle address = make_address(context, "tcp://silent:1");
  {
    std::optional<SilentNameServer> server(std::in_place);
    const Waiter waiter([&] { EXPECT_NE(zelkResolveF(ZELK_HERE, address, 0), 0u); });
    // The quickest of ten counts, so a busy machine that delays some of the forks doesn't fail the
    // test.
    auto quickest = Clock::duration::max();
    for (int i = 0; i < 10; ++i) {
      const auto start = Clock::now();
      Child child([] {
        ::alarm(20);
        const Handle own_context = make_context();
        const Pair own(own_context);
        // The child's own handles are still in scope here, so the shutdown has to remove these
        // objects as well as the inherited ones before the table is empty.
        EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
        EXPECT_EQ(ObjectTable::size(), 0u);
        return int(testing::Test::HasFailure());
      });
      // Taken before the wait, so it measures the fork and not the child's work.
      quickest = std::min(quickest, Clock::now() - start);
      EXPECT_EQ(child.wait(), 0);
    }
    EXPECT_LT(quickest, std::chrono::milliseconds(20));
    // The waiter is declared after the server and would be destroyed before it, with its lookup
    // still unanswered. So the server is ended by hand first.
    server.reset();
  }
}

/// Their waits may also end while the fork waits for somebody else.
TEST(Fork, WaitsForNobodyWhoseWaitEndsMeanwhile) {
  const Started library;
  const Handle context = make_context(), waits = make_endpoint(context), works = make_endpoint(context);
  auto quickest = Clock::duration::max();
  for (int i = 0; i < 10; ++i) {
    const ForkWatch fork;
    std::atomic<int> ready = 0;
    // Holds the endpoint's lock from before the fork until a little after it has begun. The
    // waiter's long wait ends after 1 ms, when the worker still holds its own lock for about 4 ms
    // more. The long wait is declared last and so ends first, while the waiter has its lock still.
    const auto hold_over_start_of_fork = [&](uint64_t endpoint, bool is_waiting) {
      Work work(LibraryContext::silent());
      const Use use = ObjectTable::find(endpoint);
      const Locked hold(work, *use.get());
      std::optional<LongWait> wait;
      if (is_waiting) wait.emplace();
      ++ready;
      while (!fork.saw_fork()) std::this_thread::yield();
      std::this_thread::sleep_for(std::chrono::milliseconds(is_waiting ? 1 : 5));
    };
    const std::jthread waiter([&] { hold_over_start_of_fork(waits, true); });
    const std::jthread worker([&] { hold_over_start_of_fork(works, false); });
    while (ready < 2) std::this_thread::yield();
    // Both threads have their locks by now, so the fork can't slip through before them.
    const auto start = Clock::now();
    Child child([] { return 0; });
    quickest = std::min(quickest, Clock::now() - start);
    EXPECT_EQ(child.wait(), 0);
  }
  EXPECT_LT(quickest, std::chrono::milliseconds(30));
}

}  // namespace
}  // namespace qvx::zelk

#endif

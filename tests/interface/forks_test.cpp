/*
 * Forks processes while the message layer and the message catalogue are in use, and checks that
 * the child neither hangs on a lock of a thread it doesn't have nor disturbs its parent's
 * connections. One group of tests repeats a small use in threads and in forked children at once.
 * The others pass servers and connections across a fork and go on with them on one side or on
 * both. A child reports by its exit code, because failures noted in its copy of the test framework
 * don't reach the parent.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "msg/message_layer.h"
#include "qvx/clsc.h"
#include "qvx/clsc_select.h"
#include "qvx/clsem.h"
#include "qvx/clsk.h"
#include "qvx/scls_attribute.h"
#include "support/background.h"

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace qvx {
namespace {

/// Something that a process may do while others of its threads do it, too.
struct Use {
  const char* name;
  void (*run)();
};
void PrintTo(const Use& value, std::ostream* out) { *out << value.name; }

// Goes once through the whole life of a context. Nobody listens under the key of 200 times "x", so
// connecting has to fail, and no server is needed however many threads and processes do this at
// once.
void connect_to_nobody() {
  clscctx* context = nullptr;
  clscugblm* block = nullptr;
  clsccon* connection = nullptr;
  EXPECT_EQ(clscinit(nullptr, nullptr, &context, 2), 0u);
  EXPECT_EQ(clscugblmini(context, &block, 0), 0u);
  const std::string address = "(ADDRESS=(PROTOCOL=IPC)(KEY=" + std::string(200, 'x') + "))";
  EXPECT_EQ(clscconnect(block, address.c_str(), nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, 0),
            CLSC_UNREACHABLE);
  EXPECT_EQ(clscugblmterm(block), 0u);
  clscterm(context);
}

void open_message_catalogue() {
  clskInit(1, nullptr, nullptr);
  clsemcx* catalogue = nullptr;
  clsem_init(&catalogue, nullptr, CLSEM_THREADED, 0, nullptr, nullptr);
  clsem_term(catalogue);
  clskTerm();
}

class Forks : public testing::TestWithParam<Use> {
 protected:
  // A child that waits for a lock nobody will release would wait forever; the alarm turns that
  // into a failure.
  int in_child() {
    return Child([] {
             constexpr unsigned kSeconds = 60;
             ::alarm(kSeconds);
             GetParam().run();
             return int(HasFailure());
           })
        .wait();
  }
};

TEST_P(Forks, LeaveTheChildNoLockOfThreadsThatWork) {
  std::atomic<bool> is_over = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      while (!is_over) GetParam().run();
    });
  }
  // Forks up to 100 times while the four threads are somewhere in their work, and stops at the
  // first failure.
  for (int i = 0; i < 100 && !HasFailure(); ++i) EXPECT_EQ(in_child(), 0);
  // Has to be set before the function ends: the destructor of the vector joins the threads, and
  // they run until they see it.
  is_over = true;
}

TEST_P(Forks, LeaveTheChildNoLockOfThreadsThatBegin) {
  for (unsigned round = 0; round < 100 && !HasFailure(); ++round) {
    // Each round has a process of its own, so that the threads begin in one where the round before
    // has left nothing behind.
    Child parent([&] {
      std::vector<std::jthread> threads;
      // The threads run once and the fork comes 0, 30, 60 and at last 2970 microseconds after they
      // were started, which spreads it over their beginning.
      for (int i = 0; i < 3; ++i) threads.emplace_back(GetParam().run);
      ::usleep(round * 30);  // each time they have come a little further
      return in_child();
    });
    EXPECT_EQ(parent.wait(), 0);
  }
}

INSTANTIATE_TEST_SUITE_P(Uses, Forks,
                         testing::Values(Use{"MessageLayer", connect_to_nobody},
                                         Use{"MessageCatalogue", open_message_catalogue}),
                         [](const auto& use) { return use.param.name; });

/// Its threads are gone then, also those that authenticate.
TEST(Background, LetsAServerServe) {
  for (const uint32_t authentication : {0u, CLSC_CON_AUTHENTICATE}) {
    const uint32_t in_background = authentication ? CLSC_CON_AUTH_BACKGROUND : 0;
    LayerUser* server = nullptr;
    clsccon* listener = nullptr;
    // Shared memory, since the server learns its address in another process than the one that
    // connects to it.
    char* const address =
        static_cast<char*>(::mmap(nullptr, 512, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    Background daemon(
        [&] {
          // Lives on the heap because the second function goes on with it after the first has
          // returned, and deletes it.
          server = new LayerUser(2);
          std::string place;
          listener = server->listen("tcp", place, in_background);
          std::strcpy(address, place.c_str());
          // Waits for a connection when the process goes into the background. The client that
          // comes later has to be answered by clscanswer below.
          std::thread([&] { LayerUser::answer(listener); }).detach();
        },
        [&] {
          clsccon* client = nullptr;
          EXPECT_EQ(clscanswer(listener, nullptr, &client, authentication ? "/auth" : nullptr, nullptr,
                               nullptr, 0, 0, CLSC_ANSWER_BLOCK | authentication),
                    0u);
          if (authentication) {
            while (clscauthcheck(client, nullptr, 0) == CLSC_NOT_READY) std::this_thread::yield();
          }
          std::string bytes(100, 0);
          uint32_t status;  // who only looks relies on the threads
          while ((status = clscreceive(client, bytes.data(), 100, 0, 0, 0)) == CLSC_NO_MESSAGE)
            std::this_thread::yield();
          EXPECT_EQ(status, 0u);
          EXPECT_EQ(send(client, bytes), 0u);
          EXPECT_EQ(receive(client, bytes), CLSC_DISCONNECTED);
          delete server;
        });
    {
      // The user ends with this block and its connection with it. The daemon's last receive waits
      // for just that, so ends_well() may only be asked afterwards.
      const LayerUser user(1);
      clsccon* const connection = user.connect(address, authentication);
      std::string bytes;
      EXPECT_EQ(send(connection, message(100)), 0u);
      EXPECT_EQ(receive(connection, bytes), 0u);
    }
    EXPECT_TRUE(daemon.ends_well());
  }
}

TEST(ForkedProcess, LeavesItsParentsConnectionsAlone) {
  LayerUser server(2), user(2);
  std::string address, bytes;
  clsccon* const listener = server.listen("IPC", address);
  clsccon* const connection = user.connect(address);
  clsccon* const answered = LayerUser::answer(listener);
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(send(connection, message(100)), 0u);
    Child child([&] {
      ::alarm(60);
      // The child ends its copies of both sides. The message sent before the fork must still reach
      // the parent, in each of the 20 rounds over the same connection.
      server.end_block();
      user.end_block();
      return int(testing::Test::HasFailure());
    });
    EXPECT_EQ(child.wait(), 0);
    ASSERT_EQ(receive(answered, bytes), 0u);
  }
  // New connections have to work after all those children, too.
  user.connect(address);
}

TEST(ForkedProcess, ReadsOnWhereItsParentStops) {
  int has_stopped[2];
  ASSERT_EQ(::pipe(has_stopped), 0);
  const LayerUser server(2), user(2);
  std::string address;
  clsccon* const listener = server.listen("IPC", address);
  clsccon* const connection = user.connect(address);
  clsccon* const answered = LayerUser::answer(listener);
  Child child([&] {
    char word;
    std::string bytes;
    // Waits until the parent has stopped reading and has sent its message. As that happens after
    // the fork, the child can't have the message in its copied memory but has to read it from the
    // connection.
    EXPECT_EQ(::read(has_stopped[0], &word, 1), 1);
    EXPECT_EQ(receive(answered, bytes), 0u);
    return int(testing::Test::HasFailure());
  });
  // Stops the parent's reading before anything is sent, or its own threads could take the message
  // away from the child.
  EXPECT_EQ(clscmute(answered, 1), 0u);
  EXPECT_EQ(send(connection, message(100)), 0u);
  // Sends the terminating zero of the empty string; one byte of any value will do.
  EXPECT_EQ(::write(has_stopped[1], "", 1), 1);
  EXPECT_EQ(child.wait(), 0);
}

/// Daemons may close all descriptors on their way into the background.
TEST(ForkedProcess, GoesOnWithFilesOfItsOwnInPlaceOfConnections) {
  const LayerUser server(2), user(2);
  std::string address;
  clsccon* const listener = server.listen("IPC", address);
  user.connect(address);
  LayerUser::answer(listener);
  // The child closes all from descriptor 3 on and opens /dev/null until number 100 is reached, so
  // the numbers of the old connections now mean other files. The layer must not take them for its
  // own when the same server object listens and connects anew.
  Child child([&] {
    ::alarm(60);
    ::close_range(3, UINT_MAX, 0);
    while (::open("/dev/null", O_RDONLY) < 100) continue;
    std::string own_address, bytes(100, 0);
    clsccon* const own_listener = server.listen("tcp", own_address);
    clsccon* const connection = server.connect(own_address);
    clsccon* const answered = LayerUser::answer(own_listener);
    EXPECT_EQ(send(connection, message(100)), 0u);
    uint32_t status;  // who only looks relies on the threads
    while ((status = clscreceive(answered, bytes.data(), 100, 0, 0, 0)) == CLSC_NO_MESSAGE)
      std::this_thread::yield();
    EXPECT_EQ(status, 0u);
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(child.wait(), 0);
}

TEST(ForkedProcess, LeaveItToTheChildWhetherThreadsHaveStateOfTheirOwn) {
  // A child calls it, so that the setting doesn't stay with the tests that follow.
  EXPECT_EQ(Child([] {
              sclsProcessSetAttr(1, 1);
              return 0;
            }).wait(),
            0);
}

}  // namespace
}  // namespace qvx

#endif

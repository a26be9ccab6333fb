/*
 * Forks while threads of the parent are inside calls of the message layer, and checks what parent,
 * child and peers can still do afterwards. A fork copies the layer's memory but shares its
 * sockets, and of the threads only the calling one lives on in the child, so each side must leave
 * alone what the other still uses. Children report by their exit code, where 0 means that all went
 * well. The last tests run daemons whose descriptors were replaced or can't be opened, and look at
 * whether the layer keeps its hands off foreign files and recovers.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "msg/connection.h"
#include "msg/handwriting_peer.h"
#include "msg/message_layer.h"
#include "platform/folder.h"
#include "qvx/clsc_select.h"
#include "support/background.h"
#include "support/child.h"
#include "support/fork_at_work.h"
#include "support/refuse_call.h"
#include "support/waiter.h"

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace qvx {
namespace {

constexpr int kConnections = 6;

// Sizes run from 48 to 30,047 bytes, below the 40,000 that the readers allow: number 1 gives 7,967
// and number 4 gives 1,724. Comparisons skip the first 48 bytes, so of number 0 an empty string is
// left to compare.
std::string numbered(uint32_t number) { return message(48 + number * 7919 % 30'000, 100, char(number)); }

/// Workers that fork from a busy server give up their copies one by one.
TEST(Fork, TakesNothingFromTheParentsConnections) {
  constexpr uint32_t kMessages = 1000;
  const LayerUser server(2);
  std::string address;
  clsccon* const listener = server.listen("tcp", address);
  Child client([&] {
    const LayerUser user(1);
    std::vector<clsccon*> connections;
    for (int i = 0; i < kConnections; ++i) connections.push_back(user.connect(address));
    for (uint32_t i = 0; i < kMessages; ++i) {
      for (clsccon* const connection : connections) {
        if (send(connection, numbered(i)) != 0) return 1;
      }
    }
    std::string end;
    // Waits for the parent's last message, so that the client's end of the connections stays open
    // until all workers are done.
    return receive(connections[0], end) == 0 ? 0 : 2;
  });
  std::vector<clsccon*> connections;
  for (int i = 0; i < kConnections; ++i) connections.push_back(LayerUser::answer(listener));

  std::atomic<int> busy = kConnections;
  std::vector<std::jthread> readers;
  for (clsccon* const connection : connections) {
    readers.emplace_back([&busy, connection] {
      std::string bytes;
      for (uint32_t i = 0; i < kMessages; ++i) {
        const uint32_t status = receive(connection, bytes, 40'000);
        if (status == 0 && bytes.substr(48) == numbered(i).substr(48)) continue;
        ADD_FAILURE() << "message " << i << ", status " << status;
        // Leaving the loop still counts this reader as done, so a failure doesn't keep the parent
        // forking forever.
        break;
      }
      --busy;
    });
  }
  // Worker follows worker for as long as a reader is at work, so that the forks fall into many
  // different moments of a receive.
  while (busy > 0) {
    Child worker([&] {
      for (clsccon* const connection : connections) {
        if (clscdisc(connection) != 0) return 1;
        // The pauses spread the six disconnects over some 12 milliseconds, during which the parent
        // goes on reading the same sockets.
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
      }
      return 0;
    });
    EXPECT_EQ(worker.wait(), 0);
  }
  // The connection must still carry data after each worker has given up a copy of it. This message
  // also lets the client end.
  EXPECT_EQ(send(connections[0], message(48)), 0u);
  EXPECT_EQ(client.wait(), 0);
}

/// As qvx/clsc.h advises.
TEST(Fork, LetsAServerHaveAProcessForEachClient) {
  constexpr uint32_t kMessages = 200, kClients = 8;
  for (const uint32_t mode : {1, 2}) {
    const LayerUser server(mode);
    std::string address;
    clsccon* const listener = server.listen("tcp", address);
    Child clients([&] {
      std::atomic<int> served = 0;
      std::vector<std::jthread> threads;
      for (uint32_t i = 0; i < kClients; ++i) {
        threads.emplace_back([&] {
          const LayerUser user(1);
          clsccon* const connection = user.connect(address);
          std::string answer;
          uint32_t number = 0;
          while (number < kMessages && send(connection, numbered(number)) == 0) ++number;
          while (number > 0 && receive(connection, answer, 40'000) == 0) --number;
          // The number goes up with each message sent and down with each answer, so a client that
          // has sent all 200 is back at 0 only after 200 answers.
          served += number == 0;
        });
      }
      // Joins the threads, so the count is complete when it is read.
      threads.clear();
      return served == kClients ? 0 : 1;
    });
    std::vector<std::pair<clsccon*, std::unique_ptr<Child>>> processes;
    for (uint32_t i = 0; i < kClients; ++i) {
      clsccon* const connection = LayerUser::answer(listener);
      // Muted before the fork, so that the parent doesn't read bytes which the child is to serve.
      // The child lifts this in its own copy only.
      EXPECT_EQ(clscmute(connection, 1), 0u);
      processes.emplace_back(connection, std::make_unique<Child>([connection] {
                               std::string bytes;
                               clscmute(connection, 0);
                               for (uint32_t number = 0; number < kMessages; ++number) {
                                 if (receive(connection, bytes, 40'000) != 0) return 1;
                                 if (bytes.substr(48) != numbered(number).substr(48)) return 2;
                                 if (send(connection, message(48)) != 0) return 3;
                               }
                               return 0;
                             }));
      // The parent stops using the connection but keeps the handle until the child has ended.
      EXPECT_EQ(clscconquiesce(connection, 0), 0u);
    }
    const auto tell = [](clsccon*, uint32_t event, clscugblm*, void*) {
      ADD_FAILURE() << "event " << event << " of a connection that another process serves";
    };
    // Gives the parent 50 milliseconds to tell an event by mistake while the children are at work.
    clscselect(server.block(), tell, 50, 0, 0);
    for (const auto& [connection, process] : processes) {
      EXPECT_EQ(process->wait(), 0) << mode;
      clscdisc(connection);
    }
    EXPECT_EQ(clients.wait(), 0) << mode;
  }
}

/// Else it would be lost for a process that is forked then.
TEST(Fork, FindsAllThatComesToAMutedConnectionInTheSocket) {
  const LayerUser server(2), client(1);
  std::string address;
  clsccon* const listener = server.listen("tcp", address);
  clsccon* const sender = client.connect(address);
  clsccon* const receiver = LayerUser::answer(listener);
  std::jthread sends([&](const std::stop_token& stop) {
    while (!stop.stop_requested() && send(sender, message(100'000)) == 0) {
    }
  });
  // The test asks the kernel directly, since the layer's own view wouldn't show whether it had
  // taken something out of the socket.
  const int socket = handles().find(receiver)->connection->stream.fd();
  const auto unread = [&] {
    int bytes = 0;
    EXPECT_EQ(::ioctl(socket, FIONREAD, &bytes), 0);
    return bytes;
  };
  for (int round = 0; round < 300; ++round) {
    std::string bytes;
    EXPECT_EQ(receive(receiver, bytes), 0u);
    EXPECT_EQ(clscmute(receiver, 1), 0u);
    const int before = unread();
    std::this_thread::sleep_for(std::chrono::microseconds(200));
    // While the connection is muted, the unread bytes may only grow. Fewer than before would mean
    // that a thread of the layer has read on. That is a race, hence the many rounds.
    EXPECT_GE(unread(), before) << round;
    EXPECT_EQ(clscmute(receiver, 0), 0u);
  }
  sends.request_stop();
  // The sender may be waiting for room, where it doesn't see the stop request. The disconnect ends
  // its send, so that the thread can be joined.
  EXPECT_EQ(clscdisc(receiver), 0u);
}

TEST(Fork, LeavesTheChildContextsWhoseBlocksOthersMake) {
  clscctx* context = nullptr;
  // The context is made before the fork and has no block of its own here; each child makes one in
  // its copy and ends it.
  ASSERT_EQ(clscinit(nullptr, nullptr, &context, 1), 0u);
  expect_children_can([&] {
    clscugblm* block = nullptr;
    EXPECT_EQ(clscugblmini(context, &block, 0), 0u);
    EXPECT_EQ(clscugblmterm(block), 0u);
  });
  clscterm(context);
}

/// Who sends asynchronously waits for the end of each request.
TEST(Fork, EndsWhatAThreadWasSending) {
  const LayerUser server(2), client(2);
  std::string address;
  clsccon* const listener = server.listen("tcp", address);
  clsccon* sending = nullptr;
  std::jthread connects([&] { sending = client.connect(address, CLSC_CON_ASYNC_SEND); });
  clsccon* const reading = LayerUser::answer(listener);
  connects.join();

  std::jthread reader([&] {
    // Reads until the connection ends, so that the requests of the sender keep completing.
    for (std::string bytes; receive(reading, bytes, 1'000'000) == 0;) continue;
  });
  clscsendrqh* request = nullptr;
  const auto is_complete = [&request] {
    uint32_t state;
    void* sent;
    clscsendstatus(request, &state, &sent, nullptr);
    return state == SendRequest::complete;
  };
  std::jthread sender([&](const std::stop_token& end) {
    std::string bytes = message(1'000'000);
    while (!end.stop_requested()) {
      EXPECT_EQ(clscsendx(sending, bytes.data(), uint32_t(bytes.size()), &request, 0, 0), 0u);
      while (!is_complete()) std::this_thread::yield();
      // The pointer is null before the request is destroyed, so a child that is forked in between
      // sees no request and not a dead one.
      EXPECT_EQ(clscsendrqhdest(std::exchange(request, nullptr), 0), 0u);
    }
    // The sender is joined before the reader, as it was declared later. Its disconnect makes the
    // reader's receive fail, and so ends that thread too.
    clscdisc(sending);
  });
  for (int i = 0; i < 100; ++i) {
    // The sending thread doesn't exist in the child, so nobody there could finish the request. If
    // there is one, it must count as complete right after the fork.
    Child child([&] { return int(request && !is_complete()); });
    EXPECT_EQ(child.wait(), 0);
  }
}

/// How many sockets the process has at a port of its own.
int sockets_at(uint16_t port) {
  int count = 0;
  // The list can name a descriptor that is closed by now, such as that of the folder itself.
  // getsockname fails for it, and it isn't counted.
  for (const std::string& name : names_in("/proc/self/fd")) {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    const bool is_socket = ::getsockname(std::stoi(name), reinterpret_cast<sockaddr*>(&own), &size) == 0;
    // An accepted connection has the same port at this end as its listener, so this counts both.
    count += is_socket && own.sin_family == AF_INET && own.sin_port == htons(port);
  }
  return count;
}

/// A thread of the parent may have been taking a client when the child was forked. With a copy of that
/// connection the client wouldn't hear of the server's death.
TEST(Fork, LeavesAListenerThatTakesClients) {
  // Optional, so that the child can destroy its copy in the middle of the test and count the
  // sockets afterwards.
  auto server = std::make_optional<LayerUser>(2);
  std::string address;
  clsccon* const listener = server->listen("tcp", address);
  const std::jthread client([&](const std::stop_token& end) {
    while (!end.stop_requested()) connect_to(address);
  });
  for (int i = 0; i < 100 && !testing::Test::HasFailure(); ++i) {
    Child child([&] {
      clsccon* connection;
      // Without the blocking flag, as there may be no client at this moment. Its status doesn't
      // matter, only that it returns and leaves the listener usable.
      clscanswer(listener, nullptr, &connection, nullptr, nullptr, nullptr, 0, 0, 0);
      EXPECT_TRUE(handles().find(listener)->connection->is_usable());
      server.reset();
      // Neither the listener nor a client that a thread of the parent was just taking may be left
      // open here.
      EXPECT_EQ(sockets_at(Endpoint::parse(address)->port), 0);
      return int(testing::Test::HasFailure());
    });
    EXPECT_EQ(child.wait(), 0);
  }
}

/// A helper that was forked from a server gives up all that it has inherited, and lives on when that has
/// died. Threads of the server were in calls on both.
class Helper : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Transports, Helper, testing::Values("tcp", "IPC"));

TEST_P(Helper, KeepsNothingThatItGaveUp) {
  // The first pipe brings the address and then the helper's verdict. Nothing is written to the
  // second: the helper lives until its read finds the end of that pipe.
  int report[2], over[2];
  ASSERT_TRUE(::pipe(report) == 0 && ::pipe(over) == 0);
  Child server([&] {
    const LayerUser user(2);
    std::string address;
    clsccon* const listener = user.listen(GetParam(), address);
    if (::write(report[1], address.c_str(), address.size()) < 0) return 1;
    clsccon* const connection = LayerUser::answer(listener);
    std::string bytes;
    const Waiter receiving([&] { receive(connection, bytes); });
    const Waiter answering([&] { LayerUser::answer(listener); });
    if (::fork() == 0) {
      ::alarm(60);
      ::close(over[1]);
      const bool is_well = clscdisc(connection) == 0 && clscdisc(listener) == 0;
      // The read returns 0 once the last writing end is closed. The helper has closed its own
      // copy, the server's goes when it is killed, and the test closes the last one at its end.
      char end;
      ::_exit(::write(report[1], &is_well, 1) != 1 || ::read(over[0], &end, 1) != 0);
    }
    // The server does nothing more and stays until it is killed, with two threads still in their
    // calls.
    return ::pause();
  });
  char address[256] = "";
  // One byte less than the array is read, so the zero at the end of the address stays.
  ASSERT_GT(::read(report[0], address, sizeof address - 1), 0);
  const LayerUser user(1);
  clsccon* const connection = user.connect(address);
  bool is_well = false;
  // Waits until the helper has given up both handles; only then does the server's death prove
  // anything.
  EXPECT_TRUE(::read(report[0], &is_well, 1) == 1 && is_well);
  server.kill(SIGKILL);
  server.wait();
  std::string bytes;
  // The helper is still alive. If it held a copy of the socket, the client wouldn't see the
  // connection end.
  EXPECT_EQ(receive(connection, bytes), CLSC_DISCONNECTED);
  clsccon* listener;
  // The same address can be used again, so the helper doesn't hold the listener either.
  EXPECT_EQ(clsclisten(user.block(), address, nullptr, &listener, 0), 0u);
  ::close(over[1]);
}

/// A socket of the daemon's own under a number that was the library's. What its peer has sent is the
/// daemon's.
class OwnSocket {
 public:
  explicit OwnSocket(int number) : number_(number) {
    int ends[2];
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    // dup2 closes whatever was under the number and puts this socket there.
    EXPECT_EQ(::dup2(ends[0], number), number);
    ::close(ends[0]);
    peer_ = ends[1];
    EXPECT_EQ(::send(peer_, "mine", 4, 0), 4);
  }

  void expect_whole() const {
    char bytes[8];
    // Exactly the 4 bytes from the constructor must still be waiting. Fewer would mean that the
    // library has read from the socket.
    EXPECT_EQ(::recv(number_, bytes, sizeof bytes, MSG_DONTWAIT), 4) << number_;
    EXPECT_EQ(::send(number_, "mine", 4, MSG_NOSIGNAL), 4) << number_;
    // The array has room for 8 bytes, so anything the library had written to the socket would show
    // here as a larger count.
    EXPECT_EQ(::recv(peer_, bytes, sizeof bytes, MSG_DONTWAIT), 4) << number_;
  }

 private:
  int number_, peer_;
};

/// The same with a listener and a client that waits there.
class OwnListener {
 public:
  explicit OwnListener(int number) : number_(number) {
    // Non-blocking, so that the accept in expect_client fails at once if somebody else has taken
    // the client, and doesn't wait.
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    const int client = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    EXPECT_EQ(::bind(listener, any, size) | ::listen(listener, 1) | ::getsockname(listener, any, &size), 0);
    // The kernel completes this from the listener's backlog, without an accept, so the client is
    // left waiting there.
    EXPECT_EQ(::connect(client, any, size), 0);
    EXPECT_EQ(::dup2(listener, number), number);
    ::close(listener);
  }

  void expect_client() const { EXPECT_GE(::accept(number_, nullptr, nullptr), 0); }

 private:
  int number_;
};

class BackgroundDaemon : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Modes, BackgroundDaemon, testing::Values(1u, 2u));

/// Daemons close all that they have inherited, and open what they need.
TEST_P(BackgroundDaemon, HasItsOwnFilesUnderOldNumbers) {
  struct Layer {
    LayerUser server{GetParam()}, client{GetParam()};
    clsccon *listener, *read, *selected, *ended;
  };
  // Made in the first function and used and deleted in the second, so it can't be a local of
  // either.
  Layer* layer = nullptr;
  Background daemon(
      [&] {
        layer = new Layer;
        std::string address;
        layer->listener = layer->server.listen("tcp", address);
        for (clsccon** place : {&layer->read, &layer->selected, &layer->ended}) {
          std::jthread client([&] { layer->client.connect(address); });
          *place = LayerUser::answer(layer->listener);
        }
      },
      [&] {
        // Asked for before the numbers are given new files, because the listener's one gets an
        // OwnListener and not an OwnSocket.
        const int place_of_listener = handles().find(layer->listener)->connection->stream.fd();
        std::vector<int> sockets;
        for (const std::string& name : names_in("/proc/self/fd")) {
          const int number = std::stoi(name);
          struct stat file;
          // Leaves out the standard streams, pipes, and numbers that are no longer open, like the
          // one used to list the folder.
          if (number <= STDERR_FILENO || ::fstat(number, &file) != 0 || S_ISFIFO(file.st_mode)) continue;
          if (S_ISSOCK(file.st_mode) && number != place_of_listener) sockets.push_back(number);
          const int other = ::open("/dev/null", O_RDWR);
          ::dup2(other, number);
          ::close(other);
        }
        // Both ends of the three connections are in this process, which makes six; the listener's
        // socket was left out above.
        ASSERT_EQ(sockets.size(), 6u);
        std::vector<OwnSocket> own(sockets.begin(), sockets.end());
        const OwnListener listener(place_of_listener);

        std::string bytes;
        EXPECT_EQ(clscdisc(layer->ended), 0u);
        // The number now leads to a socket with 4 foreign bytes in it. The receive must fail and
        // not take them for a message.
        EXPECT_EQ(receive(layer->read, bytes), CLSC_NETWORK);
        clscselect(
            layer->server.block(), [](clsccon*, uint32_t, clscugblm*, void*) {}, 100, 0, 0);
        // The destructors must not close the numbers either. The final checks below would find
        // them shut.
        delete layer;
        {
          // The layer must be able to start again in the same process once the inherited one is
          // gone.
          const LayerUser anew(GetParam());
          std::string address;
          clsccon* const answering = anew.listen("tcp", address);
          std::jthread client([&] { LayerUser(1).connect(address); });
          LayerUser::answer(answering);
        }
        for (const OwnSocket& socket : own) socket.expect_whole();
        listener.expect_client();
      });
  EXPECT_TRUE(daemon.ends_well());
}

/// The machine has no descriptor for the daemon at first, and then no thread.
TEST_P(BackgroundDaemon, ServesAsSoonAsItCan) {
  struct Layer {
    LayerUser server{GetParam()}, client{GetParam()};
    std::string address;
    clsccon *listener, *used, *ended;
  };
  Layer* layer = nullptr;
  Background daemon(
      [&] {
        layer = new Layer;
        std::string address;
        clsccon* const listener = layer->server.listen("tcp", address);
        for (clsccon** place : {&layer->used, &layer->ended}) {
          std::jthread client([&] { layer->client.connect(address); });
          *place = LayerUser::answer(listener);
        }
        layer->listener = layer->server.listen("IPC", layer->address, CLSC_CON_AUTH_BACKGROUND);
      },
      [&] {
        // Static because the callback can't capture. The loop at the end waits for it to be set.
        static clsccon* authenticated = nullptr;
        const auto select = [&](uint32_t limit) {
          const auto note = [](clsccon* connection, uint32_t event, clscugblm*, void*) {
            if (event == CLSC_EVENT_AUTHENTICATED) authenticated = connection;
          };
          return clscselect(layer->server.block(), note, limit, 0, 0);
        };
        const OwnSocket own(handles().find(layer->used)->connection->stream.fd());
        rlimit usual;
        ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
        // A soft limit of 0 forbids new descriptors but leaves open ones alone. The hard limit is
        // kept, so that the usual soft limit can be set again.
        const rlimit none{0, usual.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &none);
        // This status tells of a shortage. Once descriptors can be had again, the same send ends
        // with CLSC_NETWORK, since the connection didn't outlive the change of process.
        EXPECT_EQ(send(layer->used, message(60)), CLSC_MEMORY);
        EXPECT_EQ(select(10), CLSC_MEMORY);
        // Giving up a handle must work even while no descriptor can be opened.
        EXPECT_EQ(clscdisc(layer->ended), 0u);
        ::setrlimit(RLIMIT_NOFILE, &usual);
        // The refusals are made on a thread that ends after its one select. The rest of the test
        // has to start threads again.
        std::thread([&] {
          refuse_call(SYS_clone, EAGAIN);
          refuse_call(SYS_clone3, EAGAIN);
          select(10);
        }).join();
        EXPECT_EQ(send(layer->used, message(60)), CLSC_NETWORK);
        own.expect_whole();

        std::jthread client([&] { LayerUser(1).connect(layer->address, CLSC_CON_AUTHENTICATE); });
        // Null at first, so that a failed answer skips the loop below, which would otherwise wait
        // for an event that never comes.
        clsccon* connection = nullptr;
        EXPECT_EQ(clscanswer(layer->listener, nullptr, &connection, "/auth", nullptr, nullptr, 0, 20,
                             CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
                  0u);
        while (connection && !authenticated) select(1000);
        // The check counts only after the event, which the selects in the loop above have waited
        // for.
        EXPECT_EQ(clscauthcheck(connection, nullptr, 0), 0u);
      });
  EXPECT_TRUE(daemon.ends_well());
}

}  // namespace
}  // namespace qvx

#endif

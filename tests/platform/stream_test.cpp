/*
 * Exercises endpoints, streams and the poller on real sockets of the kernel. The parametrised
 * cases run once over TCP and once over a local socket: connect() fills the shared listener,
 * client, poller and event array, then each case accepts the server's end and points the poller at
 * the descriptor it wants to hear of next. The LocalStream cases are about who holds the name of a
 * local socket, often with child processes as the other party. Their order of steps matters, since
 * the file, lock or mount that one step leaves is what the next has to cope with.
 */
#include "platform/stream.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <thread>

#include "platform/local_socket.h"
#include "platform/poller.h"
#include "support/child.h"
#include "support/network_namespace.h"
#include "support/strangers_mount.h"
#include "support/waiter.h"

namespace qvx {
namespace {

TEST(Endpoint, ReadsNestedPairsInAnyCase) {
  struct {
    const char* text;
    const char* written;  // null: no address
  } const cases[] = {
      {"(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61003))",
       "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61003))"},
      {" ( address = ( protocol = TCP ) (host=Node1) (port= 0 ) ) ",
       "(ADDRESS=(PROTOCOL=tcp)(HOST=Node1)(PORT=0))"},
      {"(ADDRESS=(PROTOCOL=ipc)(KEY=A_b))", "(ADDRESS=(PROTOCOL=IPC)(KEY=A_b))"},
      {"(ADDRESS=(PROTOCOL=tcp)(HOST=a)(PORT=65536))", nullptr},
      {"(ADDRESS=(PROTOCOL=tcp)(HOST=a)(PORT=1)", nullptr},
      {"(ADDRESS=(PROTOCOL=IPC))", nullptr},
      {"", nullptr},
  };
  for (const auto& row : cases) {
    const auto endpoint = Endpoint::parse(row.text);
    // A row without a written form must give no endpoint: 65536 is one more than the largest port,
    // the next text lacks its last parenthesis, and the IPC one has no KEY.
    ASSERT_EQ(endpoint.has_value(), row.written != nullptr) << row.text;
    if (endpoint) {
      EXPECT_EQ(endpoint->text(), row.written);
    }
  }
  // A parser that calls itself for each parenthesis could use up the stack here, so the call has
  // to come back, and without an address.
  EXPECT_FALSE(Endpoint::parse(std::string(1'000'000, '(') + "A=")) << "deep nesting ends";
}

class Streams : public testing::TestWithParam<const char*> {
 protected:
  /// Makes a client that the listener can accept, and is told so as number 7.
  void connect() {
    listener_ = Stream::listen(*Endpoint::parse(GetParam()));
    // The listener is asked for its address because port 0 lets the kernel choose one, so the
    // parameter itself can't be connected to.
    client_ = Stream::connect(listener_.local_end(), Deadline::never(), pending_);
    poller_.watch(listener_.fd(), 7, true, false);
    // A waiting connection makes the listener readable. A failed ASSERT leaves only this function,
    // which is why the callers wrap it in ASSERT_NO_FATAL_FAILURE.
    ASSERT_EQ(poller_.wait(events_, Deadline::never()), 1u);
  }

  Stream listener_, client_;
  // Filled by Stream::connect and handed back to finish_connect.
  bool pending_ = false;
  Poller poller_;
  Poller::Event events_[4];
};

TEST_P(Streams, CarryBytesBothWaysAndTellTheEnd) {
  ASSERT_NO_FATAL_FAILURE(connect());
  EXPECT_EQ(events_[0].number, 7u);
  std::optional<Stream> server = listener_.accept();
  ASSERT_TRUE(server);
  // The only connection has been taken, so this must answer with nothing instead of blocking.
  EXPECT_FALSE(listener_.accept());
  EXPECT_EQ(client_.finish_connect(pending_), 0);
  EXPECT_EQ(client_.peers_end().text(), server->local_end().text());

  char buffer[8];
  // Silence is EAGAIN, unlike the end of the stream, which is 0 bytes and error 0.
  EXPECT_EQ(server->receive(buffer, sizeof buffer).error, EAGAIN);
  EXPECT_EQ(client_.send("last", 4).bytes, 4u);
  // The client never reads these six bytes. They must not keep its own "last" from arriving when
  // it shuts down.
  EXPECT_EQ(server->send("unread", 6).bytes, 6u);
  client_.shut_down();
  // With the listener forgotten, the one event awaited below can only come from the server's end.
  poller_.forget(listener_.fd());
  poller_.watch(server->fd(), 8, true, false);
  ASSERT_EQ(poller_.wait(events_, Deadline::never()), 1u);
  EXPECT_TRUE(events_[0].readable);
  EXPECT_EQ(server->receive(buffer, sizeof buffer).bytes, 4u);
  const Stream::Moved end = server->receive(buffer, sizeof buffer);
  // Error numbers are not negative, so the sum is 0 only when both parts are.
  EXPECT_EQ(end.bytes + size_t(end.error), 0u);
}

TEST_P(Streams, TellTheirEndAlsoToWhoIsSending) {
  // The kernel asks a peer without room by itself, later each time: here it does so after a minute.
  if (enter_network_namespace()) ip("route change local 127.0.0.1 dev lo table local rto_min 60s");
  ASSERT_NO_FATAL_FAILURE(connect());
  std::optional<Stream> server = listener_.accept();
  ASSERT_TRUE(server);

  poller_.forget(listener_.fd());
  poller_.watch(client_.fd(), 8, false, true);
  const std::string bytes(1 << 20, 'x');
  // Sends whenever there is room. Answers 0 when none has appeared for the length of `pause`, or
  // else the error that ended the connection; EAGAIN only means waiting again.
  const auto send_until = [&](std::chrono::milliseconds pause) {
    while (poller_.wait(events_, Deadline::after(pause)) > 0) {
      const Stream::Moved moved = client_.send(bytes.data(), bytes.size());
      if (moved.error != 0 && moved.error != EAGAIN) return moved.error;
    }
    return 0;
  };
  // The server reads nothing, so the buffers fill up until the client has been without room for
  // 300 milliseconds. Only from that state does the rest of the case mean anything.
  ASSERT_EQ(send_until(std::chrono::milliseconds(300)), 0);
  EXPECT_EQ(server->send("last", 4).bytes, 4u);
  server->shut_down();
  // The poller watches for room to write alone, and the end must still wake it. Twenty seconds are
  // less than the minute set above, so the kernel's own question can't be what brings the news.
  EXPECT_NE(send_until(std::chrono::seconds(20)), 0);
  char buffer[8];
  // What the server said before its end is still there after sending has failed.
  EXPECT_EQ(client_.receive(buffer, sizeof buffer).bytes, 4u);
}

/// The peer reads only when it has sent what it wants to say, and has no room for all of the answer before.
TEST_P(Streams, EndBehindALongAnswer) {
  ASSERT_NO_FATAL_FAILURE(connect());
  const std::string bytes(1 << 20, 'x');
  size_t answered = 0;
  {
    std::optional<Stream> server = listener_.accept();
    ASSERT_TRUE(server);
    // Sends until a call moves nothing more. The 1 only lets the loop begin: `sent` is overwritten
    // before it is first added, so `answered` is exactly what the kernel took.
    for (size_t sent = 1; sent > 0; answered += sent) sent = server->send(bytes.data(), bytes.size()).bytes;
    // The server's object goes away with this block, while the client hasn't read a byte of the
    // answer.
    server->shut_down();
  }
  poller_.forget(listener_.fd());
  poller_.watch(client_.fd(), 8, false, true);
  // Each call offers only what is left of the megabyte, so the loop can't send more than that.
  for (size_t sent = 0; sent < bytes.size();) {
    ASSERT_EQ(poller_.wait(events_, Deadline::never()), 1u);
    const Stream::Moved moved = client_.send(bytes.data(), bytes.size() - sent);
    if (moved.error != 0 && moved.error != EAGAIN) break;  // a local peer is gone at once
    sent += moved.bytes;
  }
  // The same descriptor is watched for reading now; still waiting for room to write would wake the
  // poller without there being anything to read.
  poller_.watch(client_.fd(), 8, true, false);
  std::string buffer(1 << 20, '\0');
  size_t received = 0;
  // The starting {1, 0} only gets the loop going and is replaced before it could be counted.
  // EAGAIN goes on waiting; 0 bytes with any other error, or with none, ends the loop.
  for (Stream::Moved moved{1, 0}; moved.bytes > 0 || moved.error == EAGAIN; received += moved.bytes) {
    ASSERT_EQ(poller_.wait(events_, Deadline::never()), 1u);
    moved = client_.receive(buffer.data(), buffer.size());
  }
  EXPECT_EQ(received, answered);
}

// Port 0 leaves the choice to the kernel. The key has slashes and dots in it, and must work as a
// name all the same.
INSTANTIATE_TEST_SUITE_P(Transports, Streams,
                         testing::Values("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))",
                                         "(ADDRESS=(PROTOCOL=ipc)(KEY=a/../b))"));

TEST(TcpStream, SendsSmallMessagesAtOnceFromBothEnds) {
  Stream listener = Stream::listen(Endpoint::tcp("127.0.0.1", 0));
  bool pending;
  const Stream client = Stream::connect(listener.local_end(), Deadline::never(), pending);
  Poller poller;
  Poller::Event events[1];
  poller.watch(listener.fd(), 1, true, false);
  // Accepting comes after this wait, when there is a connection to take.
  poller.wait(events, Deadline::never());
  const std::optional<Stream> server = listener.accept();
  ASSERT_TRUE(server);
  // Without this option the kernel may hold a small message back until earlier data is
  // acknowledged. It belongs to a single socket, so the accepted one needs it as much as the
  // connecting one.
  for (const int fd : {client.fd(), server->fd()}) {
    int no_delay = 0;
    socklen_t size = sizeof no_delay;
    EXPECT_EQ(::getsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &no_delay, &size), 0);
    EXPECT_NE(no_delay, 0);
  }
}

// The handler touches nothing but this atomic number, and the test spins on it to know that the
// signal has arrived.
std::atomic<int> signals{0};

TEST(LocalStream, ASignalDoesNotEndTheWaitForAPlaceInLine) {
  const sockaddr_un address = address_of_socket(local_socket_path("busy"));
  const auto* const any = reinterpret_cast<const sockaddr*>(&address);
  const UniqueFd server(::socket(AF_UNIX, SOCK_STREAM, 0)), first(::socket(AF_UNIX, SOCK_STREAM, 0));
  ASSERT_EQ(::bind(server.get(), any, sizeof address), 0);
  // With a length of 0 a local socket still lets one connection wait, and `first` is that one.
  ASSERT_EQ(::listen(server.get(), 0), 0);
  ASSERT_EQ(::connect(first.get(), any, sizeof address), 0);  // takes the only place

  struct sigaction count {};
  // The flags stay 0, without SA_RESTART, so the signal interrupts a blocked connect instead of
  // letting the kernel resume it.
  count.sa_handler = [](int) { ++signals; };
  ::sigaction(SIGUSR1, &count, nullptr);
  std::atomic<pthread_t> thread;
  const Waiter client([&] {
    // Lets the test aim the signal at this thread and not at the process as a whole.
    thread = ::pthread_self();
    bool pending;
    EXPECT_NO_THROW(Stream::connect(Endpoint::local("busy"), Deadline::never(), pending));
  });
  ::pthread_kill(thread, SIGUSR1);
  while (signals == 0) std::this_thread::yield();
  // Taking `first` out of the line makes the place that the client has been waiting for.
  const UniqueFd accepted(::accept(server.get(), nullptr, nullptr));
}

TEST(LocalStream, TakesTheNameOfADeadServerButNotOfALivingOne) {
  const Endpoint name = Endpoint::local("server");
  Child dead([&] {
    const Stream listener = Stream::listen(name);
    ::raise(SIGKILL);
    return 0;
  });
  // SIGKILL runs no destructors, so the socket's file outlives its server. The child's end is told
  // as in a shell: 128 + 9 = 137.
  EXPECT_EQ(dead.wait(), 128 + SIGKILL);
  ASSERT_TRUE(std::filesystem::exists(local_socket_path("server")));
  {
    const Stream listener = Stream::listen(name);
    // The name is refused even to the process that holds it already.
    EXPECT_THROW(Stream::listen(name), std::system_error);
    bool pending;
    EXPECT_TRUE(Stream::connect(name, Deadline::never(), pending));
  }
  // An orderly end takes the file away, unlike the kill above.
  EXPECT_FALSE(std::filesystem::exists(local_socket_path("server")));
}

/// A server by hand, whose line is full.
void listen_busily(const char* name) {
  const sockaddr_un address = address_of_socket(local_socket_path(name));
  const auto* const any = reinterpret_cast<const sockaddr*>(&address);
  // Being static, both sockets stay open after the return and the line stays full. A socket can be
  // bound only once, so this works for one call per process.
  static const UniqueFd server(::socket(AF_UNIX, SOCK_STREAM, 0)), client(::socket(AF_UNIX, SOCK_STREAM, 0));
  EXPECT_EQ(::bind(server.get(), any, sizeof address), 0);
  EXPECT_EQ(::listen(server.get(), 0), 0);
  EXPECT_EQ(::connect(client.get(), any, sizeof address), 0);
}

TEST(LocalStream, LeavesItsNameToAServerThatIsBusy) {
  listen_busily("server");
  // A connection can't get through at once, but that must not be mistaken for a dead server, whose
  // name could be taken.
  EXPECT_THROW(Stream::listen(Endpoint::local("server")), std::system_error);
  EXPECT_TRUE(std::filesystem::exists(local_socket_path("server")));
}

/// A stranger could put one into a stopped daemon's place, to another one that its clients trust as well.
TEST(LocalStream, FollowsNoLinkToAnotherServer) {
  const Stream another = Stream::listen(Endpoint::local("another"));
  ASSERT_EQ(::symlink(local_socket_path("another").c_str(), local_socket_path("server").c_str()), 0);
  bool pending;
  // The link leads to a listener with room for a client, so only refusing to follow it makes this
  // throw.
  EXPECT_THROW(Stream::connect(Endpoint::local("server"), Deadline::never(), pending), std::system_error);
}

/// In a folder where everybody can put files.
TEST(LocalStream, TakesANameThatAStrangerSpoilt) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  const Endpoint name = Endpoint::local("server");
  const sockaddr_un address = address_of_socket(local_socket_path("server"));
  const std::string path = address.sun_path;
  const Stream another = Stream::listen(Endpoint::local("another"));
  // When the name is taken, the number of a closed socket is returned. Listening on that fails,
  // and the last trick simply tries again.
  const auto bind = [&](int type) {
    const int socket = ::socket(AF_UNIX, type, 0);
    if (::bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) ::close(socket);
    return socket;
  };
  // Each trick runs in a child of its own that stays alive afterwards, unless the trick ends it,
  // so what it holds is still held while the test listens.
  const std::function<void()> tricks[] = {
      [&] {
        // This descriptor is never closed, so the lock lasts as long as the stranger does.
        const int lock = ::open((path + ".lock").c_str(), O_RDWR | O_CREAT, 0666);
        ::flock(lock, LOCK_EX);
      },
      [&] { ::close(::open(path.c_str(), O_WRONLY | O_CREAT, 0600)); },
      [&] { std::filesystem::create_directories(path + "/full"); },
      [&] { ::mkfifo(path.c_str(), 0600); },
      [&] { ::symlink("/nowhere", path.c_str()); },
      [&] { ::symlink(local_socket_path("another").c_str(), path.c_str()); },
      [&] {
        // The file stays behind without a listener, since _Exit skips the destructor.
        const Stream dead = Stream::listen(name);
        std::_Exit(0);
      },
      [&] { new Stream(Stream::listen(name)); },
      [&] { listen_busily("server"); },
      [&] { bind(SOCK_DGRAM); },
      [&] {  // as soon as it's free
        ::listen(bind(SOCK_STREAM), 1);
        // Binds without a pause, to snatch the name in the moment between the removal of the
        // stranger's file and the new server's own bind.
        std::thread([&] {
          for (;;) ::listen(bind(SOCK_STREAM), 1);
        }).detach();
      }};
  for (const auto& trick : tricks) {
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    const UniqueFd done(ready[0]);
    UniqueFd tell(ready[1]);
    Child stranger(
        [&] {
          trick();
          tell.reset();
          return ::pause();
        },
        "nobody");
    // The read below ends when the last writing end is closed. This copy must go first, or it
    // would wait forever; the child's goes once the trick is done.
    tell.reset();
    char byte;
    EXPECT_EQ(::read(done.get(), &byte, 1), 0);
    std::optional<Stream> listener;
    // The number in the message is the trick's index in the array.
    ASSERT_NO_THROW(listener = Stream::listen(name)) << &trick - tricks;
    bool pending;
    EXPECT_TRUE(Stream::connect(name, Deadline::never(), pending)) << &trick - tricks;
    // Shows that the client reached the new listener and not something of the stranger's.
    EXPECT_TRUE(listener->accept()) << &trick - tricks;
  }
}

TEST(LocalStream, TakesANameOnWhichAStrangerMountedSomething) {
  if (!StrangersMount::can_be_had()) GTEST_SKIP() << StrangersMount::kNeeds;
  ::alarm(60);
  const Endpoint name = Endpoint::local("server");
  const std::string path = local_socket_path("server");
  bool pending;
  for (const auto manner :
       {StrangersMount::refuses_others, StrangersMount::keeps_others_waiting, StrangersMount::has_died}) {
    // Two mounts lie on the same path, so taking away only the upper one would uncover the other.
    const StrangersMount below(path, manner), above(path, manner);
    Child client(
        [&] {
          ::alarm(60);
          EXPECT_THROW(Stream::connect(name, Deadline::never(), pending), std::system_error);
          // Failed expectations in a child don't reach the parent's count, so the exit code
          // carries them.
          return int(HasFailure());
        },
        "daemon");
    EXPECT_EQ(client.wait(), 0) << manner;
    std::optional<Stream> listener;
    ASSERT_NO_THROW(listener = Stream::listen(name)) << manner;
    EXPECT_TRUE(Stream::connect(name, Deadline::never(), pending)) << manner;
  }
}

/// A container may get the socket of a daemon outside of it.
TEST(LocalStream, LeavesWhatTheAdministratorMounted) {
  if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
  const Stream outside = Stream::listen(Endpoint::local("outside"));
  const std::string path = local_socket_path("server");
  ::close(::open(path.c_str(), O_WRONLY | O_CREAT, 0600));
  // Binding a file needs a file to put it on, which is why an empty one was made first.
  ASSERT_EQ(::mount(local_socket_path("outside").c_str(), path.c_str(), nullptr, MS_BIND, nullptr), 0);
  EXPECT_THROW(Stream::listen(Endpoint::local("server")), std::system_error);
  bool pending;
  // The mount is still in place after the refusal, and leads the client to `outside`.
  EXPECT_TRUE(Stream::connect(Endpoint::local("server"), Deadline::never(), pending));
}

TEST(LocalStream, TheNextServerCanBeReached) {
  const Endpoint name = Endpoint::local("server");
  Stream server = Stream::listen(name);
  // The handover is a race between two servers, so one success would prove little.
  for (int i = 0; i < 200; ++i) {
    Stream next;
    std::thread successor([&] {
      while (!next) {
        try {
          next = Stream::listen(name);
        } catch (const std::system_error&) {  // the old one is still there
        }
      }
    });
    server.shut_down();
    // Gives the name up, which lets the successor's loop come to its end.
    server = Stream();
    // `next` belongs to the thread until this join; it may be read and moved only afterwards.
    successor.join();
    bool pending;
    // The old server must not have removed the file that its successor made.
    ASSERT_NO_THROW(Stream::connect(name, Deadline::never(), pending)) << "handover " << i;
    server = std::move(next);
  }
}

TEST(Poller, AWakeIsNotLost) {
  Poller poller;
  poller.wake();
  Poller::Event events[1];
  // This wait has no deadline, so only the earlier wake can end it. A wake is no event, hence the
  // 0.
  EXPECT_EQ(poller.wait(events, Deadline::never()), 0u);
  EXPECT_EQ(poller.wait(events, Deadline::after(std::chrono::milliseconds(1))), 0u);
}

}  // namespace
}  // namespace qvx

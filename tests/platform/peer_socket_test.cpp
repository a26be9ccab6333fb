/*
 * Sends descriptors that are slow to close into local stream connections and checks that the
 * receiving side is not held up by them. Two tests share the table of tricks: in one the kernel
 * refuses such descriptors, so no trick may succeed; in the other setsockopt fails as on an older
 * kernel, so every trick succeeds but must not cost the waiting. The remaining tests check the
 * errno of a failed opening and a read into several pieces.
 */
#include "platform/peer_socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <cstring>
#include <functional>
#include <optional>
#include <thread>

#include "platform/folder.h"
#include "platform/local_socket.h"
#include "platform/stream.h"
#include "support/refuse_call.h"
#include "support/slow_descriptor.h"

namespace qvx {
namespace {

using Clock = std::chrono::steady_clock;

UniqueFd strangers_socket() { return UniqueFd(::socket(AF_UNIX, SOCK_STREAM, 0)); }

/// A client that was connected by hand.
struct Stranger {
  // The socket is declared further down but made before this body runs, as members are initialised
  // first.
  explicit Stranger(const char* server) {
    const sockaddr_un address = address_of_socket(local_socket_path(server));
    EXPECT_EQ(::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  }
  const UniqueFd socket = strangers_socket();
};

/// What a peer may do with a descriptor that takes long to close. Each trick tells whether it could be sent.
const std::function<bool(SlowDescriptor&)> tricks[] = {
    [](SlowDescriptor& slow) {  // behind bytes that are wanted
      Stream listener = Stream::listen(Endpoint::local("server"));
      const Stranger client("server");
      std::optional<Stream> server = listener.accept();
      EXPECT_EQ(::send(client.socket.get(), "ab", 2, 0), 2);
      char byte;
      EXPECT_EQ(server->receive(&byte, 1).bytes, 1u);
      const bool is_sent = slow.send_over(client.socket.get());
      EXPECT_EQ(::send(client.socket.get(), "c", 1, 0), 1);
      char rest[8];
      // The byte a was taken, so b waits before the descriptor and c behind it. If the descriptor
      // was sent, the read fails and not even b is handed out; otherwise both bytes arrive as bc.
      const Stream::Moved moved = server->receive(rest, sizeof rest);
      EXPECT_EQ(moved.error, is_sent ? ECONNRESET : 0);
      EXPECT_EQ(std::string(rest, moved.bytes), is_sent ? "" : "bc");
      server->shut_down();
      return is_sent;
    },
    [](SlowDescriptor& slow) {  // to one that doesn't read
      Stream listener = Stream::listen(Endpoint::local("server"));
      const Stranger client("server");
      const std::optional<Stream> server = listener.accept();
      return slow.send_over(client.socket.get());
    },
    [](SlowDescriptor& slow) {  // before the connection is accepted
      const Stream listener = Stream::listen(Endpoint::local("server"));
      const Stranger client("server");
      return slow.send_over(client.socket.get());
    },
    [](SlowDescriptor& slow) {  // to a client
      const UniqueFd server = strangers_socket();
      SocketFile file = SocketFile::bind(server.get());
      EXPECT_EQ(::listen(server.get(), 1), 0);
      EXPECT_TRUE(file.publish(local_socket_path("taken")));
      bool is_pending;
      const Stream client = Stream::connect(Endpoint::local("taken"), Deadline::never(), is_pending);
      const UniqueFd connection(::accept(server.get(), nullptr, nullptr));
      return slow.send_over(connection.get());
    },
};

TEST(PeerSocket, RefusesDescriptors) {
  constexpr int kPassRights = 83;
  const int off = 0;
  // Tried on a socket that is closed right afterwards, merely to learn whether the kernel knows
  // the option.
  if (::setsockopt(strangers_socket().get(), SOL_SOCKET, kPassRights, &off, sizeof off) != 0)
    GTEST_SKIP() << "this kernel can't refuse them";
  SlowDescriptor slow;
  for (const auto& trick : tricks) ASSERT_FALSE(trick(slow)) << &trick - tricks;
}

size_t threads() { return names_in("/proc/self/task").size(); }

TEST(PeerSocket, NeverWaitsForDescriptorsOfAnOlderKernel) {
  // One for each trick, as each is expected to send its own.
  SlowDescriptor slow[std::size(tricks)];
  if (!refuse_call(SYS_setsockopt, ENOPROTOOPT)) GTEST_SKIP() << "this machine has no system call filters";
  std::thread([] {}).join();  // with the first one, the thread sanitizer starts one of its own that stays
  const size_t threads_before = threads();
  const auto begin = Clock::now();
  for (size_t i = 0; i < std::size(tricks); ++i) EXPECT_TRUE(tricks[i](slow[i])) << i;
  while (threads() > threads_before) std::this_thread::yield();
  // The time includes the wait for extra threads to end, so a helper thread that lingers over a
  // descriptor would exceed it, too.
  EXPECT_LT(Clock::now() - begin, SlowDescriptor::kLingers / 2);
}

TEST(PeerSocket, TellsWhyThereIsNone) {
  if (!refuse_call(SYS_socket, EMFILE)) GTEST_SKIP() << "this machine has no system call filters";
  EXPECT_FALSE(PeerSocket::open_locally());
  EXPECT_EQ(errno, EMFILE);
}

TEST(PeerSocket, ReadsAllPiecesOnAnOlderKernel) {
  if (!refuse_call(SYS_setsockopt, ENOPROTOOPT)) GTEST_SKIP() << "this machine has no system call filters";
  int ends[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
  const UniqueFd sender(ends[0]);
  const PeerSocket reader = PeerSocket::local(UniqueFd(ends[1]));
  for (const char* part : {"one ", "two ", "three"}) ::send(sender.get(), part, std::strlen(part), 0);
  char first[6], second[10];
  // The 13 queued bytes fill first with "one tw" and put "o three" into second; the empty piece
  // between them is passed over.
  const iovec pieces[] = {{first, sizeof first}, {nullptr, 0}, {second, sizeof second}};
  EXPECT_EQ(reader.receive(pieces), 13);
  EXPECT_EQ(std::string(first, 6) + std::string(second, 7), "one two three");
  // The sender is still open, so an empty queue is an error to try again and not the end, which
  // would be 0.
  EXPECT_EQ(reader.receive(pieces), -1);
  EXPECT_EQ(errno, EAGAIN);
}

}  // namespace
}  // namespace qvx

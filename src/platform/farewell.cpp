#include "platform/farewell.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <exception>
#include <optional>
#include <thread>

#include "platform/clock.h"
#include "platform/fork.h"
#include "platform/thread.h"

namespace qvx {
namespace {

/// How long a peer may go on sending before it reads.
constexpr auto kLongest = std::chrono::seconds(10);

/// The same when the process ends, which nobody may hold up for long.
constexpr auto kLongestAtExit = std::chrono::seconds(2);

/// Between two looks whether the peer has taken all, which the kernel doesn't tell.
constexpr auto kPause = std::chrono::milliseconds(10);

/// Copies of the sockets that threads see off. Free places hold 0.
constinit std::array<std::atomic<int>, 16> leaving{};

constinit ForkHandler at_fork{[] {}, [] {},
                              [] {
                                for (std::atomic<int>& place : leaving) {
                                  if (const int copy = place.exchange(0)) ::close(copy);
                                }
                              }};
const bool closes_copies = add_fork_handler(at_fork);

/// Whether the peer has no room for all that was sent. What is on its way will arrive.
bool has_unsent(int socket) {
  int bytes = 0;
  return ::ioctl(socket, SIOCOUTQNSD, &bytes) == 0 && bytes > 0;
}

/// Bytes that nobody read would make the kernel reset the connection, and the peer lose what was sent last.
/// False when nothing more can come.
bool read_what_came(int socket, Receive receive) {
  char unread[65536];
  const iovec piece{unread, sizeof unread};
  ssize_t size = 1;
  for (int i = 0; i < 64 && size > 0; ++i) size = receive(socket, {&piece, 1});
  return size > 0 || (size < 0 && errno == EAGAIN);
}

void read_on(std::atomic<int>& place) {
  const int socket = place;
  const Deadline deadline = Deadline::after(kLongest);
  while (read_what_came(socket, receive_pieces) && has_unsent(socket) && !deadline.passed()) {
    pollfd readable{socket, POLLIN, 0};
    ::poll(&readable, 1, Deadline::after(kPause).poll_timeout());
  }
  ::shutdown(socket, SHUT_RDWR);
  place = 0;
  ::close(socket);
}

constinit std::atomic<bool> waits_at_exit = false;

/// The threads end with the process. Destructors that run later may disconnect as well: that is waited for
/// again, but not longer in all.
void wait_at_exit() {
  waits_at_exit = false;
  static constinit std::optional<Deadline> deadline;
  if (!deadline) deadline = Deadline::after(kLongestAtExit);
  for (const std::atomic<int>& place : leaving) {
    while (place && !deadline->passed()) std::this_thread::sleep_for(kPause);
  }
}

/// Has a thread read on when the peer has no room yet for all that was sent. Says whether it does.
bool see_off(int socket) {
  if (!has_unsent(socket)) return false;
  if (!waits_at_exit.exchange(true)) std::atexit(wait_at_exit);
  const int copy = ::fcntl(socket, F_DUPFD_CLOEXEC, 3);
  if (copy < 0) return false;
  for (std::atomic<int>& place : leaving) {
    int free = 0;
    if (!place.compare_exchange_strong(free, copy)) continue;
    try {
      start_thread([&place] { read_on(place); }).detach();
      return true;
    } catch (const std::exception&) {
      place = 0;
      break;
    }
  }
  ::close(copy);
  return false;
}

}  // namespace

void end_connection(int socket, Receive receive) {
  // What came is read while the peer may still send: after that the kernel would not tell it that there is
  // room again, and it would wait for minutes.
  ::shutdown(socket, SHUT_WR);
  if (read_what_came(socket, receive) && see_off(socket)) return;
  ::shutdown(socket, SHUT_RDWR);
}

}  // namespace qvx

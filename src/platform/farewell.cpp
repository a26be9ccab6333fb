#include "platform/farewell.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <exception>
#include <list>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/clock.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/lasting_fd.h"
#include "platform/tcp_end.h"
#include "platform/thread.h"

namespace qvx {
namespace {

/// How long a peer may go on sending before it reads.
constexpr auto kLongest = std::chrono::seconds(10);

/// The same when the process ends, which nobody may hold up for long.
constexpr auto kLongestAtExit = std::chrono::seconds(2);

/// Between two looks whether a peer has taken all, which the kernel doesn't tell.
constexpr auto kPause = std::chrono::milliseconds(10);

/// Whether a TCP connection goes on to another address than its own, where packets can be lost.
bool leads_away(int socket) {
  sockaddr_storage own{}, peers{};
  const auto has = [socket](auto ask, sockaddr_storage& end) {
    socklen_t size = sizeof end;
    return ask(socket, reinterpret_cast<sockaddr*>(&end), &size) == 0;
  };
  if (!has(::getpeername, peers) || !has(::getsockname, own)) return false;  // the peer has ended it as well
  return !std::ranges::equal(TcpEnd(own).address, TcpEnd(peers).address);
}

/// Whether some of what was sent may not arrive: the peer has no room for it yet, or its packet may be lost.
bool is_at_risk(int socket) {
  constexpr int kEndOfStream = 1;  // counts as a byte, too
  int unsent = 0, unconfirmed = 0;
  if (::ioctl(socket, SIOCOUTQNSD, &unsent) != 0) return false;  // a local peer has all that the kernel took
  if (unsent > 0) return true;
  return ::ioctl(socket, SIOCOUTQ, &unconfirmed) == 0 && unconfirmed > kEndOfStream && leads_away(socket);
}

/// Bytes that nobody read would make the kernel reset the connection, and the peer lose what was sent last.
/// False when nothing more can come.
bool read_what_came(int socket, Receive receive) {
  char unread[16384];  // callers' threads may have small stacks
  const iovec piece{unread, sizeof unread};
  ssize_t size = 1;
  for (int i = 0; i < 256 && size > 0; ++i) size = receive(socket, {&piece, 1});
  return size > 0 || (size < 0 && errno == EAGAIN);
}

/// A connection that was given up, as long as its peer doesn't have all.
struct Leaving {
  bool is_over() const {
    return deadline.passed() || !socket.is_still_open() || !read_what_came(socket.get(), receive_pieces) ||
           !is_at_risk(socket.get());
  }

  LastingFd socket;
  Guest guest;
  Deadline deadline = Deadline::after(kLongest);
  bool has_left = false;
};

/// All that are leaving, and the thread that sees them off.
class Farewells {
 public:
  static Farewells& all() {
    static Immortal<Farewells> farewells;
    return *farewells;
  }

  /// Throws when there is no memory or no thread.
  void add(Leaving leaving);
  bool are_over();

  static void before_fork() { all().mutex_.lock(); }
  static void after_fork() { all().mutex_.unlock(); }
  static void after_fork_in_child();

 private:
  using List = std::list<Leaving>;

  void run();
  bool has_some();
  void look();
  void take_out();

  std::mutex mutex_;
  List new_ones_;
  List present_;  ///< only the thread changes it, with the lock
  bool has_thread_ = false;
};

constinit ForkHandler at_fork{Farewells::before_fork, Farewells::after_fork, Farewells::after_fork_in_child};
const bool is_held_over_forks = add_fork_handler(at_fork);

void Farewells::after_fork_in_child() {
  Farewells& parents = all();
  for (List* const list : {&parents.new_ones_, &parents.present_}) {
    for (Leaving& one : *list) one.socket.reset();
  }
  parents.has_thread_ = false;
  parents.mutex_.unlock();
}

void Farewells::add(Leaving leaving) {
  List one;
  one.push_back(std::move(leaving));
  const std::lock_guard lock(mutex_);
  if (!has_thread_) start_thread([this] { run(); }).detach();
  has_thread_ = true;
  new_ones_.splice(new_ones_.end(), one);
}

bool Farewells::are_over() {
  const std::lock_guard lock(mutex_);
  return !has_thread_;
}

void Farewells::take_out() {
  List gone;  // destroyed without the lock
  const std::lock_guard lock(mutex_);
  for (auto next = present_.begin(); next != present_.end();) {
    const auto one = next++;
    if (!one->has_left) continue;
    one->socket.reset();
    gone.splice(gone.end(), present_, one);
  }
}

void Farewells::run() {
  while (has_some()) {
    look();
    take_out();
  }
}

bool Farewells::has_some() {
  const std::lock_guard lock(mutex_);
  present_.splice(present_.end(), new_ones_);
  has_thread_ = !present_.empty();
  return has_thread_;
}

void Farewells::look() {
  std::array<pollfd, 64> first;  // the others are looked at after the pause
  nfds_t count = 0;
  for (auto one = present_.begin(); one != present_.end() && count < first.size(); ++one)
    first[count++] = {one->socket.get(), POLLIN, 0};
  ::poll(first.data(), count, Deadline::after(kPause).poll_timeout());
  for (Leaving& one : present_) {
    one.has_left = one.is_over();
    if (one.has_left && one.socket.is_still_open()) ::shutdown(one.socket.get(), SHUT_RDWR);
  }
}

constinit std::atomic<bool> waits_at_exit = false;

/// The thread ends with the process. Destructors that run later may disconnect as well: that is waited for
/// again, but not longer in all.
void wait_at_exit() {
  waits_at_exit = false;
  static constinit std::optional<Deadline> deadline;
  if (!deadline) deadline = Deadline::after(kLongestAtExit);
  while (!Farewells::all().are_over() && !deadline->passed())
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

/// Has the thread read on when the peer doesn't have yet all that was sent. Says whether it does.
bool see_off(int socket, const Guest& peer) try {
  if (!is_at_risk(socket)) return false;
  if (!waits_at_exit.exchange(true)) std::atexit(wait_at_exit);
  UniqueFd copy(::fcntl(socket, F_DUPFD_CLOEXEC, 3));
  if (!copy) return false;
  Farewells::all().add({LastingFd(std::move(copy)), peer.another()});
  return true;
} catch (const std::exception&) {
  return false;
}

}  // namespace

void end_connection(int socket, Receive receive, const Guest& peer) {
  // What came is read while the peer may still send: after that the kernel would not tell it that there is
  // room again, and it would wait for minutes.
  ::shutdown(socket, SHUT_WR);
  if (read_what_came(socket, receive) && see_off(socket, peer)) return;
  ::shutdown(socket, SHUT_RDWR);
}

}  // namespace qvx

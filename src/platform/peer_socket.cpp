#include "platform/peer_socket.h"

#include <linux/close_range.h>
#include <sys/socket.h>

#include <exception>
#include <latch>
#include <optional>

#include "platform/thread.h"

#ifndef SO_PASSRIGHTS
#define SO_PASSRIGHTS 83
#endif

namespace qvx {
namespace {

/// Whether there may be, or may yet come, what nobody has read. A listener may have it with its clients.
bool may_hold_messages(int socket) {
  char byte;
  return ::recv(socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT) != 0;
}

/// Who closes descriptors waits for them, unless it ends itself. So a thread takes a socket along into its
/// end, in a descriptor table of its own, while its owner closes it as one of two.
class LastHolder {
 public:
  explicit LastHolder(int socket) : thread_(start_thread([this, socket] { hold(unsigned(socket)); })) {
    is_held_.wait();
  }
  ~LastHolder() {
    is_alone_.count_down();
    thread_.join();
  }

 private:
  void hold(unsigned socket) {
    const bool has_own_table = ::close_range(socket + 1, ~0u, CLOSE_RANGE_UNSHARE) == 0;
    if (has_own_table && socket > 0) ::close_range(0, socket - 1, 0);
    is_held_.count_down();
    is_alone_.wait();
  }

  std::latch is_held_{1}, is_alone_{1};
  std::thread thread_;
};

}  // namespace

PeerSocket PeerSocket::open_locally(int flags) {
  return local(UniqueFd(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0)));
}

PeerSocket PeerSocket::local(UniqueFd socket) {
  PeerSocket result(std::move(socket));
  const int off = 0;
  result.may_get_descriptors_ =
      result && ::setsockopt(result.get(), SOL_SOCKET, SO_PASSRIGHTS, &off, sizeof off) != 0;
  return result;
}

void PeerSocket::close() noexcept {
  std::optional<LastHolder> last;
  try {
    if (may_get_descriptors_ && is_still_open() && may_hold_messages(get())) last.emplace(get());
  } catch (const std::exception&) {  // no thread to be had
  }
  socket_.reset();
}

}  // namespace qvx

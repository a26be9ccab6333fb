#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <new>

#include "platform/clock.h"
#include "platform/lasting_fd.h"
#include "qvx/scls_node.h"

using namespace qvx;

struct scls_nkidg {
  LastingFd socket;
  sockaddr_in peer;
};

namespace {

LastingFd open_socket() {
  return LastingFd(UniqueFd(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP)));
}

/// The handle's socket, or a new one after a daemon has closed all descriptors on its way into the
/// background.
int socket_of(scls_nkidg* handle) {
  if (!handle->socket.is_still_open()) handle->socket = open_socket();
  return handle->socket.get();
}

/// As poll with one socket that is to be read, but goes on after signals.
int wait_readable(int socket, Clock::time_point end, short& events) {
  pollfd waiting{socket, POLLIN, 0};
  int ready;
  do {
    const auto left = std::max(std::chrono::nanoseconds(end - Clock::now()), std::chrono::nanoseconds(0));
    const timespec limit{left.count() / 1'000'000'000, left.count() % 1'000'000'000};
    ready = ::ppoll(&waiting, 1, &limit, nullptr);
  } while (ready < 0 && errno == EINTR);
  events = waiting.revents;
  return ready;
}

}  // namespace

int scls_nkidg_open(scls_nkidg** handle, const char* address, uint16_t port) {
  addrinfo hints{};
  hints.ai_flags = AI_NUMERICHOST;
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_DGRAM;
  hints.ai_protocol = IPPROTO_UDP;
  addrinfo* found = nullptr;
  if (const int code = ::getaddrinfo(address, nullptr, &hints, &found)) {
    errno = code;
    return SCLS_NKIDG_BAD_ADDRESS;
  }
  sockaddr_in peer;
  std::memcpy(&peer, found->ai_addr, sizeof peer);
  peer.sin_port = htons(port);
  ::freeaddrinfo(found);

  std::unique_ptr<scls_nkidg> made(new (std::nothrow) scls_nkidg{{}, peer});
  if (!made) return SCLS_NKIDG_NO_MEMORY;
  made->socket = open_socket();
  if (!made->socket) return SCLS_NKIDG_NO_SOCKET;
  *handle = made.release();
  return SCLS_NKIDG_OK;
}

int scls_nkidg_send(scls_nkidg* handle, const void* buffer, uint32_t length, uint32_t* sent) {
  const ssize_t result = ::sendto(socket_of(handle), buffer, length, 0,
                                  reinterpret_cast<const sockaddr*>(&handle->peer), sizeof handle->peer);
  *sent = uint32_t(result);
  if (result < 0) return SCLS_NKIDG_SEND_FAILED;
  return result == 0 ? SCLS_NKIDG_NOTHING_SENT : SCLS_NKIDG_OK;
}

int scls_nkidg_recv(scls_nkidg* handle, void* buffer, uint32_t size, uint32_t* received, uint32_t limit) {
  const int socket = socket_of(handle);
  const auto end = Clock::now() + std::chrono::microseconds(limit);
  sockaddr_in sender;
  ssize_t length;
  do {
    short events = 0;
    const int ready = wait_readable(socket, end, events);
    if (ready < 0) return SCLS_NKIDG_WAIT_FAILED;
    if (ready == 0) return SCLS_NKIDG_TIMEOUT;
    if (!(events & POLLIN)) return SCLS_NKIDG_NOT_READY;
    // A damaged datagram is dropped only now, and then there may be none.
    socklen_t address_size = sizeof sender;
    length = ::recvfrom(socket, buffer, size, MSG_TRUNC | MSG_DONTWAIT, reinterpret_cast<sockaddr*>(&sender),
                        &address_size);
  } while (length < 0 && (errno == EAGAIN || errno == EINTR));
  *received = uint32_t(length);
  if (length < 0) return SCLS_NKIDG_RECEIVE_FAILED;
  handle->peer = sender;
  if (length == 0) return SCLS_NKIDG_EMPTY;
  return length > ssize_t(size) ? SCLS_NKIDG_TOO_LONG : SCLS_NKIDG_OK;
}

void scls_nkidg_close(scls_nkidg* handle) { delete handle; }

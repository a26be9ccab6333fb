#include "platform/socket.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <iterator>

#include "platform/error.h"
#include "platform/farewell.h"

namespace qvx {
namespace {

const sockaddr* any(const sockaddr_in& address) { return reinterpret_cast<const sockaddr*>(&address); }

Socket::Moved moved(ssize_t result) {
  if (result < 0) return {0, errno};
  return {size_t(result), 0};
}

sockaddr_in address_of(int fd, int (*ask)(int, sockaddr*, socklen_t*)) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  if (ask(fd, reinterpret_cast<sockaddr*>(&address), &size) < 0) throw_system_error("address of a socket");
  return address;
}

}  // namespace

Socket Socket::open(int type, int protocol) {
  UniqueFd fd(::socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol));
  if (!fd) throw_system_error("socket");
  return Socket(std::move(fd));
}

void Socket::bind(const sockaddr_in& address) {
  if (::bind(fd(), any(address), sizeof address) < 0) throw_system_error("bind");
}

void Socket::listen(int most_waiting) {
  if (::listen(fd(), most_waiting) < 0) throw_system_error("listen");
}

int Socket::connect(const sockaddr_in& address) {
  return ::connect(fd(), any(address), sizeof address) < 0 ? errno : 0;
}

std::optional<Socket> Socket::accept() {
  UniqueFd taken;
  do {
    taken = UniqueFd(::accept4(fd(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
  } while (!taken && (errno == ECONNABORTED || errno == EINTR));
  if (taken) return Socket(std::move(taken));
  if (errno != EAGAIN) throw_system_error("accept");
  return std::nullopt;
}

Socket::Moved Socket::send(const void* bytes, size_t size) {
  const iovec piece{const_cast<void*>(bytes), size};
  return send({&piece, 1});
}

Socket::Moved Socket::send(Pieces pieces) { return moved(send_pieces(fd(), pieces)); }

Socket::Moved Socket::receive(void* bytes, size_t size) {
  const iovec piece{bytes, size};
  return receive({&piece, 1});
}

Socket::Moved Socket::receive(Pieces pieces) { return moved(receive_pieces(fd(), pieces)); }

Socket::Moved Socket::send_to(const sockaddr_in& to, Pieces pieces) {
  return moved(send_datagram(fd(), to, pieces));
}

Socket::Moved Socket::receive_from(sockaddr_in& sender, Pieces pieces) {
  const Moved datagram = moved(receive_datagram(fd(), &sender, pieces));
  return datagram.bytes > size_of(pieces) ? Moved{0, EMSGSIZE} : datagram;
}

void Socket::join(in_addr group, in_addr interface) {
  // Else it would hear all groups that anybody on this host has joined.
  set_option(IPPROTO_IP, IP_MULTICAST_ALL, 0);
  const ip_mreq membership{group, interface};
  if (::setsockopt(fd(), IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership) < 0)
    throw_system_error("IP_ADD_MEMBERSHIP");
  if (::setsockopt(fd(), IPPROTO_IP, IP_MULTICAST_IF, &interface, sizeof interface) < 0)
    throw_system_error("IP_MULTICAST_IF");
}

void Socket::make_room(int bytes) {
  if (::setsockopt(fd(), SOL_SOCKET, SO_RCVBUFFORCE, &bytes, sizeof bytes) < 0)
    set_option(SOL_SOCKET, SO_RCVBUF, bytes);
}

void Socket::shut_down(const Guest& guest) { end_connection(fd(), receive_pieces, guest); }

int Socket::option(int level, int name) const {
  int value = 0;
  socklen_t size = sizeof value;
  if (::getsockopt(fd(), level, name, &value, &size) < 0) throw_system_error("getsockopt");
  return value;
}

void Socket::set_option(int level, int name, int value) {
  if (::setsockopt(fd(), level, name, &value, sizeof value) < 0) throw_system_error("setsockopt");
}

sockaddr_in Socket::local_address() const { return address_of(fd(), ::getsockname); }
sockaddr_in Socket::peer_address() const { return address_of(fd(), ::getpeername); }

}  // namespace qvx

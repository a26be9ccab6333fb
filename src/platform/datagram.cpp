/*
 * Sends and receives single IPv4 datagrams on a socket that the caller owns. For sending, the
 * source address and interface travel with the message as ancillary data, so the socket needn't be
 * bound to them. Receiving tries recvfrom first and sleeps in poll when nothing is there, until
 * data or the deadline ends the loop.
 */
#include "platform/datagram.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "platform/error.h"
#include "platform/interfaces.h"

namespace qvx {

std::optional<Origin> origin_at(in_addr address) {
  for (const Interface& interface : interfaces()) {
    for (const InterfaceAddress& own : interface.addresses) {
      if (own.ip.s_addr == address.s_addr) return Origin{address, int(interface.index)};
    }
  }
  return std::nullopt;
}

int send_datagram(const Socket& socket, std::string_view bytes, const sockaddr_in& to, const Origin& from) {
  in_pktinfo origin{};
  origin.ipi_spec_dst = from.address;
  // Index 0 leaves the interface to the kernel's routing, which takes lo for an address of this
  // host. The source address stays the given one in both cases.
  origin.ipi_ifindex = origin_at(to.sin_addr) ? 0 : from.interface;

  sockaddr_in address = to;
  iovec content{const_cast<char*>(bytes.data()), bytes.size()};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof origin)] = {};
  msghdr message{};
  message.msg_name = &address;
  message.msg_namelen = sizeof address;
  message.msg_iov = &content;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  cmsghdr* const header = CMSG_FIRSTHDR(&message);
  header->cmsg_level = IPPROTO_IP;
  header->cmsg_type = IP_PKTINFO;
  header->cmsg_len = CMSG_LEN(sizeof origin);
  std::memcpy(CMSG_DATA(header), &origin, sizeof origin);
  return TEMP_FAILURE_RETRY(::sendmsg(socket.fd(), &message, MSG_NOSIGNAL)) < 0 ? errno : 0;
}

std::optional<Datagram> receive_datagram(const Socket& socket, std::span<char> buffer, Deadline deadline) {
  while (true) {
    Datagram datagram{};
    socklen_t length = sizeof datagram.sender;
    const ssize_t size = ::recvfrom(socket.fd(), buffer.data(), buffer.size(), 0,
                                    reinterpret_cast<sockaddr*>(&datagram.sender), &length);
    if (size >= 0) {
      datagram.bytes = {buffer.data(), size_t(size)};
      return datagram;
    }
    if (errno != EAGAIN && errno != EINTR) throw_system_error("recvfrom");
    pollfd wanted{socket.fd(), POLLIN, 0};
    if (::poll(&wanted, 1, deadline.poll_timeout()) < 0 && errno != EINTR) throw_system_error("poll");
    // What poll has seen counts more than the clock: a datagram that comes at the last moment is
    // still fetched in the next round. After EINTR revents is still 0, so before the deadline the
    // loop just repeats.
    if (deadline.passed() && !(wanted.revents & POLLIN)) return std::nullopt;
  }
}

}  // namespace qvx

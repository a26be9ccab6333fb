/*
 * Collects full packets to one destination in a buffer and sends them with a single system call,
 * which the kernel cuts up again by UDP segmentation. Packets of another size, or to another
 * place, first push out what is kept, so the order of sending holds. After the last packet the
 * caller must call `flush`, or full ones stay behind. On the receiving side a row that the kernel
 * has joined is returned with the size of its pieces.
 */
#include "zelk/ha/packet_socket.h"

#include <netinet/udp.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <utility>

namespace qvx::zelk::ha {
namespace {

bool is_same_place(const sockaddr_in& a, const sockaddr_in& b) {
  return a.sin_addr.s_addr == b.sin_addr.s_addr && a.sin_port == b.sin_port;
}

// Only these errors are reported to the caller of `send`; with others the packet just counts as
// lost.
bool says_network_is_gone(int error) {
  return error == ENETUNREACH || error == ENETDOWN || error == EADDRNOTAVAIL || error == ENODEV;
}

/// A datagram, or several in a row, with room for what the kernel is told of their size or tells.
struct Datagrams {
  Datagrams(const char* bytes, size_t size, sockaddr_in& other_end) : bytes{const_cast<char*>(bytes), size} {
    message.msg_name = &other_end;
    message.msg_namelen = sizeof other_end;
    message.msg_iov = &this->bytes;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
  }
  // `message` points into the object's own `bytes` and `control`, so a copy would still refer to
  // the original.
  Datagrams(const Datagrams&) = delete;

  iovec bytes;
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr message{};
};

}  // namespace

PacketSocket::PacketSocket(Socket socket) : socket_(std::move(socket)) {
  const int on = 1;  // an old kernel refuses, and hands out each packet alone
  ::setsockopt(fd(), IPPROTO_UDP, UDP_GRO, &on, sizeof on);
}

bool PacketSocket::send(const sockaddr_in& to, std::string_view header, std::string_view body) {
  const size_t size = header.size() + body.size();
  if (!is_same_place(to, kept_for_) || size != kWholePacket) flush();
  if (size != kWholePacket) {
    send_alone({header, body}, to);
  } else {
    kept_for_ = to;
    char* const place = kept_.get() + kept_size_;
    header.copy(place, header.size());
    body.copy(place + header.size(), body.size());
    kept_size_ += size;
    // The buffer holds 48 * 1252 = 60096 bytes and is emptied as soon as it is full, so the next
    // packet always finds room.
    if (kept_size_ == kMost * kWholePacket) flush();
  }
  // Reports a lost network once and clears the mark. The error may stem from an earlier packet
  // that was only flushed now.
  return !std::exchange(is_network_gone_, false);
}

void PacketSocket::flush() {
  // The size is reset before sending, but the bytes stay valid, as nothing writes to the buffer
  // until the next `send`.
  const std::string_view packets(kept_.get(), std::exchange(kept_size_, 0));
  if (packets.size() > kWholePacket && send_together(packets)) return;
  for (size_t sent = 0; sent < packets.size(); sent += kWholePacket)
    send_alone({packets.substr(sent, kWholePacket)}, kept_for_);
}

/// False when this kernel or the interface can't do that.
bool PacketSocket::send_together(std::string_view packets) {
  if (!may_leave_together_) return false;
  Datagrams all(packets.data(), packets.size(), kept_for_);
  cmsghdr* const note = CMSG_FIRSTHDR(&all.message);
  // The kernel expects the segment size as 16 bits here, although it reports the size of received
  // pieces as an int.
  const uint16_t each = kWholePacket;
  note->cmsg_level = IPPROTO_UDP;
  note->cmsg_type = UDP_SEGMENT;
  note->cmsg_len = CMSG_LEN(sizeof each);
  std::memcpy(CMSG_DATA(note), &each, sizeof each);
  all.message.msg_controllen = CMSG_SPACE(sizeof each);
  const int error = ::sendmsg(fd(), &all.message, MSG_NOSIGNAL) < 0 ? errno : 0;
  // These errors are taken to mean that segmentation doesn't work; it stays off for this socket,
  // and `flush` sends the same packets singly. After other errors the result is still true, so
  // nothing is sent twice.
  may_leave_together_ = error != EINVAL && error != EIO && error != EMSGSIZE;
  is_network_gone_ |= says_network_is_gone(error);
  return may_leave_together_;
}

void PacketSocket::send_alone(std::initializer_list<std::string_view> packet, const sockaddr_in& to) {
  // Room for a header and a body; a packet from the buffer is one piece.
  iovec pieces[2];
  size_t count = 0;
  for (const std::string_view piece : packet)
    pieces[count++] = {const_cast<char*>(piece.data()), piece.size()};
  is_network_gone_ |= says_network_is_gone(socket_.send_to(to, {pieces, count}).error);
}

PacketSocket::Received PacketSocket::receive(std::vector<char>& buffer) {
  Received received;
  Datagrams all(buffer.data(), buffer.size(), received.sender);
  const ssize_t size = ::recvmsg(fd(), &all.message, 0);
  if (size < 0) return {};
  received.packets = {buffer.data(), size_t(size)};
  received.each = size_t(size);
  const cmsghdr* const note = CMSG_FIRSTHDR(&all.message);
  if (note && note->cmsg_level == IPPROTO_UDP && note->cmsg_type == UDP_GRO) {
    int each;
    // With 3000 bytes and `each` 1252 the caller finds packets of 1252, 1252 and 496 bytes.
    // Without the note, `each` is the whole size: one packet.
    std::memcpy(&each, CMSG_DATA(note), sizeof each);
    received.each = size_t(each);
  }
  return received;
}

}  // namespace qvx::zelk::ha

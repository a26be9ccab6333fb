#include "platform/raw_ip.h"

#include <linux/filter.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <sys/socket.h>

#include "platform/error.h"

namespace qvx {

RawIp::RawIp()
    : sender_(Socket::open(SOCK_RAW, IPPROTO_RAW)),
      receiver_(UniqueFd(::socket(AF_PACKET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0))) {
  if (!receiver_) throw_system_error("socket");
}

void RawIp::bind(in_addr address) {
  sockaddr_in own{};
  own.sin_family = AF_INET;
  own.sin_addr = address;
  sender_.bind(own);
  if (address.s_addr != 0) {
    constexpr uint32_t kDestination = 16, kAll = UINT32_MAX;
    sock_filter steps[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, kDestination),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, ntohl(address.s_addr), 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, kAll), BPF_STMT(BPF_RET | BPF_K, 0)};
    const sock_fprog filter{std::size(steps), steps};
    if (::setsockopt(receiver_.get(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) < 0)
      throw_system_error("SO_ATTACH_FILTER");
  }
  sockaddr_ll everywhere{};
  everywhere.sll_family = AF_PACKET;
  everywhere.sll_protocol = htons(ETH_P_IP);
  if (::bind(receiver_.get(), reinterpret_cast<const sockaddr*>(&everywhere), sizeof everywhere) < 0)
    throw_system_error("bind");
}

RawIp::Moved RawIp::send(Pieces pieces, in_addr to) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr = to;
  const Moved moved = sender_.send_to(address, pieces);
  return moved.error == EAGAIN ? Moved{0, ENOBUFS} : moved;
}

RawIp::Moved RawIp::receive(Pieces pieces) {
  const ssize_t received = receive_datagram(receiver_.get(), nullptr, pieces);
  if (received < 0) return {0, errno};
  return size_t(received) > size_of(pieces) ? Moved{0, EMSGSIZE} : Moved{size_t(received), 0};
}

}  // namespace qvx

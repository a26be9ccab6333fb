/*
 * Fills a loopback TCP connection that nobody reads and sets SO_LINGER on it, so that closing the
 * last copy of the sending end blocks for up to kLingers.
 */
#include "support/slow_descriptor.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cstring>

namespace qvx {

SlowDescriptor::SlowDescriptor() {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  const UniqueFd listener(::socket(AF_INET, SOCK_STREAM, 0));
  descriptor_ = UniqueFd(::socket(AF_INET, SOCK_STREAM, 0));
  // The port is left at 0 for the kernel to choose; getsockname() then writes it into `address`,
  // where connect() needs it.
  EXPECT_TRUE(::bind(listener.get(), any, size) == 0 && ::listen(listener.get(), 1) == 0 &&
              ::getsockname(listener.get(), any, &size) == 0 && ::connect(descriptor_.get(), any, size) == 0);
  reader_ = UniqueFd(::accept(listener.get(), nullptr, nullptr));
  // Sending stops when the buffers of both ends are full, since `reader_` is never read.
  const char unread[65536] = {};
  while (::send(descriptor_.get(), unread, sizeof unread, MSG_DONTWAIT) > 0) continue;
  const linger long_time{1, int(kLingers.count())};
  EXPECT_EQ(::setsockopt(descriptor_.get(), SOL_SOCKET, SO_LINGER, &long_time, sizeof long_time), 0);
}

bool SlowDescriptor::send_over(int socket) {
  char byte = 0;
  iovec bytes{&byte, 1};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr message{};
  message.msg_iov = &bytes;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  cmsghdr* const rights = CMSG_FIRSTHDR(&message);
  rights->cmsg_level = SOL_SOCKET;
  rights->cmsg_type = SCM_RIGHTS;
  rights->cmsg_len = CMSG_LEN(sizeof(int));
  const int descriptor = descriptor_.get();
  std::memcpy(CMSG_DATA(rights), &descriptor, sizeof descriptor);
  if (::sendmsg(socket, &message, MSG_NOSIGNAL) != 1) return false;
  // The message in flight holds a reference of its own, so this close isn't the last one and
  // doesn't linger.
  descriptor_.reset();
  return true;
}

}  // namespace qvx

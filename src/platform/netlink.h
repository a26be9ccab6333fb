#pragma once

#include <linux/netlink.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdint>

#include "platform/error.h"
#include "platform/unique_fd.h"

namespace qvx {

/// A question to one of the kernel's netlink services, and the first message of its answer.
template <class Body>
struct NetlinkQuestion {
  NetlinkQuestion(uint16_t type, const Body& body) : body(body) {
    header.nlmsg_len = sizeof header + sizeof body;
    header.nlmsg_type = type;
    header.nlmsg_flags = NLM_F_REQUEST;
  }

  /// Answers errno when the service refuses; throws when it cannot be asked. A change needs NLM_F_ACK, else
  /// nothing answers when it was made.
  int ask(int service) {
    const UniqueFd netlink(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, service));
    if (!netlink || ::send(netlink.get(), this, header.nlmsg_len, 0) < 0) throw_system_error("netlink");
    const ssize_t size = ::recv(netlink.get(), answer, sizeof answer, 0);
    if (size < 0) throw_system_error("netlink");
    const auto* const first = reinterpret_cast<const nlmsghdr*>(answer);
    if (!NLMSG_OK(first, size_t(size))) throw_system_error("netlink", EBADMSG);
    return first->nlmsg_type == NLMSG_ERROR ? -answered<nlmsgerr>().error : 0;
  }

  template <class Answer>
  const Answer& answered() const {
    return *reinterpret_cast<const Answer*>(answer + NLMSG_HDRLEN);
  }

  nlmsghdr header{};
  Body body;
  alignas(nlmsghdr) char answer[4096];
};

}  // namespace qvx

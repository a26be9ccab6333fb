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

  /// Asks for a whole table, and hands each row to `take`. Says no when the table has changed meanwhile: some
  /// rows may have been left out then, or come twice.
  template <class Take>
  [[nodiscard]] bool ask_for_table(int service, const Take& take) {
    header.nlmsg_flags |= NLM_F_DUMP;
    const UniqueFd netlink(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, service));
    if (!netlink || ::send(netlink.get(), this, header.nlmsg_len, 0) < 0) throw_system_error("netlink");
    alignas(nlmsghdr) char rows[32768];
    for (;;) {
      ssize_t size = ::recv(netlink.get(), rows, sizeof rows, 0);
      if (size < 0) throw_system_error("netlink");
      for (auto* row = reinterpret_cast<nlmsghdr*>(rows); NLMSG_OK(row, size); row = NLMSG_NEXT(row, size)) {
        if (row->nlmsg_flags & NLM_F_DUMP_INTR) return false;
        if (row->nlmsg_type == NLMSG_DONE) return true;
        if (row->nlmsg_type == NLMSG_ERROR)
          throw_system_error("netlink", -static_cast<const nlmsgerr*>(NLMSG_DATA(row))->error);
        take(*row);
      }
    }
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

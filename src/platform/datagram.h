#pragma once

#include <netinet/in.h>

#include <optional>
#include <span>
#include <string_view>

#include "platform/clock.h"
#include "platform/socket.h"

namespace qvx {

/// An address of this host, and the interface that has it.
struct Origin {
  in_addr address;
  int interface;
};

/// Nothing when the host has no such address.
std::optional<Origin> origin_at(in_addr address);

/// Sends a datagram from the given address through its interface, whatever way the routes would choose. An
/// address of this host is reached over no interface but `lo`. Returns 0 or errno.
int send_datagram(const Socket& socket, std::string_view bytes, const sockaddr_in& to, const Origin& from);

struct Datagram {
  std::string_view bytes;  // in the caller's buffer; what did not fit is gone
  sockaddr_in sender;
};

/// Waits for the next datagram; nothing when the time is over.
std::optional<Datagram> receive_datagram(const Socket& socket, std::span<char> buffer, Deadline deadline);

}  // namespace qvx

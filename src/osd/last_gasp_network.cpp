/*
 * Broadcasts a record as UDP datagrams over one IPv4 socket. `prepare` must run first: it gathers
 * the broadcast addresses into a fixed array, opens the socket and marks it. `send` then only
 * walks that array. Both `send` and `close` ask the mark whether the descriptor number still
 * stands for that socket.
 */
#include "osd/last_gasp_network.h"

#include <net/if.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>

#include "platform/interfaces.h"

namespace qvx {
namespace {

// A failure gives an empty list, which `prepare` turns into the general broadcast address instead
// of giving up.
std::vector<Interface> known_interfaces() try { return interfaces(); } catch (const std::system_error&) {
  return {};
} catch (const std::bad_alloc&) {
  return {};
}

UniqueFd open_socket() { return UniqueFd(::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)); }

bool allow_broadcast(const UniqueFd& socket) {
  const int yes = 1;
  return ::setsockopt(socket.get(), SOL_SOCKET, SO_BROADCAST, &yes, sizeof yes) == 0;
}

}  // namespace

bool LastGaspNetwork::prepare(uint16_t port, ErrorLines& complaints) {
  port_ = port;
  for (const Interface& interface : known_interfaces()) {
    // Loopback is in the mask so that it can rule an interface out: up, broadcast and loopback
    // together differ from the two flags wanted.
    const uint32_t kinds = interface.flags & (IFF_UP | IFF_BROADCAST | IFF_LOOPBACK);
    if (kinds != (IFF_UP | IFF_BROADCAST)) continue;
    for (const InterfaceAddress& address : interface.addresses) add(address.broadcast);
  }
  if (count_ == 0) add({INADDR_BROADCAST});

  socket_ = open_socket();
  if (!socket_) {
    complaints.add("Last Gasp network socket failed with socket error code %d (%s) \n", errno,
                   ::strerrordesc_np(errno));
  } else if (!allow_broadcast(socket_)) {
    complaints.add("Last Gasp network setsockopt failed with socket error code %d (%s) \n", errno,
                   ::strerrordesc_np(errno));
    socket_.reset();
  }
  mark_ = FileMark(socket_.get());
  return is_ready();
}

size_t LastGaspNetwork::send(const char* record, size_t size) {
  // A daemon may have closed the socket with all its descriptors, and have another under its number.
  const bool is_open = mark_.is_on(socket_.get());
  // Owns the replacement for this call alone; it is closed on return, and `socket_` stays as it
  // was.
  const UniqueFd anew = is_open ? UniqueFd() : open_socket();
  if (anew) allow_broadcast(anew);
  const int socket = is_open ? socket_.get() : anew.get();
  size_t reached = 0;
  for (size_t i = 0; i < count_; ++i) {
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_port = htons(port_);
    to.sin_addr = addresses_[i];
    const ssize_t sent = ::sendto(socket, record, size, 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
    // Counts datagrams that the local system took in full; nobody confirms that they arrived. An
    // error gives -1 and isn't counted.
    reached += sent == ssize_t(size);
  }
  return reached;
}

void LastGaspNetwork::close(ErrorLines& complaints) {
  // Released first, so that `socket_` can't later close a number that by now belongs to something
  // else.
  const int socket = socket_.release();
  if (!mark_.is_on(socket) || ::close(socket) == 0) return;
  complaints.add("Last Gasp network termination closesocket failed with socket error code %d (%s)\n", errno,
                 ::strerrordesc_np(errno));
}

void LastGaspNetwork::add(in_addr address) {
  const auto is_same = [&](in_addr known) { return known.s_addr == address.s_addr; };
  // A full array drops further addresses silently. Two interfaces on one network share an address,
  // which gets one datagram.
  if (count_ == addresses_.size() || std::any_of(addresses_.data(), addresses_.data() + count_, is_same)) {
    return;
  }
  addresses_[count_++] = address;
}

}  // namespace qvx

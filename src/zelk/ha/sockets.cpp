#include "zelk/ha/sockets.h"

#include <arpa/inet.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <system_error>

#include "net/address.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {
namespace {

constexpr int kRoom = 4 << 20;     ///< bytes: a peer may send a whole window at once
constexpr size_t kMostPlaces = 5;  ///< where peers meet that nobody knows: groups, and the broadcast address
constexpr int kMostAtOnce = 64;    ///< datagrams of a socket, before the others and the clock have their turn

// Sockets are named by that of their interface and their place in it; the interface's own has 0.
constexpr uint64_t number_of(LocalId local, size_t place) { return uint64_t(local) << 8 | place; }

sockaddr_in to_socket(const Address& address) {
  sockaddr_in result{};
  result.sin_family = AF_INET;
  result.sin_port = address.port;
  std::memcpy(&result.sin_addr, address.address, sizeof result.sin_addr);
  return result;
}

Address to_address(const sockaddr_in& address) {
  Address result{};
  result.type = CLSINET_IPV4;
  result.port = address.sin_port;
  std::memcpy(result.address, &address.sin_addr, sizeof address.sin_addr);
  return result;
}

/// Hears what is sent to everyone; a socket at the interface's own address would not. Nothing when somebody
/// else has taken the place, which any user can, or when the network has no such address.
std::optional<Socket> listener_at(const Address& place, const sockaddr_in& interface) try {
  Socket socket = Socket::open(SOCK_DGRAM);
  socket.set_option(SOL_SOCKET, SO_REUSEADDR, 1);
  socket.make_room(kRoom);
  socket.bind(to_socket(place));
  if (is_group(place)) socket.join(to_socket(place).sin_addr, interface.sin_addr);
  return socket;
} catch (const std::system_error& error) {
  if (error.code().value() != EADDRINUSE && error.code().value() != EADDRNOTAVAIL) throw;
  return std::nullopt;
}

}  // namespace

std::vector<Address> InterfaceSockets::meeting_places(const Work& work, const Interface& what) const {
  std::vector<Address> places = gathering_.groups;
  Address broadcast;
  if (gathering_.uses_broadcast && places.size() >= kMostPlaces) {
    constexpr uint32_t kFlags = 0x1841;  // of this host, found by multicast and broadcast
    ZELK_TRACE(work, kFieldHa, 2, "skipping creation of interface idx %u, ip '%s', flags 0x%x",
               unsigned(places.size()), net::to_text(what.address).c_str(), kFlags);
  } else if (gathering_.uses_broadcast) {
    if (clsinet_CalculateBroadcastAddr(&broadcast, &what.address, &what.mask) != clsretSuccess)
      throw std::system_error(EADDRNOTAVAIL, std::generic_category(), "broadcast address");
    places.push_back(broadcast);
  }
  for (Address& place : places) place.port = htons(kMeetingPort);
  return places;
}

InterfaceSockets::Sockets InterfaceSockets::make(const Work& work, const Interface& what,
                                                 Outside::Sockets& addresses) const {
  const sockaddr_in own = to_socket(what.address);
  Socket socket = Socket::open(SOCK_DGRAM);
  socket.make_room(kRoom);
  socket.set_option(SOL_SOCKET, SO_BROADCAST, 1);
  socket.set_option(IPPROTO_IP, IP_MULTICAST_IF, int(own.sin_addr.s_addr));
  socket.bind({AF_INET, 0, own.sin_addr, {}});
  addresses.address = to_address(socket.local_address());
  Sockets sockets{PacketSocket(std::move(socket)), {}};
  addresses.everyone = meeting_places(work, what);
  for (const Address& place : addresses.everyone) {
    if (auto listener = listener_at(place, own)) {
      sockets.everyone.emplace_back(std::move(*listener));
    } else {
      ZELK_TRACE(work, kFieldHa, 2, "interface '%s' can't hear '%s'", net::to_text(what.address).c_str(),
                 net::to_text(place).c_str());
    }
  }
  if (sockets.everyone.empty() && !addresses.everyone.empty())
    throw std::system_error(EADDRINUSE, std::generic_category(), "no place to meet peers");
  return sockets;
}

std::optional<Outside::Sockets> InterfaceSockets::open(const Work& work, LocalId local,
                                                       const Interface& what) try {
  if (what.address.type != CLSINET_IPV4)
    throw std::system_error(EAFNOSUPPORT, std::generic_category(), "interface");
  Outside::Sockets addresses;
  Sockets sockets = make(work, what, addresses);
  poller_->watch(sockets.own.fd(), number_of(local, 0), true, false);
  for (size_t i = 0; i < sockets.everyone.size(); ++i)
    poller_->watch(sockets.everyone[i].fd(), number_of(local, i + 1), true, false);
  const LayerLock lock;
  sockets_.emplace(local, std::move(sockets));
  return addresses;
} catch (const std::system_error& error) {
  ZELK_TRACE(work, kFieldHa, 2, "no sockets for interface '%s': %s", net::to_text(what.address).c_str(),
             error.what());
  return std::nullopt;
}

void InterfaceSockets::close(LocalId local) {
  const LayerLock lock;
  sockets_.erase(local);
}

bool InterfaceSockets::send(LocalId local, const Address& to, std::string_view header,
                            std::string_view body) {
  return sockets_.at(local).own.send(to_socket(to), header, body);
}

void InterfaceSockets::flush() {
  for (auto& [local, sockets] : sockets_) sockets.own.flush();
}

PacketSocket* InterfaceSockets::socket_at(uint64_t number) {
  const auto found = sockets_.find(LocalId(number >> 8));
  if (found == sockets_.end()) return nullptr;  // closed since the wait
  const size_t place = number & 0xff;
  return place == 0 ? &found->second.own : &found->second.everyone.at(place - 1);
}

void InterfaceSockets::receive(Deadline deadline, const Receiver& receiver) {
  std::array<Poller::Event, 32> events;
  const size_t count = poller_->wait(events, deadline);
  for (size_t i = 0; i < count; ++i) {
    for (int datagrams = 0; datagrams < kMostAtOnce;) {
      PacketSocket* const socket = socket_at(events[i].number);
      if (!socket) break;
      const PacketSocket::Received received = socket->receive(buffer_);
      if (!received.packets.data()) break;
      const Address sender = to_address(received.sender);
      size_t begin = 0;
      do {
        receiver(received.packets.substr(begin, received.each), LocalId(events[i].number >> 8), sender);
        begin += received.each;
        ++datagrams;
      } while (begin < received.packets.size());
    }
  }
}

}  // namespace qvx::zelk::ha

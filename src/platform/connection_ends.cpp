#include "platform/connection_ends.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <cstddef>

#include "platform/random.h"
#include "platform/tcp_end.h"
#include "platform/text.h"
#include "platform/wire.h"

#ifndef SO_NETNS_COOKIE
#define SO_NETNS_COOKIE 71
#endif

namespace qvx {
namespace {

constexpr size_t kNoName = offsetof(sockaddr_un, sun_path);

template <class Ask>
std::string end_of(int socket, const Ask& ask) {
  sockaddr_storage end{};
  socklen_t size = sizeof end;
  const bool has_name = ask(socket, reinterpret_cast<sockaddr*>(&end), &size) == 0 && size > kNoName;
  if (!has_name) return format("%016llx", random_number<unsigned long long>());
  if (end.ss_family == AF_UNIX) return std::string(reinterpret_cast<const char*>(&end), size);
  const TcpEnd tcp(end);
  WireWriter name;
  name.number<uint16_t>(tcp.family)
      .number<uint16_t>(tcp.port)
      .bytes({reinterpret_cast<const char*>(tcp.address), sizeof tcp.address});
  if (tcp.link != 0) name.number<uint32_t>(tcp.link);
  return name.take();
}

}  // namespace

ConnectionEnds::ConnectionEnds(int socket)
    : own_(end_of(socket, ::getsockname)), peers_(end_of(socket, ::getpeername)) {
  // A local connection has the namespace of who connected, for both sides.
  socklen_t size = sizeof network_;
  ::getsockopt(socket, SOL_SOCKET, SO_NETNS_COOKIE, &network_, &size);
}

ConnectionEnds ConnectionEnds::seen_from_there() const {
  ConnectionEnds there = *this;
  there.own_.swap(there.peers_);
  return there;
}

std::string ConnectionEnds::bytes() const {
  return WireWriter()
      .number<uint64_t>(network_)
      .number<uint32_t>(uint32_t(own_.size()))
      .bytes(own_)
      .bytes(peers_)
      .take();
}

void name_end(int socket) {
  sockaddr_un name{.sun_family = AF_UNIX, .sun_path = ""};
  const std::string text = format("qvx-%016llx", random_number<unsigned long long>());
  text.copy(name.sun_path + 1, text.size());
  ::bind(socket, reinterpret_cast<const sockaddr*>(&name), socklen_t(kNoName + 1 + text.size()));
}

}  // namespace qvx

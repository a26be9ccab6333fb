#include "platform/stream.h"

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <memory>

#include "platform/error.h"
#include "platform/look_up.h"
#include "platform/tcp.h"

namespace qvx {
namespace {

constexpr int kBacklog = 500;

/// IPv4 addresses of a name that has both kinds, so that clients and servers on one host meet. Who can't be
/// asked is not asked twice: that may take long.
std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> resolve(const Endpoint& endpoint, int flags) {
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_STREAM;
  wanted.ai_flags = flags | AI_NUMERICSERV;
  const std::string port = std::to_string(endpoint.port);
  for (const int family : {AF_INET, AF_UNSPEC}) {
    wanted.ai_family = family;
    addrinfo* found = nullptr;
    const LookUp call;
    const int error = ::getaddrinfo(endpoint.host.c_str(), port.c_str(), &wanted, &found);
    if (error == 0) return {found, &::freeaddrinfo};
    if (error != EAI_NONAME && error != EAI_NODATA && error != EAI_ADDRFAMILY) break;
  }
  throw_system_error("host name", EHOSTUNREACH);
}

Endpoint endpoint_of(int fd, int (*ask)(int, sockaddr*, socklen_t*)) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  char host[NI_MAXHOST], port[NI_MAXSERV];
  if (ask(fd, reinterpret_cast<sockaddr*>(&address), &size) < 0) throw_system_error("address of a stream");
  if (::getnameinfo(reinterpret_cast<sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
                    NI_NUMERICHOST | NI_NUMERICSERV) != 0) {
    throw_system_error("address of a stream", EINVAL);
  }
  return Endpoint::tcp(host, uint16_t(std::stoi(port)));
}

Stream::Moved moved(ssize_t result) {
  if (result < 0) return {0, errno};
  return {size_t(result), 0};
}

}  // namespace

Stream& Stream::operator=(Stream&& other) {
  socket_file_ = std::move(other.socket_file_);  // first: the old name must go before its socket does
  listening_ = std::move(other.listening_);
  fd_ = std::move(other.fd_);
  untried_ = std::move(other.untried_);
  endpoint_ = std::move(other.endpoint_);
  is_in_line_ = other.is_in_line_;
  return *this;
}

Stream Stream::connect(const Endpoint& to, Deadline deadline, bool& is_pending) {
  is_pending = false;
  if (to.is_local()) return connect_locally(to, deadline, is_pending);
  Stream stream;
  stream.untried_ = resolve(to, 0);
  if (const int error = stream.connect_to_next(is_pending)) throw_system_error("connect", error);
  return stream;
}

/// Goes through the addresses up to one that doesn't fail at once.
int Stream::connect_to_next(bool& is_pending) {
  int reason = EHOSTUNREACH;
  while (const auto address = untried_) {
    untried_ = {address, address->ai_next};
    fd_ = PeerSocket(UniqueFd(::socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)));
    if (!fd_) return errno;
    prepare_tcp(fd_.get());
    if (::connect(fd_.get(), address->ai_addr, address->ai_addrlen) == 0) return 0;
    reason = errno;
    is_pending = reason == EINPROGRESS;
    if (is_pending) return 0;
  }
  return reason;
}

std::optional<Stream> Stream::accept() {
  UniqueFd fd(::accept4(fd_.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
  if (!fd) {
    const bool is_gone = errno == EAGAIN || errno == ECONNABORTED || errno == EINTR;
    if (!is_gone) throw_system_error("accept");
    return std::nullopt;
  }
  if (endpoint_.is_local()) {
    set_local_room(fd.get());
    return Stream(PeerSocket::local(std::move(fd)), endpoint_);
  }
  return Stream(PeerSocket(std::move(fd)), endpoint_);
}

int Stream::finish_connect(bool& is_pending) {
  is_pending = false;
  if (endpoint_.is_local()) return connect_locally_again(is_pending);
  const int result = outcome_of_connect(fd_.get());
  return result != 0 && untried_ ? connect_to_next(is_pending) : result;
}

Stream::Moved Stream::send(const void* bytes, size_t size) {
  const iovec piece{const_cast<void*>(bytes), size};
  return send({&piece, 1});
}

Stream::Moved Stream::send(Pieces pieces) { return moved(send_pieces(fd_.get(), pieces)); }

Stream::Moved Stream::receive(void* bytes, size_t size) {
  const iovec piece{bytes, size};
  return receive({&piece, 1});
}

Stream::Moved Stream::receive(Pieces pieces) { return moved(fd_.receive(pieces)); }

void Stream::shut_down(const Guest& guest) {
  socket_file_.remove();
  fd_.shut_down(guest);
}

Endpoint Stream::local_end() const {
  return endpoint_.is_local() ? endpoint_ : endpoint_of(fd_.get(), ::getsockname);
}

Endpoint Stream::peers_end() const {
  return endpoint_.is_local() ? endpoint_ : endpoint_of(fd_.get(), ::getpeername);
}

Stream Stream::listen(const Endpoint& at) {
  if (at.is_local()) return listen_locally(at);
  const auto addresses = resolve(at, AI_PASSIVE);
  const int on = 1;
  UniqueFd fd(::socket(addresses->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (fd) prepare_tcp(fd.get());
  if (!fd || ::setsockopt(fd.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) ||
      ::bind(fd.get(), addresses->ai_addr, addresses->ai_addrlen) || ::listen(fd.get(), kBacklog)) {
    throw_system_error("listen");
  }
  return Stream(PeerSocket(std::move(fd)), {});
}

}  // namespace qvx

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cstring>

#include "platform/error.h"
#include "platform/socket.h"
#include "platform/text.h"
#include "zelk/transport/rows.h"

namespace qvx::zelk {
namespace {

/// An option of a socket that callers may read and set.
struct Option {
  const char* name;
  int level, number;
};
constexpr Option kOptions[] = {
    {"nodelay", IPPROTO_TCP, TCP_NODELAY},
    {"reuse", SOL_SOCKET, SO_REUSEADDR},
    {"ttl", IPPROTO_IP, IP_TTL},
};

std::string address_text(const OsAddress& address) {
  char host[INET_ADDRSTRLEN] = "";
  ::inet_ntop(AF_INET, &address.ip.sin_addr, host, sizeof host);
  const uint16_t port = ntohs(address.ip.sin_port);
  return port == 0 ? std::string(host) : format("%s:%u", host, port);
}

class TcpLine final : public Line {
 public:
  TcpLine() : TcpLine(Socket::open(SOCK_STREAM)) {}
  explicit TcpLine(Socket socket) : socket_(std::move(socket)) {
    // Clients send a header and a body in two calls: without this an answer takes 40 ms.
    socket_.set_option(IPPROTO_TCP, TCP_NODELAY, 1);
  }

  int fd() const override { return socket_.fd(); }

  void bind(const OsAddress& address) override {
    if (address.ip.sin_port != 0) socket_.set_option(SOL_SOCKET, SO_REUSEADDR, 1);
    socket_.bind(address.ip);
  }
  void listen() override { socket_.listen(int(most_waiting_)); }
  int connect(const OsAddress& address) override { return socket_.connect(address.ip); }
  int finish_connect() override { return socket_.pending_error(); }

  std::unique_ptr<Line> accept() override {
    auto accepted = socket_.accept();
    return accepted ? std::make_unique<TcpLine>(std::move(*accepted)) : nullptr;
  }

  Moved send(const void* bytes, size_t size) override { return socket_.send(bytes, size); }
  Moved receive(void* bytes, size_t size) override { return socket_.receive(bytes, size); }
  void shut_down() override { socket_.shut_down(); }
  OsAddress local_address() const override { return {socket_.local_address(), {}}; }
  OsAddress peer_address() const override { return {socket_.peer_address(), {}}; }
  std::string sender() const override { return address_text(peer_address()); }

  /// What the library sets for its own needs stays out of sight.
  uint32_t option(const char* name) const override {
    if (is(name, "maxconn")) return most_waiting_;
    if (is(name, "nodelay")) return no_delay_;
    if (is(name, "reuse")) return reuse_;
    const Option& known = find(name);
    return uint32_t(socket_.option(known.level, known.number));
  }
  void set_option(const char* name, uint32_t value) override {
    if (is(name, "maxconn")) {
      most_waiting_ = value;
      return;
    }
    if (is(name, "nodelay")) {
      no_delay_ = value;
      return;
    }
    if (is(name, "reuse")) reuse_ = value;
    const Option& known = find(name);
    socket_.set_option(known.level, known.number, int(value));
  }

 private:
  static bool is(const char* name, const char* other) { return !std::strcmp(name, other); }
  static const Option& find(const char* name) {
    for (const Option& option : kOptions) {
      if (is(name, option.name)) return option;
    }
    throw_system_error(name, ENOPROTOOPT);
  }

  Socket socket_;
  uint32_t most_waiting_ = INT32_MAX, no_delay_ = 0, reuse_ = 0;
};

/// "HOST:PORT", where both may be missing. Of a larger port the low 16 bits count.
OsAddress resolve(const std::string& text) {
  std::string_view port = text;
  const std::string host(take_field(port, ':'));
  OsAddress address;
  address.ip.sin_family = AF_INET;
  address.ip.sin_port = htons(uint16_t(std::strtoul(std::string(port).c_str(), nullptr, 10)));
  if (host.empty() || ::inet_pton(AF_INET, host.c_str(), &address.ip.sin_addr) == 1) return address;

  addrinfo wanted{};
  wanted.ai_family = AF_INET;
  wanted.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (::getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) throw_system_error("host name", ENXIO);
  address.ip.sin_addr = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
  ::freeaddrinfo(found);
  return address;
}

constexpr const char* kOptionNames[] = {"nodelay", "reuse", "ttl", "maxconn"};

}  // namespace

const Transport kTcp = {"tcp",
                        1,
                        0x1e1,
                        kOptionNames,
                        []() -> std::unique_ptr<Line> { return std::make_unique<TcpLine>(); },
                        resolve,
                        address_text};

}  // namespace qvx::zelk

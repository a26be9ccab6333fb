#include "platform/tcp.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstring>

#include "zelk/transport/ip.h"
#include "zelk/transport/rows.h"

namespace qvx::zelk {
namespace {

class TcpLine final : public Line {
 public:
  TcpLine() : TcpLine(Socket::open(SOCK_STREAM)) { prepare_tcp(socket_.fd()); }
  explicit TcpLine(Socket socket) : socket_(std::move(socket)) {}

  int fd() const override { return socket_.fd(); }

  /// A port that has only connections can be had again, also by a program that was just restarted. One that
  /// another endpoint is bound to can't, though the kernel would allow it until somebody listens there.
  void bind(const OsAddress& address) override {
    has_named_port_ = address.ip.sin_port != 0;
    try {
      return socket_.bind(address.ip);
    } catch (const std::system_error& failure) {
      if (failure.code().value() != EADDRINUSE) throw;
    }
    has_named_port_ ? leave_port_to_others() : will_connect();
    socket_.bind(address.ip);
    socket_.set_option(SOL_SOCKET, SO_REUSEADDR, int(reuse_));
  }

  /// The kernel chooses the port when it knows where to: then old connections to other places don't count,
  /// which may have used up all ports.
  void will_connect() override { socket_.set_option(IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, 1); }

  void listen() override {
    leave_port_to_others();
    socket_.listen(int(most_waiting_));
  }
  int connect(const OsAddress& address) override {
    if (has_named_port_) leave_port_to_others();
    return socket_.connect(address.ip);
  }
  int finish_connect() override { return outcome_of_connect(socket_.fd()); }

  std::unique_ptr<Line> accept() override {
    auto socket = socket_.accept();
    if (!socket) return nullptr;
    auto accepted = std::make_unique<TcpLine>(std::move(*socket));
    accepted->no_delay_ = no_delay_;  // the kernel hands a listener's options on
    accepted->reuse_ = reuse_;
    return accepted;
  }

  Moved send(Pieces pieces, const OsAddress*) override { return socket_.send(pieces); }
  Moved receive(Pieces pieces) override { return socket_.receive(pieces); }
  void shut_down(const Guest& guest) override { socket_.shut_down(guest); }
  OsAddress local_address() const override { return {socket_.local_address(), {}}; }
  OsAddress peer_address() const override { return {socket_.peer_address(), {}}; }

  /// What the library sets for its own needs stays out of sight.
  uint32_t option(const char* name) const override {
    if (is(name, "maxconn")) return most_waiting_;
    if (is(name, "nodelay")) return no_delay_;
    if (is(name, "reuse")) return reuse_;
    return socket_option(socket_, name);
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
    set_socket_option(socket_, name, value);
  }

 private:
  /// The kernel asks for that on both sides: of who binds, and of each connection that the port still has.
  void leave_port_to_others() { socket_.set_option(SOL_SOCKET, SO_REUSEADDR, 1); }

  static bool is(const char* name, const char* other) { return !std::strcmp(name, other); }

  Socket socket_;
  uint32_t most_waiting_ = INT32_MAX, no_delay_ = 0, reuse_ = 0;
  bool has_named_port_ = false;
};

constexpr const char* kOptionNames[] = {"nodelay", "reuse", "ttl", "maxconn"};

}  // namespace

const Transport kTcp = {"tcp",
                        1,
                        Transport::kConnections,
                        kOptionNames,
                        []() -> std::unique_ptr<Line> { return std::make_unique<TcpLine>(); },
                        resolve_host_and_port,
                        host_and_port};

}  // namespace qvx::zelk

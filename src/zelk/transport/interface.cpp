#include "platform/error.h"
#include "platform/raw_ip.h"
#include "platform/text.h"
#include "zelk/transport/interface_attributes.h"
#include "zelk/transport/ip.h"
#include "zelk/transport/rows.h"

// "inf": an interface of this host, "MAC:ADDRESS". Its addresses tell what is known of it; its endpoints
// carry IPv4 datagrams together with their headers.

namespace qvx::zelk {
namespace {

constexpr size_t kMostMac = 63;

class RawLine final : public Line {
 public:
  int fd() const override { return socket_.fd(); }
  void bind(const OsAddress& address) override {
    bound_ = address;
    if (address.name.empty()) bound_.ip.sin_addr = {};
    socket_.bind(bound_.ip.sin_addr);
  }

  Moved send(Pieces pieces, const OsAddress* to) override {
    return to ? socket_.send(pieces, to->ip.sin_addr) : Moved{0, EDESTADDRREQ};
  }
  Moved receive(Pieces pieces) override { return socket_.receive(pieces); }
  OsAddress sender() const override { return {}; }  // it stands in the datagram
  void shut_down(const Guest&) override { socket_.close(); }

  OsAddress local_address() const override { return bound_; }
  OsAddress peer_address() const override { throw_system_error("getpeername", ENOTCONN); }

  uint32_t option(const char* name) const override { return socket_option(socket_.sender(), name); }
  void set_option(const char* name, uint32_t value) override {
    set_socket_option(socket_.sender(), name, value);
  }

  // There are no connections.
  void listen() override {}
  int connect(const OsAddress&) override { return ENOSYS; }
  int finish_connect() override { return ENOSYS; }
  std::unique_ptr<Line> accept() override { throw_system_error("accept", ENOSYS); }

 private:
  RawIp socket_;
  OsAddress bound_;
};

OsAddress resolve(const std::string& text) {
  std::string_view host = text;
  const std::string_view mac = take_field(host, ':');
  if (mac.size() > kMostMac) throw_system_error("MAC address", EINVAL);
  OsAddress address{{}, std::string(mac)};
  address.ip.sin_family = AF_INET;
  if (!host.empty()) address.ip.sin_addr = resolve_host(std::string(host));
  return address;
}

std::string address_text(const OsAddress& address) {
  return address.ip.sin_addr.s_addr == 0 ? address.name : address.name + ":" + host_and_port(address);
}

}  // namespace

const Transport kInterface = {"inf",
                              4,
                              0,
                              {},
                              []() -> std::unique_ptr<Line> { return std::make_unique<RawLine>(); },
                              resolve,
                              address_text,
                              interface_attributes};

}  // namespace qvx::zelk

#include "zelk/transport/datagram_line.h"
#include "zelk/transport/rows.h"

// "udp", and "icmp": messages of that protocol, which callers build and read themselves.

namespace qvx::zelk {
namespace {

/// The kernel shows the protocol's number as a port, and no peer that has none.
class IcmpLine final : public DatagramLine {
 public:
  IcmpLine() : DatagramLine(Socket::open(SOCK_RAW, IPPROTO_ICMP)) {}
  OsAddress local_address() const override { return without_port(DatagramLine::local_address()); }
  OsAddress peer_address() const override { return peer_; }
  int connect(const OsAddress& address) override {
    peer_ = without_port(address);
    return DatagramLine::connect(peer_);
  }

 private:
  static OsAddress without_port(OsAddress address) {
    address.ip.sin_port = 0;
    return address;
  }

  OsAddress peer_;
};

constexpr const char* kOptionNames[] = {"reuse", "ttl", "broadcast"};

}  // namespace

const Transport kUdp = {
    "udp",
    2,
    0,
    kOptionNames,
    []() -> std::unique_ptr<Line> { return std::make_unique<DatagramLine>(Socket::open(SOCK_DGRAM)); },
    resolve_host_and_port,
    host_and_port};
const Transport kIcmp = {"icmp",
                         7,
                         0,
                         kOptionNames,
                         []() -> std::unique_ptr<Line> { return std::make_unique<IcmpLine>(); },
                         resolve_host_and_port,
                         host_and_port};

}  // namespace qvx::zelk

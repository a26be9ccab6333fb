// Leasing addresses from a DHCP server.

#include <arpa/inet.h>
#include <fcntl.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <string>

#include "base/exception_layer.h"
#include "net/dhcp_message.h"
#include "platform/datagram.h"
#include "platform/file_lock.h"
#include "platform/fork.h"
#include "platform/name_lookup.h"
#include "platform/regular_file.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "platform/whole_file.h"
#include "qvx/clsdhcp.h"
#include "qvx/clsk_thr.h"

using namespace qvx;
using namespace qvx::net;

namespace {

constexpr size_t kLongestIdentifier = 63;
constexpr int kMostForeignReplies = 50;

struct Failure {
  uint32_t status;
  const char* identifier;
  std::string text;
};

uint32_t record(const Failure& failure) {
  if (const StartedLayer layer; layer) {
    clskThrRecordPrintf("clsdhcp_clsk_err", nullptr, "clsdhcp_sendmessage", failure.identifier, "%s",
                        failure.text.c_str());
  }
  return failure.status;
}

Failure no_reply() { return {CLSDHCP_REFUSED, "(:CLSDH00009:)", "clsdhcp_sendmessage failed.\n"}; }

sockaddr_in address_at(in_addr address, uint32_t port) {
  sockaddr_in result{};
  result.sin_family = AF_INET;
  result.sin_addr = address;
  result.sin_port = htons(uint16_t(port));
  return result;
}

/// Which offer is taken at once. Others wait for a better one.
enum class Wanted {
  lease_here,     ///< one for the subnet of the local address
  own_lease_back  ///< one of an address that this host has: of several servers, the one that gave the lease
};

/// How long a usable offer waits for the wanted one: nobody knows how many servers there are.
constexpr std::chrono::seconds kTimeForOthers{1};

/// One message and what comes of it.
class Exchange {
 public:
  Exchange(const char* local_address, const char* destination, uint32_t server_port)
      : local_address_(local_address ? local_address : ""),
        origin_(origin(server_port)),
        socket_(open(server_port)),
        server_(server(destination, server_port)) {}

  void send(std::string_view message) {
    if (send_datagram(socket_, message, server_, origin_) != 0)
      throw Failure{CLSDHCP_NOT_SENT, "(:CLSDH00006:)", "zelkSend failed.\n"};
  }

  /// The answer to a message that was sent.
  std::string receive(std::string_view message, Deadline deadline, Wanted wanted) {
    const uint32_t transaction = DhcpReader(message).transaction();
    std::string fallback;
    bool has_usable = false;
    int foreign = 0;
    while (const auto datagram = next(deadline)) {
      std::string reply(datagram->bytes);
      reply.resize(CLSDHCP_MESSAGE_SIZE);
      const DhcpReader reader(reply);
      if (reader.transaction() != transaction) {
        if (++foreign <= kMostForeignReplies) continue;
        if (fallback.empty()) throw no_reply();
        return fallback;
      }
      if (!reader.is(DhcpKind::offer)) return reply;
      const Lease lease = reader.lease();
      const bool is_usable = is_local(lease, local_address_);
      if (wanted == Wanted::lease_here ? is_usable : origin_at({lease.address}).has_value()) return reply;
      if (has_usable) continue;
      if (is_usable) deadline = std::min(deadline, Deadline::after(kTimeForOthers));
      has_usable = is_usable;
      fallback = std::move(reply);
    }
    if (fallback.empty()) throw Failure{CLSDHCP_NO_ANSWER, "(:CLSDH00007:)", "zelkWait failed.\n"};
    return fallback;
  }

 private:
  static Failure no_socket(const char* identifier, uint32_t server_port) {
    return {CLSDHCP_NO_SOCKET, identifier, format("zelkEndpoint Failed at Port %d\n", int(server_port))};
  }

  Origin origin(uint32_t server_port) const try {
    in_addr address;
    const bool is_address = ::inet_pton(AF_INET, local_address_, &address) == 1;
    const auto origin = is_address ? origin_at(address) : std::nullopt;
    if (!origin) throw no_socket("(:CLSDH00003:)", server_port);
    return *origin;
  } catch (const std::system_error&) {
    throw no_socket("(:CLSDH00003:)", server_port);
  }

  /// Answers come by broadcast or to the local address, so the socket takes both.
  static Socket open(uint32_t server_port) try {
    if (server_port == 0 || server_port >= 0xFFFF) throw no_socket("(:CLSDH00002:)", server_port);
    Socket socket = Socket::open(SOCK_DGRAM);
    socket.set_option(SOL_SOCKET, SO_REUSEADDR, 1);
    socket.set_option(SOL_SOCKET, SO_BROADCAST, 1);
    socket.bind(address_at({INADDR_ANY}, server_port + 1));
    return socket;
  } catch (const std::system_error&) {
    throw no_socket("(:CLSDH00002:)", server_port);
  }

  static sockaddr_in server(const char* destination, uint32_t port) {
    const NameLookup lookup(destination ? destination : "", AF_INET);
    if (lookup.error != 0) throw Failure{CLSDHCP_UNKNOWN_ADDRESS, "(:CLSDH00005:)", "zelkResolve failed.\n"};
    in_addr address;
    std::memcpy(&address, lookup.addresses.at(0).bytes.data(), sizeof address);
    return address_at(address, port);
  }

  std::optional<Datagram> next(Deadline deadline) try {
    return deadline.passed() ? std::nullopt : receive_datagram(socket_, buffer_, deadline);
  } catch (const std::system_error&) {
    return std::nullopt;
  }

  const char* const local_address_;
  const Origin origin_;
  Socket socket_;
  const sockaddr_in server_;
  std::array<char, CLSDHCP_MESSAGE_SIZE> buffer_;
};

/// What exchanges leave for the next one.
class Patience {
 public:
  std::unique_lock<std::mutex> lock() { return std::unique_lock(mutex_); }

  /// How long the exchange that begins waits for its answer.
  std::chrono::milliseconds start() {
    constexpr uint32_t kMost = 20;
    return std::chrono::milliseconds(5000 + 500 * std::min(failures_++, kMost));
  }
  void note_silence() { ++failures_; }
  void succeed() { failures_ = 0; }

 private:
  std::mutex mutex_;
  uint32_t failures_ = 0;
};

constinit Patience patience;

/// An exchange may take long, so forks don't wait for it.
const bool learns_of_forks = ::pthread_atfork(nullptr, nullptr, [] { leave_to_parent(patience); }) == 0;

/// The kernel gives an answer to only one of the programs that wait at the same port, so they take turns. Who
/// waits for a silent server holds up the others for a moment only: what comes then is theirs.
FileLock take_turn() try {
  const std::string path = made_state_dir() + "/dhcp";
  UniqueFd file = open_regular_file(AT_FDCWD, path.c_str(), O_RDWR | O_CREAT, 0600);
  if (!file) return {};
  return FileLock::lock_until(Deadline::after(std::chrono::seconds(1)), std::move(file));
} catch (const std::system_error&) {
  return {};  // without a state directory there is nobody else
}

/// A client of one server, as the exported functions name it.
struct Client {
  const char* identifier;
  uint32_t server_port;
  const char* local_address;
  const char* destination;

  /// The answer to a message.
  std::string exchange(std::string_view message, const char* to, Wanted wanted = Wanted::lease_here) const {
    const auto lock = patience.lock();
    const auto wait = patience.start();
    const FileLock turn = take_turn();
    try {
      Exchange exchange(local_address, to, server_port);
      exchange.send(message);
      std::string reply = exchange.receive(message, Deadline::after(wait), wanted);
      patience.succeed();
      return reply;
    } catch (const Failure& failure) {
      if (failure.status == CLSDHCP_NO_ANSWER) patience.note_silence();
      throw;
    }
  }

  /// Runs `talk` with the server itself or, when that fails, with the destination that the caller gave.
  template <class Talk>
  void reach(uint32_t server, Talk talk) const {
    if (server == 0) return talk(destination);  // the offer names none
    char address[INET_ADDRSTRLEN];
    clsdhcp_translate_address(server, address);
    try {
      talk(address);
    } catch (const Failure& failure) {
      record(failure);
      talk(destination);
    }
  }

  Lease discover(Wanted wanted) const {
    const std::string reply = exchange(discover_message(identifier), destination, wanted);
    const DhcpReader reader(reply);
    if (!reader.is(DhcpKind::offer)) throw no_reply();
    return reader.lease();
  }

  /// Asks the server that made an offer for the lease.
  uint32_t ask(const Lease& lease, const std::string& message) const {
    std::string reply;
    reach(lease.server, [&](const char* address) { reply = exchange(message, address); });
    return DhcpReader(reply).is(DhcpKind::acknowledgement) ? CLSDHCP_DONE : CLSDHCP_REFUSED;
  }

  /// Servers don't answer that.
  uint32_t release(const Lease& lease) const {
    const std::string message = release_message(identifier, lease);
    reach(lease.server, [&](const char* address) {
      const auto lock = patience.lock();
      const FileLock turn = take_turn();  // its socket could get another program's answer
      Exchange(local_address, address, server_port).send(message);
    });
    return CLSDHCP_DONE;
  }
};

/// The address that an identifier has leased. Whoever renews the lease may be another process. Without a
/// state directory there is none.
class LeasedAddress {
 public:
  explicit LeasedAddress(const char* identifier) : name_("lease_" + file_name(identifier)) {}

  in_addr get() const try {
    in_addr address{};
    ::inet_pton(AF_INET, read_whole_file(state_dir() + "/" + name_, INET_ADDRSTRLEN).c_str(), &address);
    return address;
  } catch (const std::system_error&) {
    return {};
  }

  void set(uint32_t address) const try {
    char text[INET_ADDRSTRLEN];
    clsdhcp_translate_address(address, text);
    write_whole_file(made_state_dir() + "/" + name_, text);
  } catch (const std::system_error&) {
  }

 private:
  const std::string name_;
};

/// Runs the body of an exported function.
template <class Body>
uint32_t answer(Body body) {
  try {
    return body();
  } catch (const Failure& failure) {
    return record(failure);
  } catch (const std::system_error&) {
    return record({CLSDHCP_NO_SOCKET, "(:CLSDH00003:)", "zelkEndpoint Failed.\n"});
  } catch (const std::bad_alloc&) {
    return CLSDHCP_NO_MEMORY;
  }
}

bool is_identifier(const char* text) { return text && std::strlen(text) <= kLongestIdentifier; }

std::string with_hyphens(std::string text) {
  std::ranges::replace(text, '_', '-');
  return text;
}

/// "qvx.node_1.vip" names the resource "node-1"; other names are taken whole.
std::string resource_part(std::string_view name) {
  constexpr std::string_view kPrefix = "qvx.";
  if (!name.starts_with(kPrefix)) return std::string(name);
  name.remove_prefix(kPrefix.size());
  return with_hyphens(std::string(name.substr(0, name.find('.'))));
}

}  // namespace

uint32_t clsdhcp_discover(const char* identifier, uint32_t server_port, const char* local_address,
                          const char* destination, uint32_t* address, uint32_t* server, uint32_t* subnet_mask,
                          uint32_t* lease_time) {
  if (!is_identifier(identifier) || !address || !server || !subnet_mask || !lease_time)
    return CLSDHCP_REFUSED;
  return answer([&]() -> uint32_t {
    const Lease lease =
        Client{identifier, server_port, local_address, destination}.discover(Wanted::lease_here);
    *address = lease.address, *server = lease.server;
    *subnet_mask = lease.subnet_mask, *lease_time = lease.time;
    return CLSDHCP_DONE;
  });
}

uint32_t clsdhcp_request(const char* identifier, uint32_t server_port, const char* local_address,
                         const char* destination, uint32_t* address, uint32_t* server, uint32_t* subnet_mask,
                         uint32_t* lease_time) {
  const uint32_t status = clsdhcp_discover(identifier, server_port, local_address, destination, address,
                                           server, subnet_mask, lease_time);
  if (status != CLSDHCP_DONE) return status;
  return answer([&] {
    const Lease lease{*address, *server, *subnet_mask, *lease_time};
    const Client client{identifier, server_port, local_address, destination};
    const uint32_t status = client.ask(lease, request_message(identifier, lease));
    if (status == CLSDHCP_DONE) LeasedAddress(identifier).set(lease.address);
    return status;
  });
}

uint32_t clsdhcp_renewlease(const char* identifier, uint32_t server_port, const char* local_address,
                            const char* destination) {
  if (!is_identifier(identifier)) return CLSDHCP_REFUSED;
  return answer([&] {
    const Client client{identifier, server_port, local_address, destination};
    const Lease lease = client.discover(Wanted::own_lease_back);
    // The server may have given the host's address to somebody else: the lease of another one is no renewal.
    if (!origin_at({lease.address}) && origin_at(LeasedAddress(identifier).get())) throw no_reply();
    return client.ask(lease, renew_message(identifier, lease));
  });
}

uint32_t clsdhcp_releaselease(const char* identifier, uint32_t server_port, const char* local_address,
                              const char* destination) {
  if (!is_identifier(identifier)) return CLSDHCP_REFUSED;
  return answer([&] {
    const Client client{identifier, server_port, local_address, destination};
    return client.release(client.discover(Wanted::own_lease_back));
  });
}

uint32_t clsdhcp_sendmessage(const void* message, const char* local_address, const char* destination,
                             uint32_t server_port, void* reply) {
  if (!message || !reply) return CLSDHCP_REFUSED;
  std::memset(reply, 0, CLSDHCP_MESSAGE_SIZE);
  return answer([&]() -> uint32_t {
    const std::string_view bytes(static_cast<const char*>(message), CLSDHCP_MESSAGE_SIZE);
    const std::string answer =
        Client{"", server_port, local_address, destination}.exchange(bytes, destination);
    std::memcpy(reply, answer.data(), answer.size());
    return CLSDHCP_DONE;
  });
}

uint32_t clsdhcp_generatecid(const char* cluster, const char* resource, const char* resource_type,
                             char* identifier) {
  if (!identifier) return CLSDHCP_REFUSED;
  std::memset(identifier, 0, kLongestIdentifier + 1);
  if (!resource || !resource_type) return CLSDHCP_REFUSED;
  return answer([&]() -> uint32_t {
    std::string text;
    if (!std::string_view(resource_type).starts_with("qvx.cluster_vip")) {
      if (!cluster || !*cluster) return CLSDHCP_REFUSED;
      text = with_hyphens(cluster) + "-";
    }
    text += resource_part(resource) + "-vip";
    if (text.size() > kLongestIdentifier) return CLSDHCP_REFUSED;
    text.copy(identifier, text.size());
    return CLSDHCP_DONE;
  });
}

uint32_t clsdhcp_translate_address(uint32_t address, char* text) {
  if (!text) return CLSDHCP_REFUSED;
  const in_addr bytes{address};
  ::inet_ntop(AF_INET, &bytes, text, INET_ADDRSTRLEN);
  return CLSDHCP_DONE;
}

uint32_t clsdhcp_translate_leasetime(uint32_t lease_time) { return ntohl(lease_time); }

/*
 * Plays the daemon's end of the Zelk connection for tests. ZelkdListener takes a client, and
 * ZelkdClient turns its messages into records and back, each behind a 24-byte header. Waiting goes
 * through wait(), which bounds each pause, so a peer that sends nothing leads to an empty record
 * or an exception instead of a hang.
 */
#include "support/zelk_daemon.h"

#include <arpa/inet.h>
#include <poll.h>

#include <stdexcept>

#include "platform/wire.h"

namespace qvx {
namespace {

constexpr int kPatience = 20000;  // milliseconds
constexpr size_t kRecord = 1032, kHeader = 24;

// False on a timeout and on an error of poll(). A hang-up makes it true as well, so that a reader
// goes on to receive() and finds the end.
bool wait(int fd, short events, int milliseconds) {
  pollfd watched{fd, events, 0};
  return ::poll(&watched, 1, milliseconds) == 1;
}

}  // namespace

ZelkdRecord::ZelkdRecord(uint32_t type) : bytes(kRecord, '\0') {
  set(kVersion, 1u).set(kLength, uint32_t(kRecord)).set(kType, type);
}

ZelkdRecord& ZelkdRecord::set_address(Place place, const std::string& text) {
  set(place, 1u);
  in_addr address{};
  if (::inet_pton(AF_INET, text.c_str(), &address) != 1) throw std::invalid_argument(text);
  return set(Place(place + 12), address.s_addr);
}

ZelkdRecord ZelkdRecord::reply(uint32_t type, uint32_t status) const {
  return ZelkdRecord(type).set(kCookie, get<uint64_t>(kCookie)).set(kStatus, status);
}

bool ZelkdClient::is_readable(int milliseconds) const { return wait(stream_.fd(), POLLIN, milliseconds); }

std::string ZelkdClient::read(size_t size) {
  std::string bytes(size, '\0');
  for (size_t filled = 0; filled < size;) {
    if (!is_readable(kPatience)) return {};
    const auto moved = stream_.receive(bytes.data() + filled, size - filled);
    // Readiness does not promise bytes, so this goes back to waiting, with a fresh 20 seconds.
    if (moved.error == EAGAIN) continue;
    if (moved.bytes == 0) return {};
    filled += moved.bytes;
  }
  return bytes;
}

ZelkdRecord ZelkdClient::read() {
  const std::string header = read(kHeader);
  if (header.empty()) return ZelkdRecord(std::string(kRecord, '\0'));
  WireReader reader(header);
  if (reader.bytes(8) != "zelkPKHD") throw std::runtime_error("no message");
  // The length in the header counts the header itself: 1056 leaves a record of 1032 bytes.
  return ZelkdRecord(read(reader.number<uint32_t>() - kHeader));
}

void ZelkdClient::write(const std::string& message) {
  WireWriter bytes;
  bytes.bytes("zelkPKHD").number<uint32_t>(uint32_t(kHeader + message.size()));
  bytes.number<uint32_t>(7).number<uint32_t>(1).number<uint32_t>(8).bytes(message);
  for (std::string_view rest = bytes.bytes(); !rest.empty();) {
    wait(stream_.fd(), POLLOUT, kPatience);
    const auto moved = stream_.send(rest.data(), rest.size());
    if (moved.error != 0 && moved.error != EAGAIN) return;  // the client has gone
    rest.remove_prefix(moved.bytes);
  }
}

ZelkdListener::ZelkdListener(const std::string& address)
    : stream_(Stream::listen(Endpoint::local("qvx_zelk_" + address.substr(address.find("://") + 3)))) {}

bool ZelkdListener::is_readable(int milliseconds) const { return wait(stream_.fd(), POLLIN, milliseconds); }

ZelkdClient ZelkdListener::accept() {
  for (;;) {
    if (!is_readable(kPatience)) throw std::runtime_error("nobody asks the daemon");
    if (auto stream = stream_.accept()) return ZelkdClient(std::move(*stream));
  }
}

}  // namespace qvx

// What a peer writes to an endpoint that carries messages: from the stream to the caller's receives.

#include <sys/socket.h>

#include <vector>

#include "platform/wire.h"
#include "qvx/clsc.h"
#include "zelk_listener.h"

namespace {

using namespace qvx;

/// Makes messages of the input, so that the fuzzer gets beyond their headers: each is told by the length of
/// what follows.
std::vector<std::string> messages_from(std::string_view input, bool is_clsc) {
  std::vector<std::string> messages;
  while (!input.empty()) {
    const std::string_view body = input.substr(1, uint8_t(input[0]));
    WireWriter message;
    if (is_clsc) {
      message.number<uint32_t>(uint32_t(body.size() + sizeof(clscmsghdr))).zeros(sizeof(clscmsghdr) - 4);
    } else {
      message.bytes("zelkPKHD").number<uint32_t>(uint32_t(body.size() + 24)).zeros(12);
    }
    messages.push_back(message.bytes(body).take());
    input.remove_prefix(1 + body.size());
  }
  return messages;
}

/// The next message; false at the end of the connection. With `room` it is taken in parts.
bool take(uint64_t endpoint, std::vector<char>& room, std::string& message) {
  void* place = room.empty() ? nullptr : room.data();
  uint32_t received = 0;
  if (zelkRecvSyncF(ZELK_HERE, endpoint, &place, uint32_t(room.size()), &received, nullptr, 0, 0))
    return false;
  message.assign(static_cast<char*>(place), received);
  if (room.empty()) zelkReleaseBufferF(ZELK_HERE, place, 0);
  return true;
}

}  // namespace

/// The first byte says which framing, whether the input stands for messages, and how they are taken; the
/// second one where their bytes are split.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  static const ZelkListener listeners[] = {{"ipc://fuzz", ZELK_FRAMED},
                                           {"ipc://clsc", ZELK_FRAMED | ZELK_CLSC_MESSAGES}};
  if (size < 2) return 0;
  const bool is_clsc = data[0] & 1, is_sound = data[0] & 2, has_room = data[0] & 4;
  const std::string_view input(data + 2, size - 2);
  const auto messages = is_sound ? messages_from(input, is_clsc) : std::vector{std::string(input)};
  std::string all, payload, taken, message;
  for (const std::string& next : messages) {
    all += next;
    payload += next.substr(std::min<size_t>(next.size(), is_clsc ? 0 : 24));
  }

  Stream peer = listeners[is_clsc].connect();
  uint64_t endpoint = 0;
  require(!zelkAcceptSyncF(ZELK_HERE, listeners[is_clsc].listener, &endpoint, 0));
  const size_t first = std::min<size_t>(uint8_t(data[1]), all.size());
  write(peer, std::string_view(all).substr(0, first));
  zelkreqinfo record;
  uint32_t count;
  zelkWaitF(ZELK_HERE, endpoint, &record, 1, &count, 0, ZELK_WAIT_PEEK);
  write(peer, std::string_view(all).substr(first));
  ::shutdown(peer.fd(), SHUT_WR);

  std::vector<char> room(has_room ? uint8_t(data[1]) + 1 : 0);
  while (take(endpoint, room, message)) taken += message;
  require(!is_sound || taken == payload);
  require(!zelkDestroyF(ZELK_HERE, endpoint, 0));
  return 0;
}

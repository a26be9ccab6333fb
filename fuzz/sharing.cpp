// What a peer writes on a connection that many endpoints share: who gets it, and who is opened or ended by
// it.

#include <sys/socket.h>

#include "platform/wire.h"
#include "zelk_listener.h"

namespace {

using namespace qvx;

/// Makes messages of the input, so that the fuzzer gets beyond their headers: each is told by four bytes for
/// id, sequence, flags and size of the payload, which follows.
std::string messages_from(std::string_view input) {
  std::string all;
  while (input.size() >= 4) {
    const std::string_view payload = input.substr(4, uint8_t(input[3]));
    const uint32_t length = uint32_t(payload.size()) + 28;
    WireWriter message;
    message.bytes("zelkPKHD").number<uint32_t>(length + 24).zeros(12);
    message.bytes("zelkMxHD").number<uint32_t>(length).number<uint32_t>(uint8_t(input[1]));
    message.number<uint16_t>(uint16_t(int8_t(input[0]))).zeros(6).number<uint32_t>(uint8_t(input[2]));
    all += message.bytes(payload).bytes();
    input.remove_prefix(4 + payload.size());
  }
  return all;
}

}  // namespace

/// The first byte says whether the input stands for messages; the second one where its bytes are split.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  static const ZelkListener listener("ipc://shared", ZELK_SHARED);
  if (size < 2) return 0;
  const std::string_view input(data + 2, size - 2);
  const std::string bytes = data[0] & 1 ? messages_from(input) : std::string(input);

  Stream peer = listener.connect();
  uint64_t first = 0, container = 0;
  require(!zelkAcceptSyncF(ZELK_HERE, listener.listener, &first, 0) &&
          !zelkContainerF(ZELK_HERE, listener.context, &container, 0) &&
          !zelkAssociateF(ZELK_HERE, container, first, 0));
  const size_t part = std::min<size_t>(uint8_t(data[1]), bytes.size());
  write(peer, std::string_view(bytes).substr(0, part));
  zelkreqinfo record;
  uint32_t count;
  zelkWaitF(ZELK_HERE, container, &record, 1, &count, 0, ZELK_WAIT_PEEK);
  write(peer, std::string_view(bytes).substr(part));
  ::shutdown(peer.fd(), SHUT_WR);

  // Every endpoint ends with the connection.
  for (int open = 1; open > 0;) {
    require(!zelkWaitF(ZELK_HERE, container, &record, 1, &count, ZELK_INFINITE, 0));
    open += settle(container, record);
  }
  zelkDestroyF(ZELK_HERE, container, 0);
  return 0;
}

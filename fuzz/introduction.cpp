// What a peer of the message layer writes to endpoints that share its connection: the first message,
// further handles, and the end.

#include <sys/socket.h>

#include "msg/frame.h"
#include "zelk_listener.h"

namespace {

using namespace qvx;

/// Makes messages of the input, so that the fuzzer gets beyond their headers: each is told by four bytes for
/// type, flags, handle and size of the body, which follows.
std::string messages_from(std::string_view input) {
  std::string all;
  while (input.size() >= 4) {
    const std::string_view body = input.substr(4, uint8_t(input[3]));
    clscmsghdr header = own_message(uint8_t(input[0]), uint16_t(uint8_t(input[1]) & 0x13));
    header.length += uint32_t(body.size());
    header.connection = uint16_t(int8_t(input[2]));
    all.append(reinterpret_cast<const char*>(&header), sizeof header).append(body);
    input.remove_prefix(4 + body.size());
  }
  return all;
}

/// Whether the endpoint has ended the connection. What it says is read away.
bool has_ended(Stream& peer) {
  char bytes[1000];
  for (;;) {
    const Stream::Moved moved = peer.receive(bytes, sizeof bytes);
    if (moved.bytes == 0) return moved.error != EAGAIN;
  }
}

}  // namespace

/// The first byte says whether the input stands for messages, and whether a right first one goes before them.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  static const ZelkListener listener("clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1))", ZELK_SHARED);
  if (size < 1) return 0;
  const std::string_view input(data + 1, size - 1);
  std::string bytes = data[0] & 1 ? messages_from(input) : std::string(input);
  if (data[0] & 2) bytes.insert(0, messages_from(std::string_view("\1\1\1\0", 4)));

  Stream peer = listener.connect();
  write(peer, bytes);
  ::shutdown(peer.fd(), SHUT_WR);

  uint64_t container = 0;
  require(!zelkContainerF(ZELK_HERE, listener.context, &container, 0) &&
          !zelkAssociateF(ZELK_HERE, container, listener.listener, 0));
  // Every endpoint ends with the connection.
  for (int open = 0; open > 0 || !has_ended(peer);) {
    zelkreqinfo record;
    uint32_t count;
    if (!zelkWaitF(ZELK_HERE, container, &record, 1, &count, 1, 0)) open += settle(container, record);
  }
  require(!zelkDissociateF(ZELK_HERE, listener.listener, 0) && !zelkDestroyF(ZELK_HERE, container, 0));
  return 0;
}

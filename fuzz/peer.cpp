// What a peer writes to a listening process: from the stream to the caller's messages, and into the
// handshake.

#include <sys/socket.h>

#include <cstdlib>

#include "msg/connection.h"
#include "platform/stream.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_server.h"

namespace {

using namespace qvx;

void be_silent(void*, const char*, ...) {}

/// A plain block that listens, so that one thread plays both ends.
class Server {
 public:
  Server() {
    clscctx* context;
    const bool listens = clscinit(nullptr, be_silent, &context, 1) == CLSC_DONE &&
                         clscugblmini(context, &block_, 0) == CLSC_DONE &&
                         clsclisten(block_, kAddress, nullptr, &listener_, 0) == CLSC_DONE;
    if (!listens) std::abort();
  }

  static Stream connect() {
    bool is_pending;
    return Stream::connect(*Endpoint::parse(kAddress), Deadline::never(), is_pending);
  }

  void look() const {
    clscselect(
        block_, [](clsccon*, uint32_t, clscugblm*, void*) {}, 0, 0, 0);
  }

  clsccon* answer(uint32_t flags) const {
    const bool asks = flags & CLSC_CON_AUTHENTICATE;
    char user[100];
    clsccon* connection;
    clscanswer(listener_, nullptr, &connection, asks ? "/fuzz" : nullptr, nullptr, asks ? user : nullptr,
               asks ? sizeof user : 0, 5, flags);
    return connection;
  }

  /// Whether a connection is left beside the listener.
  bool is_busy() const {
    const auto block = blocks().find(block_);
    const Lock lock = block->lock();
    return block->connections().size() > 1;
  }

 private:
  static constexpr const char* kAddress = "(ADDRESS=(PROTOCOL=IPC)(KEY=fuzz))";
  clscugblm* block_;
  clsccon* listener_;
};

void write(Stream& peer, std::string_view bytes) {
  if (!bytes.empty()) peer.send(bytes.data(), bytes.size());
}

/// Takes everything up to the end of the stream.
void empty(clsccon* connection, size_t most) {
  std::string message(most + sizeof(clscmsghdr), '\0');
  while (clscreceive(connection, message.data(), uint32_t(message.size()), 0, 0, CLSC_RECEIVE_BLOCK) == 0) {
  }
}

/// Makes messages of the input, so that the fuzzer gets beyond their lengths: each is told by four bytes for
/// type, flags, handle and size of the body, which follows.
std::string messages_from(std::string_view input) {
  std::string all;
  while (input.size() >= 4) {
    clscmsghdr header = own_message(uint8_t(input[0]), uint8_t(input[1]));
    header.connection = uint8_t(input[2]);
    const std::string_view body = input.substr(4, uint8_t(input[3]));
    header.length += uint32_t(body.size());
    all.append(reinterpret_cast<const char*>(&header), sizeof header).append(body);
    input.remove_prefix(4 + body.size());
  }
  return all;
}

}  // namespace

/// The first byte says whether the peer introduces itself, whether it is asked for its account and whether
/// the input stands for messages; the second one where its bytes are split.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  static const Server server;
  if (size < 2) return 0;
  const bool is_polite = data[0] & 1, is_asked = data[0] & 2, is_sound = data[0] & 4;
  const std::string_view input(data + 2, size - 2);
  std::string bytes = is_sound ? messages_from(input) : std::string(input);
  if (is_polite) bytes.insert(0, messages_from({"\1\1\1\0", 4}));

  Stream peer = Server::connect();
  const std::string_view all = bytes;
  const size_t first = std::min<size_t>(uint8_t(data[1]), all.size());
  write(peer, all.substr(0, first));
  server.look();
  server.look();
  write(peer, all.substr(first));
  ::shutdown(peer.fd(), SHUT_WR);

  std::vector<clsccon*> answered;
  for (int looks = 0; looks < 4; ++looks) {
    while (clsccon* const connection = server.answer(is_asked ? CLSC_CON_AUTHENTICATE : 0)) {
      answered.push_back(connection);
      empty(connection, all.size());
    }
  }
  for (clsccon* const connection : answered) clscdisc(connection);
  peer = Stream();
  while (server.is_busy()) server.look();
  return 0;
}

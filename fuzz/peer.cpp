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

/// A plain block that listens, so that one thread plays both ends.
class Server {
 public:
  Server() {
    char directory[] = "/tmp/fuzz-peer-XXXXXX";
    ::setenv("QVX_STATE_DIR", ::mkdtemp(directory), 1);
    clscctx* context;
    const auto be_silent = [](void*, const char*, ...) {};
    const bool listens = clscinit(nullptr, be_silent, &context, 1) == CLSC_DONE &&
                         clscugblmini(context, &block_, 0) == CLSC_DONE &&
                         clsclisten(block_, address_, nullptr, &listener_, 0) == CLSC_DONE;
    if (!listens) std::abort();
  }

  static Stream connect() {
    bool is_pending;
    return Stream::connect(*Endpoint::parse(address_), Deadline::never(), is_pending);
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
  static constexpr const char* address_ = "(ADDRESS=(PROTOCOL=IPC)(KEY=fuzz))";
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

}  // namespace

/// The first byte says whether the peer introduces itself and is asked for its account, and where its bytes
/// are split.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  static const Server server;
  if (size == 0) return 0;
  const auto form = uint8_t(data[0]);
  clscmsghdr hello = own_message(kConnectMessage, kFirstOfHandle);
  hello.connection = 1;
  std::string bytes(data + 1, size - 1);
  if (form & 1) bytes.insert(0, reinterpret_cast<const char*>(&hello), sizeof hello);

  Stream peer = Server::connect();
  const std::string_view all = bytes;
  const size_t first = std::min<size_t>(form >> 2, all.size());
  write(peer, all.substr(0, first));
  server.look();
  server.look();
  write(peer, all.substr(first));
  ::shutdown(peer.fd(), SHUT_WR);

  std::vector<clsccon*> answered;
  for (int looks = 0; looks < 4; ++looks) {
    while (clsccon* const connection = server.answer(form & 2 ? CLSC_CON_AUTHENTICATE : 0)) {
      answered.push_back(connection);
      empty(connection, all.size());
    }
  }
  for (clsccon* const connection : answered) clscdisc(connection);
  peer = Stream();
  while (server.is_busy()) server.look();
  return 0;
}

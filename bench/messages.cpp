// Round trips and throughput of the message layer, beside plain blocking sockets that carry the same bytes.

#include "exchange.h"
#include "qvx/clsc.h"
#include "qvx/clsc_server.h"

namespace {

// No load may exceed 1 MiB, the size of the buffer in carry(), and none may be smaller than the
// message header.
constexpr Load kLoads[] = {{"64 B round trips", 64, 20'000, true},
                           {"64 KiB one way", 65'536, 6'000, false},
                           {"1 MiB one way", 1 << 20, 400, false}};

/// One end of a connection of the message layer; the server tells its address through a pipe.
class LayerEnd {
 public:
  // Called on both sides at once: the server listens, sends its address and waits, while the
  // client reads the address and connects.
  LayerEnd(bool is_tcp, uint32_t mode, bool is_server, const int (&pipe)[2]) {
    check(clscinit(nullptr, nullptr, &context_, mode) == 0 && clscugblmini(context_, &block_, 0) == 0,
          "clscinit");
    char address[512];
    if (is_server) {
      clsccon* listener;
      check(clsclisten(block_,
                       is_tcp ? "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=0))"
                              : "(ADDRESS=(PROTOCOL=IPC)(KEY=bench))",
                       nullptr, &listener, 0) == 0,
            "clsclisten");
      // Port 0 leaves the choice to the system, so the address is known only after listening.
      clscgetaddr(listener, address, sizeof address, 0);
      // The full 512 bytes are sent, as the client reads that many whatever the length of the
      // text.
      check(::write(pipe[1], address, sizeof address) == sizeof address, "write");
      check(clscanswer(listener, nullptr, &connection_, nullptr, nullptr, nullptr, 0, 0, CLSC_ANSWER_BLOCK) ==
                0,
            "clscanswer");
    } else {
      check(::read(pipe[0], address, sizeof address) == sizeof address, "read");
      check(clscconnect(block_, address, nullptr, &connection_, nullptr, nullptr, nullptr, 0, 0, 0) == 0,
            "clscconnect");
    }
  }
  LayerEnd(const LayerEnd&) = delete;
  // The one call that ends it all; block and connection aren't given back separately.
  ~LayerEnd() { clscterm(context_); }

  // The header lies in the message's first bytes and overwrites them. `size` includes it, so the
  // layer sends as many bytes as the plain socket does.
  void send(char* message, uint32_t size) const {
    auto* const header = reinterpret_cast<clscmsghdr*>(message);
    header->length = size;
    header->type = 100;
    check(clscsend(connection_, message, size) == 0, "clscsend");
  }
  void receive(char* message, uint32_t size) const {
    check(clscreceive(connection_, message, size, 0, 0, CLSC_RECEIVE_BLOCK) == 0, "clscreceive");
  }

 private:
  clscctx* context_;
  clscugblm* block_;
  clsccon* connection_;
};

}  // namespace

int main() {
  run_on_one_cpu([] {
    for (const bool is_tcp : {true, false}) {
      // With both transports this makes four comparisons. The plain side is a TCP connection or a
      // Unix socket pair to match.
      for (const uint32_t mode : {1u, 2u}) {
        const std::string name = std::string(is_tcp ? "tcp" : "IPC") + (mode == 2 ? " threaded" : " plain");
        compare(name.c_str(), is_tcp, kLoads, [&](bool is_server, const int(&pipe)[2]) {
          return std::make_unique<LayerEnd>(is_tcp, mode, is_server, pipe);
        });
      }
    }
  });
}

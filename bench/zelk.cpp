// Round trips and throughput of Zelk endpoints, beside plain blocking sockets that carry the same bytes; then
// those of endpoints that carry messages, beside endpoints that carry bytes.

#include "qvx/zelk.h"

#include "exchange.h"
#include "qvx/zelk_attribute.h"

namespace {

// Measures connected Zelk endpoints over TCP and over local IPC against plain sockets, then framed
// and shared endpoints against ordinary ones. compare() gets a function that builds either end of
// a connection, and ZelkEnd is what it builds here. The server's end listens first and then passes
// its address through the pipe, on which the client's end waits, so a client never connects too
// early. Larger messages are sent fewer times: 8 KiB by 20,000 is about 164 MB, 1 MiB by 400 about
// 419 MB.
constexpr Load kLoads[] = {{"64 B round trips", 64, 20'000, true},
                           {"8 KiB one way", 8192, 20'000, false},
                           {"64 KiB one way", 65'536, 6'000, false},
                           {"1 MiB one way", 1 << 20, 400, false}};

/// One end of a connection; the server tells its address through a pipe.
class ZelkEnd {
 public:
  ZelkEnd(const char* name, bool is_server, const int (&pipe)[2], uint32_t flags = 0) {
    check(!zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED) && !zelkContextF(ZELK_HERE, &context_, 0),
          "start");
    char address[256];
    if (is_server) {
      uint64_t listener;
      check(!zelkEndpointF(ZELK_HERE, context_, &listener, name, flags) &&
                !zelkListenF(ZELK_HERE, listener, 0) &&
                !zelkGetAttributeStringF(ZELK_HERE, listener, "name", address, sizeof address, nullptr, 0),
            "listen");
      // The whole array is sent, however short the name, so that the reader knows the size without
      // being told. Both sides must keep the same 256 bytes.
      check(::write(pipe[1], address, sizeof address) == sizeof address, "write");
      check(!zelkAcceptSyncF(ZELK_HERE, listener, &endpoint_, 0), "accept");
    } else {
      uint64_t to;
      check(::read(pipe[0], address, sizeof address) == sizeof address, "read");
      check(!zelkAddressF(ZELK_HERE, context_, &to, address, 0) &&
                !zelkEndpointF(ZELK_HERE, context_, &endpoint_, nullptr, flags) &&
                !zelkConnectSyncF(ZELK_HERE, endpoint_, to, 0),
            "connect");
    }
  }
  ZelkEnd(const ZelkEnd&) = delete;
  // Shuts down the library as a whole; the context and the endpoint are not destroyed one by one.
  ~ZelkEnd() { zelkShutdownF(ZELK_HERE, 0); }

  void send(char* message, uint32_t size) const {
    check(!zelkSendSyncF(ZELK_HERE, endpoint_, 0, message, size, nullptr, 0), "send");
  }
  void receive(char* message, uint32_t size) const {
    // One call may bring only part of the message: 65,536 bytes could come as 40,000 and then
    // 25,536. Each round goes on where the last one ended.
    while (size > 0) {
      void* place = message;
      uint32_t received;
      check(!zelkRecvSyncF(ZELK_HERE, endpoint_, &place, size, &received, nullptr, 0, 0), "receive");
      message += received;
      size -= received;
    }
  }

 private:
  uint64_t context_ = 0, endpoint_ = 0;
};

}  // namespace

int main() {
  run_on_one_cpu([] {
    for (const char* const name : {"tcp://127.0.0.1", "ipc://bench"}) {
      const bool is_tcp = name[0] == 't';
      compare(is_tcp ? "tcp" : "ipc", is_tcp, kLoads, [&](bool is_server, const int(&pipe)[2]) {
        return std::make_unique<ZelkEnd>(name, is_server, pipe);
      });
    }
    // Makes a function that builds ends with the given flags, so that the flags are all that
    // differs between the two sides of a comparison.
    const auto with = [](uint32_t flags) {
      return [flags](bool is_server, const int(&pipe)[2]) {
        return std::make_unique<ZelkEnd>("tcp://127.0.0.1", is_server, pipe, flags);
      };
    };
    compare("framed", kLoads, with(0), with(ZELK_FRAMED));
    compare("shared", kLoads, with(0), with(ZELK_SHARED));
  });
}

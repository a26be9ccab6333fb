// A daemon of a cluster: starts Zelk, goes into the background and only then uses it. `background_daemon`
// sends back what comes to its port, until its client leaves; `background_daemon HOST` is the client. Prints
// what has failed, or "done" when it has ended everything.

#include <unistd.h>

#include <cstdio>
#include <string>

#include "qvx/zelk.h"

namespace {

constexpr uint32_t kMessages = 100;
constexpr unsigned kLongestLife = 120;  // seconds; nobody else ends a daemon that hangs

bool has_failed = false;

bool check(uint32_t code, const char* step) {
  if (code == zelkretSuccess) return true;
  std::printf("%s: %s\n", step, zelkretTranslate(code));
  has_failed = true;
  return false;
}

uint32_t send(uint64_t endpoint, const std::string& text) {
  return zelkSendSyncF(ZELK_HERE, endpoint, 0, text.data(), uint32_t(text.size()), nullptr, 0);
}

/// Empty when the connection has ended.
std::string receive(uint64_t endpoint) {
  char text[64];
  void* place = text;
  uint32_t length = 0;
  const uint32_t code = zelkRecvSyncF(ZELK_HERE, endpoint, &place, sizeof text, &length, nullptr, 0, 0);
  return code == zelkretSuccess ? std::string(text, length) : "";
}

void serve(uint64_t context) {
  uint64_t listener = 0, server = 0;
  if (!check(zelkEndpointF(ZELK_HERE, context, &listener, "zelkha://:echo", ZELK_FRAMED), "endpoint") ||
      !check(zelkListenF(ZELK_HERE, listener, 0), "listen") ||
      !check(zelkAcceptSyncF(ZELK_HERE, listener, &server, 0), "accept"))
    return;
  for (std::string text = receive(server); !text.empty(); text = receive(server))
    check(send(server, text), "answer");
}

void talk(uint64_t context, const std::string& host) {
  uint64_t address = 0, client = 0;
  const std::string name = "zelkha://" + host + ":echo";
  if (!check(zelkAddressF(ZELK_HERE, context, &address, name.c_str(), 0), "address") ||
      !check(zelkEndpointF(ZELK_HERE, context, &client, nullptr, ZELK_FRAMED), "endpoint") ||
      !check(zelkConnectSyncF(ZELK_HERE, client, address, 0), "connect"))
    return;
  for (uint32_t i = 0; i < kMessages && !has_failed; ++i) {
    const std::string text = "message " + std::to_string(i);
    check(send(client, text), "send");
    check(receive(client) == text ? zelkretSuccess : zelkretFail, "receive");
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (!check(zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED | ZELK_FIRST_COMPONENT), "start")) return 1;
  if (const pid_t child = ::fork(); child != 0) return child < 0;
  ::setsid();
  ::alarm(kLongestLife);
  uint64_t context = 0;
  if (check(zelkContextF(ZELK_HERE, &context, 0), "context")) {
    if (argc > 1) {
      talk(context, argv[1]);
    } else {
      serve(context);
    }
  }
  check(zelkShutdownF(ZELK_HERE, 0), "shutdown");
  if (!has_failed) std::puts("done");
}

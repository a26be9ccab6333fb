// A cluster lock that is free, taken and given back, beside as many plain exchanges with the daemon (two)
// over the same connection.

#include <cstring>

#include "exchange.h"
#include "qvx/clssls.h"
#include "qvx/clsu.h"
#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"

namespace {

// How many calls of the work one timing makes. A plain call holds two exchanges, so a round sends
// 4000 plain requests, against 2000 locks and 2000 unlocks.
constexpr int kLocks = 2000;
// The client sends kPlain itself. answer() has no branch for it, so it comes back under the same
// type.
constexpr uint16_t kJoin = 6, kExit = 7, kPlain = 99;
constexpr uint32_t kDaemonFlags = ZELK_SHARED | ZELK_AUTHENTICATED;

/// A message of the daemon's protocol with its type, and all else zero.
std::string message(uint16_t type, uint32_t size) {
  // The size lies in bytes 0 to 3 and the type in bytes 4 and 5, so a message needs at least 6
  // bytes.
  std::string bytes(size, '\0');
  std::memcpy(bytes.data(), &size, sizeof size);
  std::memcpy(bytes.data() + 4, &type, sizeof type);
  return bytes;
}

// The caller sees to it that the message has four bytes from `at` on.
void put(std::string& message, size_t at, uint32_t value) {
  std::memcpy(message.data() + at, &value, sizeof value);
}

void send(uint64_t endpoint, std::string message) {
  check(!zelkSendSyncF(ZELK_HERE, endpoint, 0, message.data(), uint32_t(message.size()), nullptr, 0), "send");
}

/// Everybody gets every lock.
void answer(uint64_t endpoint, const char* request) {
  uint16_t type;
  // The same offset at which message() puts the type.
  std::memcpy(&type, request + 4, sizeof type);
  std::string reply = message(type == 3 ? 15 : type, 540);
  reply[8] = 12;  // the daemon's version
  if (type == 3) put(reply, 72, 2);
  // The joining client gets back the four bytes it sent at this offset, so a join request must
  // hold at least 60 bytes.
  if (type == kJoin) std::memcpy(reply.data() + 56, request + 56, 4);
  send(endpoint, std::move(reply));
  if (type == kExit) zelkDestroyF(ZELK_HERE, endpoint, 0);  // the client's end is gone without a word
  if (type != kJoin) return;
  // A join is followed by a second message that nobody asked for. It has 60 bytes, so the value at
  // 56 fills its last four.
  std::string grant = message(2, 60);
  put(grant, 56, 1);
  send(endpoint, std::move(grant));
}

// Runs in the forked child and leaves through _Exit alone, so output that the parent had buffered
// before the fork isn't printed twice.
[[noreturn]] void serve(int pipe) {
  uint64_t context, listener, all;
  char port[16];
  const char* const name = "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1))";
  // The port can be asked for once the listener is up. Listener and connections share one
  // container, so a single wait covers them all.
  check(!zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED) && !zelkContextF(ZELK_HERE, &context, 0) &&
            !zelkEndpointF(ZELK_HERE, context, &listener, name, kDaemonFlags) &&
            !zelkListenF(ZELK_HERE, listener, 0) &&
            !zelkGetAttributeStringF(ZELK_HERE, listener, "port", port, sizeof port, nullptr, 0) &&
            !zelkContainerF(ZELK_HERE, context, &all, 0) && !zelkAssociateF(ZELK_HERE, all, listener, 0),
        "listen");
  // The whole array goes through the pipe, because the reader asks for exactly as many bytes.
  check(::write(pipe, port, sizeof port) == sizeof port, "write");
  for (;;) {
    zelkreqinfo event{};
    uint32_t count = 0;
    check(!zelkWaitF(ZELK_HERE, all, &event, 1, &count, ZELK_INFINITE, 0), "wait");
    if (event.type == zelkreqtypeAccept) {
      // Without this the wait would never tell of the new connection's messages.
      check(!zelkAssociateF(ZELK_HERE, all, event.endpA, 0), "accept");
    } else if (event.type == zelkreqtypeRecv && event.ret == zelkretSuccess) {
      answer(event.endp, static_cast<const char*>(event.buf));
      // Released after answer(), which still reads from the buffer.
      zelkReleaseBufferF(ZELK_HERE, event.buf, 0);
    } else if (event.ret != zelkretSuccess) {
      std::_Exit(0);  // the client has gone
    }
  }
}

/// How often it can be done in a second.
double rate(const auto& work) {
  // 2000 calls in 0.1 s give 20,000.
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kLocks; ++i) work();
  return kLocks / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void exchange(clsssctx* context) {
  const std::string request = message(kPlain, 80);
  void* reply = nullptr;
  uint32_t length = 0;
  check(!clsssServerRPC(context, nullptr, request.data(), kPlain, &reply, &length, 0xffffffff), "exchange");
  clsssFreeBuffer(context, reply);
}

void measure() {
  int pipe[2];
  check(::pipe(pipe) == 0, "pipe");
  // serve() doesn't return, so all that follows is the parent's.
  if (::fork() == 0) serve(pipe[1]);
  char port[16];
  // Blocks until the daemon listens, so the client can't connect too early.
  check(::read(pipe[0], port, sizeof port) == sizeof port, "read");
  ::setenv("QVX_VOREL_BASEPORT", std::to_string(std::atoi(port) - 100).c_str(), 1);

  slosError error{};
  clsssctx* context = nullptr;
  const uint16_t version[] = {2, 1};
  clsssinitrec record{};
  record.allocate = clsuslmmalloc;
  record.release = clsuslmfree;
  check(!clsssinit(&error, &context, version, &record, CLSSS_CONNECT), "clsssinit");
  std::vector<double> plain, locks;
  for (int round = 0; round < kRounds; ++round) {
    // Both kinds take turns within a round, so a slow spell of the machine touches both.
    plain.push_back(rate([&] {
      exchange(context);
      exchange(context);
    }));
    locks.push_back(rate([&] {
      check(!clsslsmutexlock(nullptr, context, "bench") && !clsslsunlock(nullptr, context, "bench"), "lock");
    }));
  }
  std::printf("%-14s %-18s %10.0f/s %10.0f/s  %3.0f %%\n", "lock", "taken, given back", median(plain),
              median(locks), 100 * median(locks) / median(plain));
  clsssterm(&error, context);
}

}  // namespace

int main() { run_on_one_cpu(measure); }

// What a datagram costs over a Zelk endpoint, beside plain sockets that carry the same bytes. One thread
// sends and receives, so that the figures tell the work and not how fast threads wake.

#include <cstring>

#include "exchange.h"
#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"

namespace {

// Sends datagrams to itself over loopback, once through plain UDP sockets and once through Zelk
// endpoints, and prints both rates and their ratio. Plain and Zelk each open a sending and a
// receiving end and offer the same pass(), which rate() calls in a loop. As pass() takes in each
// datagram before the next is sent, no more than one is under way and the receiver's buffer cannot
// fill up.
constexpr Load kLoads[] = {{"64 B", 64, 50'000, false}, {"8 KiB", 8192, 30'000, false}};

struct Plain {
  Plain() {
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    // Binding to port zero lets the kernel choose; getsockname then stores the choice in address,
    // where pass() sends. The sending socket needs no bind, as its first send gives it a port.
    check(!::bind(to, any, size) && !::getsockname(to, any, &size), "bind");
  }
  void pass(char* message, uint32_t size) const {
    sockaddr_in sender;
    socklen_t length = sizeof sender;
    check(::sendto(from, message, size, 0, reinterpret_cast<const sockaddr*>(&address), sizeof address) > 0 &&
              ::recvfrom(to, message, size, 0, reinterpret_cast<sockaddr*>(&sender), &length) > 0,
          "plain datagram");
  }

  int from = ::socket(AF_INET, SOCK_DGRAM, 0), to = ::socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address{};
};

struct Zelk {
  Zelk() {
    char name[256];
    // The order matters, and the chain stops at the first failure: the endpoints need the context,
    // and the address is made from the name that the receiving endpoint reports.
    check(!zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED) && !zelkContextF(ZELK_HERE, &context, 0) &&
              !zelkEndpointF(ZELK_HERE, context, &from, "udp://127.0.0.1", 0) &&
              !zelkEndpointF(ZELK_HERE, context, &to, "udp://127.0.0.1", 0) &&
              !zelkGetAttributeStringF(ZELK_HERE, to, "name", name, sizeof name, nullptr, 0) &&
              !zelkAddressF(ZELK_HERE, context, &address, name, 0) && !zelkResolveF(ZELK_HERE, address, 0),
          "start");
  }
  ~Zelk() { zelkShutdownF(ZELK_HERE, 0); }
  void pass(char* message, uint32_t size) const {
    void* place = message;
    char sender[128];
    check(!zelkSendSyncF(ZELK_HERE, from, address, message, size, nullptr, 0) &&
              !zelkRecvSyncF(ZELK_HERE, to, &place, size, nullptr, sender, sizeof sender, 0),
          "datagram");
  }

  uint64_t context = 0, from = 0, to = 0, address = 0;
};

// Messages per second over either road: 50,000 in half a second give 100,000. Road needs only a
// const pass().
template <class Road>
double rate(const Road& road, const Load& load) {
  std::vector<char> message(load.size);
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < load.messages; ++i) road.pass(message.data(), load.size);
  return load.messages / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main() {
  run_on_one_cpu([] {
    const Plain plain;
    const Zelk zelk;
    for (const Load& load : kLoads) {
      std::vector<double> plain_rates, rates;
      // The two take turns, so that a change in the machine's speed during the run touches both,
      // and the median keeps one disturbed round from setting the figure.
      for (int round = 0; round < kRounds; ++round) {
        plain_rates.push_back(rate(plain, load));
        rates.push_back(rate(zelk, load));
      }
      const double plain_rate = median(plain_rates), layer_rate = median(rates);
      // The last column is the endpoint's rate as a share of the plain one: 80,000/s beside
      // 100,000/s prints 80 %.
      std::printf("%-14s %-18s %10.0f/s %10.0f/s  %3.0f %%\n", "udp", load.name, plain_rate, layer_rate,
                  100 * layer_rate / plain_rate);
    }
  });
}
